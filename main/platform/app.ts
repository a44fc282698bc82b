import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import type { BrowserHost } from './browser/host.ts';
import { Emitter } from './emitter.ts';
import type { Installation } from './installation.ts';
import {
  namesOtherDisplay,
  takeSessionDisplay,
  withSessionDisplay,
} from './linux/session-display.ts';
import { systemLoginItems, type LoginItem } from './login-item.ts';
import type { AppEvent, AppLife, OnSecondCopy, Support, Unsubscribe } from './platform.ts';
import { startAfterEnd } from './relaunch.ts';
import type { SingleCopy } from './single-copy.ts';
import type { ProgramIdentity } from './win32/taskbar.ts';
import { WITHOUT_CONSOLE } from './win32/without-console.ts';

const log = createLogger('App');

/** The browser needs time to write the pages' storage to disk. If it takes longer, it is killed. */
const CLOSE_TIMEOUT_MS = 4_000;

const WAKE_CHECK_MS = 10_000;
/** If a timer fires this much too late, the machine has slept. */
const SLEEP_MS = 30_000;

export class DesktopApp implements AppLife {
  readonly #host: BrowserHost;
  readonly #copy: SingleCopy;
  readonly #events = new Emitter<Record<AppEvent, () => void>>();
  readonly #loginItems = systemLoginItems(platformInfo.platform, process.env);
  readonly #closeWindows: () => void;
  readonly #startShell: () => Promise<void>;
  #id = 'Tarnwick';
  #isQuitting = false;

  readonly isPackaged: boolean;
  readonly executable: AppLife['executable'];

  constructor(options: {
    /** Undefined if the program runs from its sources. */
    installation: Installation | undefined;
    host: BrowserHost;
    copy: SingleCopy;
    closeWindows: () => void;
    startShell: () => Promise<void>;
  }) {
    this.#host = options.host;
    this.#copy = options.copy;
    this.#closeWindows = options.closeWindows;
    this.#startShell = options.startShell;
    this.isPackaged = options.installation !== undefined;
    this.executable = options.installation
      ? { file: options.installation.executable, args: [] }
      : { file: process.execPath, args: [...process.execArgv, ...process.argv.slice(1, 2)] };
  }

  takeLock(args: string[], onSecondCopy: OnSecondCopy): Promise<boolean> {
    if (!platformInfo.isLinux) return this.#copy.take(args, onSecondCopy);
    return this.#copy.take(withSessionDisplay(args), (theirs) => {
      const isOnOtherDisplay = namesOtherDisplay(theirs);
      return onSecondCopy(takeSessionDisplay(theirs), { isOnOtherDisplay });
    });
  }

  async ready(options = { showsWindow: false }): Promise<void> {
    // `file` throws if there is no browser: the player hears of it now, not at the first window.
    log.info(`Windows are drawn by ${this.#host.file}`);
    // Starts the browser first. Otherwise it would have to wait until the whole program has loaded.
    if (options.showsWindow) await this.#host.startEarly();
    this.#startShell().catch((error: unknown) => log.warn('The desktop does not answer:', error));
    this.#watchSleep();
  }

  quit(): void {
    if (this.#isQuitting) return;
    this.#isQuitting = true;
    this.#copy.stopListening();
    this.#events.emit('beforeQuit');
    this.#closeWindows();
    this.#events.emit('willQuit');
    void this.#end();
  }

  exitNow(): never {
    // The browser ends by itself when its pipe to this process closes.
    process.exit(0);
  }

  relaunch(ownArgs: string[]): void {
    const { file, args } = this.executable;
    startAfterEnd(file, [...args, ...ownArgs]);
  }

  on(event: AppEvent, listener: () => void): Unsubscribe {
    return this.#events.on(event, listener);
  }

  /** Called when the last window is closed, not just hidden. */
  reportAllClosed(): void {
    if (!this.#isQuitting) this.#events.emit('allWindowsClosed');
  }

  /** The desktop's session, in which the program was started, has ended. */
  reportSessionEnded(): void {
    if (!this.#isQuitting) this.#events.emit('sessionEnded');
  }

  setAppId(id: string): Support {
    this.#id = id;
    return 'done';
  }

  setLoginItem({ openAtLogin, args }: LoginItem): Support {
    try {
      if (openAtLogin) {
        const { file, args: own } = this.executable;
        this.#loginItems.write(this.#id, [file, ...own, ...args, ...this.#systemMarks]);
      } else {
        this.#loginItems.remove(this.#id);
      }
      return 'done';
    } catch (error) {
      log.warn('The login item could not be changed:', error);
      return 'not-supported';
    }
  }

  removeLoginItem(name: string): Support {
    this.#loginItems.remove(name);
    return 'done';
  }

  getLoginItem(): ReturnType<AppLife['getLoginItem']> {
    const command = this.#loginItems.read(this.#id);
    if (!command) return { openAtLogin: false, args: [], startsOther: false };
    const own = [this.executable.file, ...this.executable.args];
    const marks = this.#systemMarks;
    return {
      openAtLogin: true,
      args: command.slice(own.length).filter((arg) => !marks.includes(arg)),
      startsOther: own.some((part, at) => part !== command[at]),
    };
  }

  /** What Windows' taskbar needs to recognise the program and to start it. */
  get identity(): ProgramIdentity {
    const { file, args } = this.executable;
    return {
      appId: this.#id,
      name: 'Tarnwick',
      executable: { file, args: [...args, ...this.#systemMarks] },
      iconFile: this.isPackaged ? file : undefined,
    };
  }

  /** Extra arguments for when the system starts the program, for example at login. */
  get #systemMarks(): string[] {
    // A packaged program has no console.
    return platformInfo.isWindows && !this.isPackaged ? [WITHOUT_CONSOLE] : [];
  }

  async #end(): Promise<void> {
    const timer = setTimeout(() => {
      log.warn('The browser does not end; it is stopped');
      this.#host.kill();
      process.exit(0);
    }, CLOSE_TIMEOUT_MS);
    await this.#host.close();
    clearTimeout(timer);
    this.#copy.release();
    process.exit();
  }

  /** The timer also keeps the program running while all its windows are hidden. */
  #watchSleep(): void {
    let last = Date.now();
    setInterval(() => {
      const now = Date.now();
      if (now - last > WAKE_CHECK_MS + SLEEP_MS) this.#events.emit('resume');
      last = now;
    }, WAKE_CHECK_MS);
  }
}
