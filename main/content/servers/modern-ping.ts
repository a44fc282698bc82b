/*
 * Asks a server for its status over an open connection and shapes the answer into the record that
 * the app uses. pingServerModern sends the handshake and the status request, reads the status and
 * then times an echo on the same connection. Reads take bytes off the front of the connection's
 * buffer, so they must follow the order of the wire format. Malformed framing throws, whereas JSON
 * fields of an unexpected form are left out or replaced by defaults.
 */
import type { ServerPingStatus } from '../../../bridge/records/game-servers.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import type { ServerAddress } from './server-address.ts';
import type { ServerConnection } from './server-connection.ts';

const LONGEST_STATUS = 32771;
/** Sent in place of a protocol version when only the status is wanted. */
const ANY_PROTOCOL = -1;
const NEXT_STATE_STATUS = 1;

const STATUS_PACKET = 0;
const PING_PACKET = 1;

/**
 * Asks a server of version 1.7 or newer. It is told the address that the player wrote, by which some
 * servers decide what to answer.
 */
export async function pingServerModern(
  connection: ServerConnection,
  asked: ServerAddress,
): Promise<ServerPingStatus> {
  const port = Buffer.alloc(2);
  port.writeUInt16BE(asked.port);
  const handshake = [varInt(ANY_PROTOCOL), text(asked.host), port, varInt(NEXT_STATE_STATUS)];
  // The status request has no body: it is the two bytes 1 and 0, the packet's length and its id.
  connection.send(Buffer.concat([packet(STATUS_PACKET, ...handshake), packet(STATUS_PACKET)]));
  const status = normalizeServerStatus(await readStatus(connection));
  const ping = await measurePing(connection);
  return { ...status, ...(ping !== undefined && { ping }) };
}

/** Takes from a server's answer what has the expected form. */
function normalizeServerStatus(json: unknown): ServerPingStatus {
  const { description, players, version, favicon } = isJsonObject(json) ? json : {};
  return {
    ...(description !== undefined && { description }),
    ...(isJsonObject(players) && {
      players: {
        online: toNumber(players.online),
        max: toNumber(players.max),
        sample: (Array.isArray(players.sample) ? players.sample : [])
          .filter(isJsonObject)
          .map(({ id, name }) => ({ id: toText(id), name: toText(name) })),
      },
    }),
    ...(isJsonObject(version) && {
      version: { name: toText(version.name), protocol: toNumber(version.protocol) },
    }),
    ...(typeof favicon === 'string' && favicon.startsWith('data:image/') && { favicon }),
  };
}

async function readStatus(connection: ServerConnection): Promise<unknown> {
  // The packet's own length is only checked for its range; the length before the JSON decides how
  // many bytes are taken.
  await readLength(connection);
  const id = await readVarInt(connection);
  if (id !== STATUS_PACKET) throw new Error(`Unexpected status packet id ${id}`);
  const bytes = await connection.take(await readLength(connection));
  return JSON.parse(bytes.toString('utf8'));
}

async function readLength(connection: ServerConnection): Promise<number> {
  const length = await readVarInt(connection);
  // readVarInt can return a negative number, so the lower bound matters too. The check comes
  // before the JSON is taken, so a huge length doesn't make the connection wait for that much and
  // buffer it.
  if (length < 1 || length > LONGEST_STATUS) throw new Error('Bad status length');
  return length;
}

/** Returns whole milliseconds; undefined if the server doesn't send the same bytes back. */
async function measurePing(connection: ServerConnection): Promise<number | undefined> {
  const sent = Buffer.alloc(8);
  // The bytes only have to come back unchanged. The duration is measured with performance.now(),
  // which changes of the system clock don't affect.
  sent.writeBigInt64BE(BigInt(Date.now()));
  connection.send(packet(PING_PACKET, sent));
  const start = performance.now();
  await readVarInt(connection);
  const id = await readVarInt(connection);
  const answer = await connection.take(sent.length);
  const isAnswer = id === PING_PACKET && answer.equals(sent);
  return isAnswer ? Math.trunc(performance.now() - start) : undefined;
}

function packet(id: number, ...body: Buffer[]): Buffer {
  const content = Buffer.concat([varInt(id), ...body]);
  return Buffer.concat([varInt(content.length), content]);
}

/**
 * The prefix counts UTF-8 bytes, not characters: "é" gives 2.
 */
function text(value: string): Buffer {
  const bytes = Buffer.from(value);
  return Buffer.concat([varInt(bytes.length), bytes]);
}

/** Seven bits in each byte, the lowest first; all but the last have the high bit set. */
function varInt(value: number): Buffer {
  const bytes: number[] = [];
  // Makes a negative number unsigned, so -1 takes five bytes: ff ff ff ff 0f. 300 takes two: ac
  // 02.
  let rest = value >>> 0;
  for (; rest > 0x7f; rest >>>= 7) bytes.push((rest & 0x7f) | 0x80);
  return Buffer.from([...bytes, rest]);
}

async function readVarInt(connection: ServerConnection): Promise<number> {
  let value = 0;
  // At most five bytes, with shifts from 0 to 28. For ac 02 the result is 44 | (2 << 7), which is
  // 300.
  for (let shift = 0; shift < 35; shift += 7) {
    const byte = (await connection.take(1))[0]!;
    value |= (byte & 0x7f) << shift;
    if (byte < 0x80) return value;
  }
  throw new Error('VarInt too long');
}

function toNumber(value: unknown): number {
  return typeof value === 'number' ? value : 0;
}

function toText(value: unknown): string {
  return value == null ? '' : String(value);
}
