import { randomUUID } from 'node:crypto';
import { connect, type Socket } from 'node:net';
import path from 'node:path';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo, type PlatformName } from '../../base/platform-info.ts';

const log = createLogger('Discord');

/** What Discord shows of the player. */
export interface Activity {
  name: string;
  details: string;
  state?: string;
  /** Seconds since the epoch. */
  startTimestamp: number;
  /** Pictures are named by their key in the Discord application, or by their address. */
  largeImageKey: string;
  largeImageText: string;
  smallImageKey?: string;
  smallImageText?: string;
}

const Op = { handshake: 0, frame: 1, close: 2, ping: 3, pong: 4 } as const;

const VERSION = 1;
const HEADER_BYTES = 8;
/** A longer frame ends the connection. Those of Discord are far shorter. */
const MOST_BYTES = 1024 * 1024;
const READY_MS = 10_000;

/** Discord refuses texts that are shorter or longer. */
const TEXT_LENGTHS = { least: 2, most: 128 };
const INVISIBLE = '\u200b';

/** Talks with the Discord program on this machine, over its local socket or pipe. */
export class DiscordClient {
  readonly #socket: Socket;
  #received: Buffer = Buffer.alloc(0);
  #onReady: (() => void) | undefined;

  /** Resolves once Discord has accepted the login. Fails if Discord isn't running or refuses. */
  static async login(
    applicationId: string,
    addresses = discordAddresses(),
  ): Promise<DiscordClient> {
    const client = new DiscordClient(await connectToFirst(addresses));
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const limit = setTimeout(() => reject(new Error('Discord does not answer')), READY_MS);
    client.#onReady = resolve;
    client.onClose(() => reject(new Error('Discord has closed the connection')));
    client.#send(Op.handshake, { v: VERSION, client_id: applicationId });
    try {
      await promise;
      return client;
    } catch (error) {
      client.close();
      throw error;
    } finally {
      clearTimeout(limit);
    }
  }

  private constructor(socket: Socket) {
    this.#socket = socket;
    socket.on('error', (error) => log.debug('The connection broke:', error.message));
    socket.on('data', (data) => this.#receive(data));
  }

  onClose(listener: () => void): void {
    this.#socket.once('close', listener);
  }

  close(): void {
    this.#socket.destroy();
  }

  setActivity(activity: Activity): void {
    const { name, details, state, startTimestamp, smallImageKey, smallImageText } = activity;
    const assets = {
      large_image: activity.largeImageKey,
      large_text: fitting(activity.largeImageText),
      small_image: smallImageKey,
      small_text: smallImageText && fitting(smallImageText),
    };
    this.#send(Op.frame, {
      cmd: 'SET_ACTIVITY',
      args: {
        pid: process.pid,
        activity: {
          name,
          details: fitting(details),
          state: state && fitting(state),
          timestamps: { start: startTimestamp },
          assets,
        },
      },
      nonce: randomUUID(),
    });
  }

  /** Each frame begins with its kind and the length of its JSON. */
  #send(op: number, content: unknown): void {
    const json = Buffer.from(JSON.stringify(content));
    const header = Buffer.alloc(HEADER_BYTES);
    header.writeUInt32LE(op, 0);
    header.writeUInt32LE(json.length, 4);
    this.#socket.write(Buffer.concat([header, json]));
  }

  #receive(data: Buffer): void {
    this.#received = Buffer.concat([this.#received, data]);
    while (this.#received.length >= HEADER_BYTES) {
      const op = this.#received.readUInt32LE(0);
      const end = HEADER_BYTES + this.#received.readUInt32LE(4);
      if (end > MOST_BYTES) return this.close();
      if (this.#received.length < end) return;
      const text = this.#received.toString('utf8', HEADER_BYTES, end);
      this.#received = this.#received.subarray(end);
      this.#answer(op, text);
    }
  }

  #answer(op: number, text: string): void {
    let content: unknown;
    try {
      content = JSON.parse(text);
    } catch {
      return this.close();
    }
    if (op === Op.ping) return this.#send(Op.pong, content);
    if (op === Op.close) {
      log.debug('Discord says goodbye:', text);
      return this.close();
    }
    if (op !== Op.frame || !isJsonObject(content)) return;
    if (content.evt === 'READY') this.#onReady?.();
    if (content.evt === 'ERROR') log.warn('Failed to set activity:', content.data);
  }
}

/** Where Discord may listen: each running copy of Discord takes the next free number. */
export function discordAddresses(
  system: PlatformName = platformInfo.platform,
  env: NodeJS.ProcessEnv = process.env,
): string[] {
  const names = Array.from({ length: 10 }, (_, copy) => `discord-ipc-${copy}`);
  if (system === 'win32') return names.map((name) => `\\\\?\\pipe\\${name}`);
  const folder = env.XDG_RUNTIME_DIR || env.TMPDIR || env.TMP || env.TEMP || '/tmp';
  // Flatpak and Snap give their programs folders of their own.
  const folders = ['', 'app/com.discordapp.Discord', 'snap.discord'];
  return folders.flatMap((below) => names.map((name) => path.join(folder, below, name)));
}

async function connectToFirst(addresses: readonly string[]): Promise<Socket> {
  for (const address of addresses) {
    const socket = await tryToConnect(address);
    if (socket) return socket;
  }
  throw new Error('Discord is not running');
}

function tryToConnect(address: string): Promise<Socket | undefined> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.once('connect', () => resolve(socket));
    socket.once('error', () => resolve(undefined));
  });
}

function fitting(text: string): string {
  return text.slice(0, TEXT_LENGTHS.most).padEnd(TEXT_LENGTHS.least, INVISIBLE);
}
