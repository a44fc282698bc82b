import { spawn } from 'node:child_process';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { PAGE_ORIGIN } from '../../../bridge/scheme-address.ts';
import { within } from '../../base/clock.ts';
import { errorMessage, StartError } from '../../base/errors.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { BrowserGoneError, type BrowserConnection, type BrowserEvent } from './connection.ts';
import { BrowserChoice } from './choice.ts';
import { profileFolderFor } from './find.ts';
import { BrowserProcess, type BrowserEnd } from './process.ts';
import { forgetDownloads, prepareProfile, type Place } from './profile.ts';
import { OWN_WORLD, PageSession, type PageTarget, type SessionOptions } from './session.ts';
import { WaitingAddress } from './waiting-address.ts';

const log = createLogger('Windows/Browser');

/** After this time, the empty first window stops loading. After 30 s, it would show an error. */
const WAIT_AS_LOADING_MS = 10_000;
const OPEN_TIMEOUT_MS = 30_000;
/** If an old browser still uses the profile, a new one ends at once, and is started again. */
const START_ATTEMPTS = 20;
const START_RETRY_MS = 250;
/** After this, a browser without a window is given up: an administrator may have restricted it. */
const PATIENCE_SECONDS = 20;
/** The only browser that is left gets more time: the machine may just be slow. */
const LAST_PATIENCE_SECONDS = 90;
const ASK_PATIENCE_MS = 3_000;
/** If the browser fails this soon after its start, another one is tried next. */
const EARLY_END_MS = 20_000;
/**
 * Whether a browser that has failed is likely to fail at the next start too. On Windows, parental
 * controls may end a browser each time it starts.
 */
const FAILS_AGAIN = platformInfo.isWindows;

export interface BrowserHostOptions {
  profileDir: string;
  isHeadless: boolean;
  debuggingPort: number | undefined;
  /** Called for each new browser, before its first page loads. */
  onStart: (connection: BrowserConnection) => void;
  /** Called for the browser's events that belong to no page. */
  onEvent: (method: string, params: BrowserEvent['params']) => void;
}

/** Runs the browser while there are windows, and opens each page in a window of its own. */
export class BrowserHost {
  readonly #options: BrowserHostOptions;
  readonly #pages = new Map<string, PageSession>();
  readonly #choice: BrowserChoice;
  #browser: BrowserProcess | undefined;
  #startedAt = 0;
  #isEnding = false;
  /** The running browser was started without visible windows. */
  #isUnseenRun = false;
  #isClosed = false;
  readonly #started = Promise.withResolvers<void>();
  /** Only one page opens at a time. Otherwise, its window could be taken for another page's. */
  #turn: Promise<unknown> = Promise.resolve();
  #awaited: { isFirst: boolean; opened: (target: PageTarget) => void } | undefined;
  /** The empty window that `startEarly` opens. */
  #first: Promise<PageTarget> | undefined;
  readonly #waiting = new WaitingAddress();

  /** False while the system shuts down: it ends the browser, and would end each new one too. */
  mayStart = true;
  hasHardwareAcceleration = true;
  secureDns: string[] = [];

  constructor(options: BrowserHostOptions) {
    this.#options = options;
    this.#choice = new BrowserChoice(path.join(options.profileDir, 'failed-browsers.json'));
  }

  /** Fails with a `StartError` when the machine has no browser. */
  get file(): string {
    return this.#choice.file;
  }

  get isRunning(): boolean {
    return this.#browser !== undefined && !this.#isEnding;
  }

  /** The profile folder from the options, or another one if the browser can't write there. */
  get profileDir(): string {
    return profileFolderFor(this.file, this.#options.profileDir);
  }

  get processId(): number | undefined {
    return this.#browser?.id;
  }

  /**
   * Starts the browser, with an empty window that the first page takes over. The window lies where
   * the last one was. Resolves when the browser runs, or has failed.
   */
  async startEarly(): Promise<void> {
    if (this.#browser || this.#first) return;
    this.#first = this.#start(undefined, { isUnseen: false });
    // A failure is reported by `open`, which awaits the same promise.
    const failed = this.#first.catch(() => undefined);
    await Promise.race([this.#started.promise, failed]);
  }

  open(options: SessionOptions): Promise<PageSession> {
    const opened = this.#turn.then(() => this.#open(options));
    // The next page has its turn whatever became of this one.
    this.#turn = opened.catch(() => undefined);
    return opened;
  }

  /** Sends a request that needs no window. If no browser runs, one is started for it. */
  async ask<T>(method: string): Promise<T> {
    if (!this.isRunning) {
      // Waits a little, since the first window is often about to open.
      await within(ASK_PATIENCE_MS, this.#started.promise);
    }
    if (this.#browser && !this.#isEnding) return this.#browser.connection.send<T>(method);
    if (this.#isEndingForGood) throw new BrowserGoneError(`${method}: the program is ending`);
    // Starts a browser for this request alone, with its own profile: two browsers can't share one.
    const browser = this.#spawn(undefined, { isUnseen: true });
    try {
      return await browser.connection.send<T>(method);
    } finally {
      endBrowser(browser);
    }
  }

  async clearCache(): Promise<void> {
    const page = this.isRunning ? [...this.#pages.values()][0] : undefined;
    if (page) {
      await page.send('Network.clearBrowserCache');
      return;
    }
    for (const name of ['Cache', 'Code Cache']) {
      const folder = path.join(this.profileDir, 'Default', name);
      await removeAll(folder);
    }
  }

  /** Closes all windows; resolves when the browser has written its files and ended. */
  async close(): Promise<void> {
    this.#isClosed = true;
    if (!this.#browser) return;
    this.#end();
    await this.#browser.ended;
  }

  kill(): void {
    this.#browser?.kill();
  }

  get #isEndingForGood(): boolean {
    return this.#isClosed || !this.mayStart;
  }

  async #open(options: SessionOptions): Promise<PageSession> {
    const isUnseen = options.isUnseen ?? false;
    const opener = [...this.#pages.values()].findLast((page) => !page.isClosing);
    if (isUnseen && (opener || this.#first))
      throw new Error('A page can only run unseen while no window is open');
    if (!opener || !this.isRunning || this.#isUnseenRun) {
      const first = this.#first ?? this.#start(options.place, { isUnseen });
      this.#first = undefined;
      const target = await first;
      // The user may have closed the empty window, which ends the browser: it then starts again.
      if (!this.isRunning) return this.#open(options);
      const page = this.#adopt(target, options);
      const stopWaiting = (): void => this.#waiting.close();
      // Until the browser has gone to the page's address, the empty window loads from `#waiting`.
      page.send('Page.navigate', { url: options.address }).then(stopWaiting, stopWaiting);
      return page;
    }
    try {
      return await this.#openBeside(opener, options);
    } catch (error) {
      if (!opener.isClosing) throw error;
      // The user has just closed the opener.
      return this.#open(options);
    }
  }

  #adopt(target: PageTarget, options: SessionOptions): PageSession {
    const page = new PageSession(target, options);
    this.#pages.set(target.sessionId, page);
    options.prepare(page);
    page.tell('Runtime.runIfWaitingForDebugger');
    return page;
  }

  async #openBeside(opener: PageSession, options: SessionOptions): Promise<PageSession> {
    const opened = this.#awaitTarget({ isFirst: false }, (target) => this.#adopt(target, options));
    try {
      const page = await Promise.race([
        opened,
        openFrom(opener, options).then(() => sleep(OPEN_TIMEOUT_MS, undefined, { ref: false })),
      ]);
      if (page) return page;
      throw new Error('The browser opened no window in time');
    } finally {
      this.#awaited = undefined;
    }
  }

  /** Passes the new window to `take` at once, since the user may close the window right after. */
  #awaitTarget<T>({ isFirst }: { isFirst: boolean }, take: (target: PageTarget) => T): Promise<T> {
    return new Promise((resolve) => {
      this.#awaited = { isFirst, opened: (target) => resolve(take(target)) };
    });
  }

  /** Starts the browser with an empty window. */
  async #start(place: Place | undefined, { isUnseen }: { isUnseen: boolean }): Promise<PageTarget> {
    // A browser whose last window is closing can't open another one.
    this.#end();
    for (let attempt = 1; ; attempt++) {
      if (this.#browser) await this.#browser.ended;
      // On Windows, Chrome and Edge may crash when a page saves a file. Deleting the list of
      // earlier downloads prevents this.
      if (platformInfo.isWindows) await forgetDownloads(this.profileDir);
      const address = await this.#waiting.open();
      if (this.#isEndingForGood) throw new BrowserGoneError('The program is ending');
      this.#isUnseenRun = isUnseen;
      let browser: BrowserProcess;
      try {
        prepareProfile(this.profileDir, {
          secureDns: this.secureDns,
          first: { address, place },
        });
        browser = this.#spawn(address, { isUnseen });
      } catch (error) {
        // The browser may be made for other processors, an administrator may have blocked it, or the
        // folder for its profile can't be made.
        this.#replaceBroken(errorMessage(error));
        attempt = 0;
        continue;
      }
      const opened = this.#awaitTarget({ isFirst: true }, (target) => target);
      this.#browser = browser;
      this.#startedAt = performance.now();
      this.#isEnding = false;
      void browser.connection.ended.then(() => this.#endDeaf(browser));
      const ended = browser.ended.then((end) => {
        this.#forget(browser, end);
        return end;
      });
      this.#started.resolve();
      this.#options.onStart(browser.connection);
      const outcome = await Promise.race([
        opened,
        ended,
        opensNothing(this.#choice.hasOther ? PATIENCE_SECONDS : LAST_PATIENCE_SECONDS),
      ]);
      this.#awaited = undefined;
      if (outcome === 'silent') {
        this.#replaceSilent(browser);
        attempt = 0;
        continue;
      }
      if ('sessionId' in outcome) {
        this.#keepEmpty(outcome);
        return outcome;
      }
      // A browser that ends with the program hasn't failed. The loop's next round then throws.
      if (this.#isEndingForGood) continue;
      // If the profile is in use, the browser ends with code 0 or prints "process_singleton".
      const isTaken = !outcome.hasCrashed || /process_?singleton/i.test(outcome.output);
      if (isTaken && attempt < START_ATTEMPTS) {
        await sleep(START_RETRY_MS);
      } else {
        this.#replaceBroken(outcome.output);
        attempt = 0;
      }
    }
  }

  #keepEmpty({ connection, sessionId }: PageTarget): void {
    // Names the window, which may stay empty while the system asks for the keyring's password.
    const expression = `document.title = 'Tarnwick'`;
    connection.send('Runtime.evaluate', { expression }, sessionId).catch(() => undefined);
    const timer = setTimeout(() => {
      if (this.#pages.has(sessionId)) return;
      connection.send('Page.stopLoading', {}, sessionId).catch(() => undefined);
    }, WAIT_AS_LOADING_MS);
    timer.unref();
  }

  #replaceBroken(output: string): void {
    const broken = this.file;
    // The browser can do without a message bus and without a graphics card.
    const lines = output.split('\n').filter((line) => !/:ERROR:.*(?:bus\b|drm)/i.test(line));
    // The first of the other errors mostly causes the rest.
    const error = lines.find((line) => /:(?:ERROR|FATAL):/.test(line));
    const reason = error ?? (lines.at(-1) || 'it ended at once');
    const message = `The browser ${broken} could not be started: ${reason}`;
    log.warn(message);
    const alsoLater = FAILS_AGAIN && !this.#isUnseenRun;
    if (!this.#choice.passOver(broken, { alsoLater })) throw new StartError(message);
  }

  /**
   * Gives up a browser that opens no window. An administrator may have forbidden programs to
   * control it, or it may want its user to sign in first.
   */
  #replaceSilent(browser: BrowserProcess): void {
    const silent = this.file;
    log.warn(`The browser ${silent} opens no window`);
    browser.kill();
    if (this.#choice.passOver(silent, { alsoLater: true })) return;
    throw new StartError(
      `The browser ${silent} opens no window. Whoever looks after this computer may have restricted it. Install another one: Chromium, Google Chrome or Microsoft Edge.`,
    );
  }

  #spawn(address: string | undefined, { isUnseen }: { isUnseen: boolean }): BrowserProcess {
    const { isHeadless, debuggingPort } = this.#options;
    const profileDir = this.profileDir;
    const browser = new BrowserProcess({
      file: this.file,
      profileDir: address ? profileDir : path.join(profileDir, 'facts'),
      isHeadless: isHeadless || isUnseen,
      hasHardwareAcceleration: this.hasHardwareAcceleration,
      debuggingPort: address ? debuggingPort : undefined,
      address,
      onEvent: (event) => this.#receive(browser.connection, event),
    });
    if (address) {
      browser.connection
        .send('Target.setAutoAttach', {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          filter: [{ type: 'page' }],
        })
        .catch((error: unknown) => log.debug('Not attached:', errorMessage(error)));
      // Reports closed windows. "detachedFromTarget" won't do: it also comes when the pipe closes.
      browser.connection
        .send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] })
        .catch((error: unknown) => log.debug('Not discovered:', errorMessage(error)));
      // Without this permission, a page knows only the screen that it is on.
      browser.connection
        .send('Browser.setPermission', {
          permission: { name: 'window-management' },
          setting: 'granted',
          origin: PAGE_ORIGIN,
        })
        .catch((error: unknown) => log.debug('Not allowed:', errorMessage(error)));
    }
    return browser;
  }

  #receive(connection: BrowserConnection, { method, params, sessionId }: BrowserEvent): void {
    if (sessionId !== undefined) {
      this.#pages.get(sessionId)?.options.onEvent(method, params);
    } else if (method === 'Target.attachedToTarget') {
      this.#attach(connection, params as Attached);
    } else if (method === 'Target.targetDestroyed') {
      this.#leave((params as { targetId: string }).targetId);
    } else {
      this.#options.onEvent(method, params);
    }
  }

  #attach(connection: BrowserConnection, { sessionId, targetInfo }: Attached): void {
    const { targetId, openerId, url } = targetInfo;
    const awaited = this.#awaited;
    if (awaited && (awaited.isFirst || openerId !== undefined)) {
      this.#awaited = undefined;
      awaited.opened({ connection, sessionId, targetId });
      return;
    }
    // Developer tools, and windows opened while the debugging port is in use, may stay.
    const isWanted =
      url.startsWith('devtools:') ||
      (openerId === undefined && this.#options.debuggingPort !== undefined);
    const [method, params] = isWanted
      ? (['Target.detachFromTarget', { sessionId }] as const)
      : (['Target.closeTarget', { targetId }] as const);
    connection.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => undefined);
    connection.send(method, params).catch(() => undefined);
    if (!isWanted && openerId === undefined) this.#handOn(url);
  }

  /**
   * Opens an address that the system sent by mistake to the browser that draws the windows. Starts
   * the same browser program without the launcher's profile, so that the player's own is used. If
   * the system were asked to open the address, it could send it here again.
   */
  #handOn(address: string): void {
    const args = argumentsForOwnBrowser(address);
    if (!args) return;
    log.info('A window that isn’t the program’s opens in the player’s own browser');
    const browser = spawn(this.file, args, { detached: true, stdio: 'ignore' });
    browser.on('error', (error) => log.warn('It could not be opened:', error));
    browser.unref();
  }

  #leave(targetId: string): void {
    const [sessionId, page] = [...this.#pages].find(([, each]) => each.targetId === targetId) ?? [];
    if (sessionId !== undefined) this.#pages.delete(sessionId);
    // On some systems, the browser ends with its last window. On others, it must be told to end.
    if (this.#pages.size === 0 && !this.#awaited) this.#end();
    page?.reportGone('closed');
  }

  /**
   * Ends a browser that has closed its pipe, for example after a message that was too long. Its
   * windows would stay open, but their pages would get no answers any more.
   */
  #endDeaf(browser: BrowserProcess): void {
    if (this.#browser !== browser || this.#isEnding || this.#pages.size === 0) return;
    log.warn('The browser has closed its pipe while windows were open');
    browser.kill();
  }

  #end(): void {
    if (!this.#browser || this.#isEnding) return;
    this.#isEnding = true;
    endBrowser(this.#browser);
  }

  #forget(browser: BrowserProcess, end: BrowserEnd): void {
    if (this.#browser !== browser) return;
    this.#browser = undefined;
    const pages = [...this.#pages.values()];
    this.#pages.clear();
    if (pages.length > 0 && !this.#isEnding) {
      log.warn('The browser has ended while windows were open:', end.output);
      const hasJustStarted = performance.now() - this.#startedAt < EARLY_END_MS;
      // On Windows, `hasCrashed` may be false: parental controls end a browser with any exit code.
      const hasFailed = (end.hasCrashed || FAILS_AGAIN) && hasJustStarted && this.mayStart;
      // A failure without visible windows doesn't count: a game may have used up the memory.
      if (hasFailed && !this.#isUnseenRun)
        this.#choice.passOver(this.file, { alsoLater: FAILS_AGAIN });
    }
    for (const page of pages) page.reportGone(this.#isEnding ? 'closed' : 'crashed');
  }
}

/**
 * Returns the arguments that open this address in the player's own browser; undefined if nothing
 * should open. On macOS, a click on the browser's icon in the dock arrives here as the address of a
 * new tab. The player's browser then starts without an address.
 */
export function argumentsForOwnBrowser(
  address: string,
  { isMacOS }: { isMacOS: boolean } = platformInfo,
): string[] | undefined {
  if (/^https?:/.test(address)) return address.startsWith(PAGE_ORIGIN) ? undefined : [address];
  return isMacOS && /^\w+:\/\/new-?tab/.test(address) ? [] : undefined;
}

interface Attached {
  sessionId: string;
  targetInfo: { targetId: string; openerId?: string; url: string };
}

/** Opens the page's window from the opener's, so that it has no tabs and no address bar either. */
async function openFrom(opener: PageSession, { address, place }: SessionOptions): Promise<void> {
  const { x, y, width, height } = place.bounds;
  const features = ['noopener', 'popup', `width=${width}`, `height=${height}`];
  if (x !== undefined && y !== undefined) features.push(`left=${x}`, `top=${y}`);
  const { executionContextId } = await opener.send<{ executionContextId: number }>(
    'Page.createIsolatedWorld',
    { frameId: opener.targetId, worldName: OWN_WORLD },
  );
  const args = [address, '_blank', features.join()].map((text) => JSON.stringify(text));
  await opener.send('Runtime.evaluate', {
    contextId: executionContextId,
    expression: `void window.open(${args.join()})`,
    userGesture: true,
  });
}

async function opensNothing(seconds: number): Promise<'silent'> {
  // Many short timers: a single long one would also count time in which this process is blocked.
  for (let second = 0; second < seconds; second++) await sleep(1000, undefined, { ref: false });
  return 'silent';
}

function endBrowser(browser: BrowserProcess): void {
  // The browser may have ended by itself with its last window.
  browser.connection.send('Browser.close').catch(() => undefined);
}
