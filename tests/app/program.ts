import { spawn, type ChildProcess } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { connect, type Browser, type Page } from 'puppeteer-core';
import type { Api } from '../../bridge/api.ts';
import type { GameSession, GameSessionState } from '../../bridge/records/game.ts';
import { isThere } from '../../main/base/processes.ts';
import type { Services } from '../services/all.ts';

const ENTRY = path.join(import.meta.dirname, '../../main/entry.js');
const WAIT_MS = 60_000;

export interface ProgramOptions {
  args?: string[];
  /** A folder that an earlier start has used. */
  home?: string;
  env?: Record<string, string>;
  /** A packaged or built program, in place of the sources. */
  command?: [file: string, ...args: string[]];
}

/** How the stand-in for Java was started as a game. */
interface GameStart {
  args: string[];
  env: Record<string, string>;
  pid: number;
}

/** The real program in a folder of its own, headless, with a way to look into its windows. */
export class Program {
  readonly home: string;
  readonly services: Services;
  readonly process: ChildProcess;
  readonly ended: Promise<number | null>;
  readonly #port: number;
  #browser: Browser | undefined;
  #output = '';

  private constructor(services: Services, port: number, options: ProgramOptions) {
    this.services = services;
    this.home = options.home ?? mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
    this.#port = port;
    const [file, ...start] = options.command ?? [process.execPath, ENTRY];
    this.process = spawn(file, [...start, ...(options.args ?? [])], {
      env: {
        ...process.env,
        TARNWICK_HOME: this.home,
        TARNWICK_HEADLESS: '1',
        TARNWICK_DEVTOOLS_PORT: String(port),
        // Nothing goes into the keyring of whoever runs the tests.
        DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere',
        ...services.environment(this.home),
        ...options.env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    this.process.stdout!.on('data', (text) => (this.#output += text));
    this.process.stderr!.on('data', (text) => (this.#output += text));
    this.ended = new Promise((resolve) => this.process.once('close', resolve));
  }

  static async start(services: Services, options: ProgramOptions = {}): Promise<Program> {
    return new Program(services, await freePort(), options);
  }

  /** Starts with a player who is signed in, and a window that stays while a game runs. */
  static async startForPlay(services: Services): Promise<Program> {
    const program = await Program.start(services);
    await program.api(async (api) => {
      await api.auth.initialize();
      await api.auth.loginOffline('Tester');
      await api.instances.initialize();
      // `api` calls go through the window's page, so the window must stay.
      await api.settings.set({ minimizeOnLaunch: false });
    });
    return program;
  }

  /** Creates an instance with Fabric for 1.20.4 and waits until it is installed. */
  async addInstance(name: string): Promise<void> {
    await this.api(async (api, name: string) => {
      const { versions } = await api.versions.getModded('fabric');
      const versionEntry = versions.find(({ minecraft }) => minecraft === '1.20.4')!;
      const installed = new Promise((resolve) => api.installation.onComplete(resolve));
      await api.instances.create({ name, versionEntry });
      await installed;
    }, name);
  }

  /** The path of an instance's folder, or of what `names` lead to in there. */
  inInstance(id: string, ...names: string[]): string {
    return path.join(this.home, 'data/instances', id, ...names);
  }

  /** Tells of the instance's last game, which may have ended. */
  lastGame(id: string): GameStart {
    return JSON.parse(readFileSync(this.inInstance(id, 'tiny-game-run.json'), 'utf8')) as GameStart;
  }

  /** Waits until the instance's game runs. */
  runningGame(id: string): Promise<GameStart> {
    return waitFor(`the game of ${id}`, async () => {
      const game = this.lastGame(id);
      return isThere(game.pid) ? game : undefined;
    });
  }

  /** Waits until the launcher says that the instance's game is in this state. */
  untilGame(id: string, state: GameSessionState): Promise<GameSession> {
    return waitFor(`the game of ${id} to be ${state}`, async () => {
      const session = await this.api((api, id: string) => api.game.getSession(id), id);
      return session.state === state ? session : undefined;
    });
  }

  get output(): string {
    return this.#output;
  }

  log(): string {
    return readFileSync(this.#logFile, 'utf8');
  }

  get #logFile(): string {
    return path.join(this.home, 'logs', 'tarnwick_logs.txt');
  }

  /** Waits for the window that shows this page, and for `window.api` in it. */
  window(name = 'main.html'): Promise<Page> {
    return waitFor(`the window ${name}`, async () => {
      const pages = await (await this.#connectedBrowser()).pages();
      // The newest window is the last. An older one that is about to close may still be there.
      const page = pages.findLast((candidate) => candidate.url().includes(`/${name}`));
      page?.setDefaultTimeout(WAIT_MS);
      await page?.waitForFunction(() => 'api' in globalThis);
      return page;
    });
  }

  /** Calls `window.api` in the main window, as its page does. */
  async api<T>(call: (api: Api, ...args: never[]) => T, ...args: unknown[]): Promise<Awaited<T>> {
    const page = await this.window();
    return page.evaluate(`(${call.toString()})(window.api, ...${JSON.stringify(args)})`) as Promise<
      Awaited<T>
    >;
  }

  async #endSuccessor(): Promise<void> {
    const pids = existsSync(this.#logFile) ? this.log().matchAll(/Starting \(pid (\d+)/g) : [];
    const pid = Number([...pids].at(-1)?.[1] ?? this.process.pid);
    if (pid === this.process.pid) return;
    await this.#browser?.disconnect();
    await waitFor('the end of the restarted program', async () => {
      try {
        process.kill(pid, 'SIGTERM');
        return undefined;
      } catch {
        return true;
      }
    });
  }

  /** Connects again if needed: the browser ends while all windows are hidden. */
  async #connectedBrowser(): Promise<Browser> {
    if (!this.#browser?.connected) {
      this.#browser = await connect({
        browserURL: `http://127.0.0.1:${this.#port}`,
        defaultViewport: null,
      });
    }
    return this.#browser;
  }

  /** Ends the program as the system does when it shuts down. Returns the exit code. */
  async quit(): Promise<number | null> {
    await this.#browser?.disconnect();
    this.process.kill('SIGTERM');
    return this.ended;
  }

  /** Ends the program, also when it has restarted itself as another process. */
  async end(): Promise<void> {
    if (this.process.exitCode === null) await this.quit();
    await this.#endSuccessor();
  }

  async remove(): Promise<void> {
    await this.end();
    rmSync(this.home, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Calls `ask` until it returns a value. Undefined or an error means: not yet. */
export async function waitFor<T>(what: string, ask: () => Promise<T | undefined>): Promise<T> {
  const until = Date.now() + WAIT_MS;
  let failure: unknown;
  while (Date.now() < until) {
    try {
      const answer = await ask();
      if (answer !== undefined) return answer;
    } catch (error) {
      failure = error;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  throw new Error(`Waited in vain for ${what}`, { cause: failure });
}

/**
 * Returns a free port outside the range that the system assigns by itself. So other programs are
 * unlikely to take the port while the browser is closed for a moment.
 */
async function freePort(): Promise<number> {
  const port = randomInt(10_000, 30_000);
  const server = createServer();
  try {
    await once(server.listen(port, '127.0.0.1'), 'listening');
    return port;
  } catch {
    return freePort();
  } finally {
    server.close();
  }
}
