/*
 * Sends one old-style ping over an open connection and reads the kick message that comes back as
 * the server's status. The bytes must be taken in order: packet id, length, then text, which
 * `readLegacyStatus` reads in either of two formats.
 */
import type { ServerPingStatus } from '../../../bridge/records/game-servers.ts';
import type { ServerAddress } from './server-address.ts';
import type { ServerConnection } from './server-connection.ts';

const CHANNEL = 'MC|PingHost';
const PROTOCOL = 74;
const KICK_PACKET = 0xff;

/** Asks a server of version 1.6 or older, which answers as if it threw the player out. */
export async function pingServerLegacy(
  connection: ServerConnection,
  asked: ServerAddress,
): Promise<ServerPingStatus> {
  const host = utf16(asked.host);
  const port = Buffer.alloc(4);
  port.writeInt32BE(asked.port);
  connection.send(
    Buffer.concat([
      Buffer.from([0xfe, 0x01, 0xfa]),
      uint16(CHANNEL.length),
      utf16(CHANNEL),
      uint16(7 + host.length),
      Buffer.from([PROTOCOL]),
      uint16(asked.host.length),
      host,
      port,
    ]),
  );
  if ((await connection.take(1))[0] !== KICK_PACKET) throw new Error('Unexpected legacy response');
  const length = (await connection.take(2)).readUInt16BE();
  // The length counts UTF-16 units of two bytes. They arrive with the high byte first, while Node
  // decodes the low byte first, hence the swap.
  return readLegacyStatus((await connection.take(2 * length)).swap16().toString('utf16le'));
}

function readLegacyStatus(text: string): ServerPingStatus {
  if (text.startsWith('§1\0')) {
    const [, protocol, name = '', description = '', online, max] = text.split('\0');
    return {
      description,
      players: playersOf(online, max),
      version: { name, protocol: toNumber(protocol) },
    };
  }
  // "A §cB§3§20" splits into four parts: the last two are 3 players of 20, and the rest is joined
  // to "A §cB" again. `Math.max` keeps the first part as description even when the numbers are
  // missing.
  const parts = text.split('§');
  // The message itself may have colours, which begin with the same sign.
  const [online, max] = parts.splice(Math.max(1, parts.length - 2));
  return { description: parts.join('§'), players: playersOf(online, max) };
}

function playersOf(online: string | undefined, max: string | undefined) {
  return { online: toNumber(online), max: toNumber(max), sample: [] };
}

function toNumber(text: string | undefined): number {
  // Missing or unreadable numbers become 0.
  return Number(text) || 0;
}

function uint16(value: number): Buffer {
  const bytes = Buffer.alloc(2);
  bytes.writeUInt16BE(value);
  return bytes;
}

function utf16(text: string): Buffer {
  return Buffer.from(text, 'utf16le').swap16();
}
