import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, truncateSync } from 'node:fs';
import net from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage, StartError } from '../base/errors.ts';
import { writeTextAtomic } from '../base/files/atomic.ts';
import { removeFileSync } from '../base/files/held-files.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { letNextComeToFront } from './opener.ts';
import type { OnSecondCopy } from './platform.ts';

const log = createLogger('Startup/SingleCopy');

/** How long a second copy waits for the first, which may be starting or ending on a slow disk. */
const PATIENCE_MS = 30_000;
const RETRY_MS = 100;
const MAX_MESSAGE = 1024 * 1024;
/** The systems' limit for a socket's path, less a margin. */
const MAX_SOCKET_FOLDER = 80;

const SOCKET_FOLDER = 'tarnwick-copy-';

const CONFIRMED = 'received\n';
const SQLITE_BUSY = 5;
/** SQLite's error codes for a lock file that a failing disk or another program has damaged. */
const SQLITE_FOREIGN = [11, 26];

/**
 * Sees to it that only one copy of the program works in a folder. That copy holds a lock on a file,
 * which the system releases however the process ends. It listens on a socket or pipe for the
 * arguments of later copies, which find the address in a file that only this user can read.
 */
export class SingleCopy {
  readonly #lockFile: string;
  readonly #addressFile: string;
  readonly #patience: number;
  #lock: DatabaseSync | undefined;
  #server: net.Server | undefined;
  #socketFolder: string | undefined;

  constructor(folder: string, options: { patience?: number } = {}) {
    this.#lockFile = path.join(folder, 'copy.lock');
    this.#addressFile = path.join(folder, 'copy.address');
    this.#patience = options.patience ?? PATIENCE_MS;
  }

  /** Returns false once another copy has taken over the arguments. */
  async take(args: string[], onSecondCopy: OnSecondCopy): Promise<boolean> {
    const deadline = performance.now() + this.#patience;
    for (;;) {
      if (this.#tryLock()) {
        await this.#listen(onSecondCopy);
        return true;
      }
      if (await this.#handOver(args)) return false;
      if (performance.now() > deadline) {
        throw new StartError(
          'Tarnwick is already running but does not answer. End it, then start it again.',
        );
      }
      await sleep(RETRY_MS);
    }
  }

  /** Called when this copy is about to end. Later copies wait for that, then start in its place. */
  stopListening(): void {
    this.#server?.close();
    try {
      if (this.#socketFolder) rmSync(this.#socketFolder, { recursive: true, force: true });
      removeFileSync(this.#addressFile);
    } catch (error) {
      log.info('An address stays that leads to nobody:', errorMessage(error));
    }
  }

  release(): void {
    this.stopListening();
    this.#lock?.close();
    this.#lock = undefined;
  }

  #tryLock(): boolean {
    const lock = new DatabaseSync(this.#lockFile, { timeout: 0 });
    try {
      // The journal is kept in memory, so that the lock also works on a full disk.
      lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
      this.#lock = lock;
      return true;
    } catch (error) {
      lock.close();
      const { errcode = 0 } = error as { errcode?: number };
      if (SQLITE_FOREIGN.includes(errcode)) {
        // Emptied, not deleted: another copy that starts now must find the same file.
        truncateSync(this.#lockFile);
        return false;
      }
      if (errcode === SQLITE_BUSY) return false;
      throw error;
    }
  }

  async #listen(onSecondCopy: OnSecondCopy): Promise<void> {
    const server = net.createServer((socket) => receive(socket, server, onSecondCopy));
    try {
      const address = this.#newAddress();
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject);
        server.listen(address, resolve);
      });
      server.unref();
      this.#server = server;
      this.#removeOldSocket();
      writeTextAtomic(this.#addressFile, address, { mode: 0o600 });
    } catch (error) {
      // The program starts all the same: on a full disk, the player may need it to make room.
      log.warn('Later copies of the program will not find this one:', errorMessage(error));
    }
  }

  /** A copy that was killed has left its socket behind. */
  #removeOldSocket(): void {
    const folder = path.dirname(this.#readAddress() ?? '');
    if (!platformInfo.isWindows && path.basename(folder).startsWith(SOCKET_FOLDER)) {
      rmSync(folder, { recursive: true, force: true });
    }
  }

  /** Nobody else can guess the name of the pipe, or enter the folder of the socket. */
  #newAddress(): string {
    if (platformInfo.isWindows) return String.raw`\\.\pipe\tarnwick-${randomUUID()}`;
    // macOS deletes the sockets in `tmpdir()` after three days, but not those in `/tmp`.
    const isShared = platformInfo.isMacOS || tmpdir().length > MAX_SOCKET_FOLDER;
    this.#socketFolder = mkdtempSync(path.join(isShared ? '/tmp' : tmpdir(), SOCKET_FOLDER));
    return path.join(this.#socketFolder, 'copy');
  }

  async #handOver(args: string[]): Promise<boolean> {
    const address = this.#readAddress();
    // Windows lets the running copy bring its window to the front only after this call.
    await letNextComeToFront();
    return address !== undefined && (await send(address, args));
  }

  /** Undefined while no copy runs, or when one has only just started. */
  #readAddress(): string | undefined {
    try {
      return readFileSync(this.#addressFile, 'utf8');
    } catch {
      return undefined;
    }
  }
}

function receive(socket: net.Socket, server: net.Server, onSecondCopy: OnSecondCopy): void {
  let text = '';
  socket.setEncoding('utf8');
  socket.on('error', (error) => log.debug('A second copy went away:', error.message));
  socket.on('data', (chunk: string) => {
    text += chunk;
    if (text.length > MAX_MESSAGE) socket.destroy();
    if (!text.endsWith('\n')) return;
    void answer(text, server, onSecondCopy).then((reply) => socket.end(reply));
  });
}

/** Returns an empty reply if this copy is about to end: the later copy then tries again. */
async function answer(
  text: string,
  server: net.Server,
  onSecondCopy: OnSecondCopy,
): Promise<string> {
  const args = server.listening ? parseArguments(text) : undefined;
  if (!args) return '';
  try {
    await onSecondCopy(args);
  } catch (error) {
    log.error('What a second copy was to do has failed:', error);
  }
  return server.listening ? CONFIRMED : '';
}

function parseArguments(text: string): string[] | undefined {
  try {
    const args: unknown = JSON.parse(text);
    if (Array.isArray(args) && args.every((arg) => typeof arg === 'string')) return args;
  } catch {
    // Text that isn't JSON is logged below, too.
  }
  log.warn('A second copy sent something else than its arguments');
  return undefined;
}

function send(address: string, args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = '';
    const socket = net.connect(address, () => socket.write(`${JSON.stringify(args)}\n`));
    // A slow copy gets this long to answer: if it were asked again, it would do everything twice.
    socket.setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.setEncoding('utf8').on('data', (chunk: string) => (answer += chunk));
    // The other copy has ended: the next attempt takes the lock or finds a new copy.
    socket.on('error', () => undefined);
    socket.on('close', () => resolve(answer === CONFIRMED));
  });
}
