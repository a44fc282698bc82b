import { PAGE_ORIGIN } from '../../bridge/scheme-address.ts';
import { errorMessage, StartError } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { BrowserGoneError } from './browser/connection.ts';
import type { BrowserHost } from './browser/host.ts';
import type { PageReport, ReportedScreen } from './browser/page-watcher.ts';
import { Page } from './browser/page.ts';
import { tellFailure } from './failure-message.ts';
import { Emitter } from './emitter.ts';
import type { PageServer } from './page-server.ts';
import type {
  Bounds,
  PlatformWindow,
  Support,
  Unsubscribe,
  WindowEvents,
  WindowOptions,
} from './platform.ts';
import { HideableWindow, type WindowFinder } from './win32/hideable-window.ts';
import type { TaskbarButtons } from './win32/taskbar-buttons.ts';

const log = createLogger('Windows/Window');

/** A browser that crashes again so soon would go on crashing. */
const RECOVERY_PAUSE_MS = 60_000;
/** While the user still drags the window's edge, nothing pulls against it. */
const GROW_DELAY_MS = 400;

/** The surroundings of a window, the same for all. */
export interface WindowSurroundings {
  host: BrowserHost;
  server: PageServer;
  colorScheme(): string;
  onPost(window: PlatformWindow, text: string): void;
  onPostSync(window: PlatformWindow, text: string): string;
  onScreens(screens: ReportedScreen[]): void;
  /** Where windows can lie, over all screens; undefined while they are unknown. */
  workArea(): Bounds | undefined;
  onDestroyed(window: PlatformWindow): void;
  /** What the system shows of the windows; not every one can. */
  taskbar: Pick<TaskbarButtons, 'identify' | 'showProgress' | keyof WindowFinder> | undefined;
}

interface BrowserBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

/**
 * A window outlives its page: a browser can't hide one. Only where the system can, the page of a
 * hidden window goes on. Elsewhere it has none, and showing it opens the page anew, at the same place
 * and address.
 */
export class DesktopWindow implements PlatformWindow {
  readonly id: number;
  readonly #options: WindowOptions;
  readonly #surroundings: WindowSurroundings;
  readonly #events = new Emitter<WindowEvents>();
  #address: string;
  #page: Page | undefined;
  #browserWindowId: number | undefined;
  #hideable: HideableWindow | undefined;
  /** The window is hidden, and its page goes on. */
  #keepsPage = false;
  #bounds: Partial<Bounds> & { width: number; height: number };
  /** Those that it goes back to from maximised or full screen. */
  #normalBounds: Partial<Bounds> & { width: number; height: number };
  /** It has opened maximised, and the browser doesn't know the size that it goes back to. */
  #hasForeignNormal = false;
  #isVisible = false;
  #isMinimized = false;
  #isMaximized = false;
  #isFocused = false;
  #isDestroyed = false;
  #isOpeningUnseen = false;
  #wasReady = false;
  #lastCrash = -Infinity;
  #growing: NodeJS.Timeout | undefined;
  /** How often the program itself has placed the window. */
  #placings = 0;

  constructor(id: number, options: WindowOptions, surroundings: WindowSurroundings) {
    this.id = id;
    this.#options = options;
    this.#surroundings = surroundings;
    const query = new URLSearchParams(options.query).toString();
    this.#address = `${PAGE_ORIGIN}/${options.page}${query && `?${query}`}`;
    const { x, y, width, height } = options;
    this.#bounds = x === undefined || y === undefined ? { width, height } : { x, y, width, height };
    this.#normalBounds = this.#bounds;
  }

  get isVisible(): boolean {
    return this.#isVisible;
  }
  get isAwake(): boolean {
    return this.#isVisible || this.#keepsPage;
  }
  get isMinimized(): boolean {
    return this.#isMinimized;
  }
  get isMaximized(): boolean {
    return this.#isMaximized;
  }
  get isFocused(): boolean {
    return this.#isFocused;
  }
  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  show(options = { focus: true }): void {
    if (this.#isDestroyed) return;
    if (this.#isVisible) {
      if (options.focus) this.focus();
      return;
    }
    this.runUnseen(undefined);
    this.#isVisible = true;
    this.#events.emit('shown');
    if (this.#keepsPage) void this.#comeBack(options);
    else void this.#open();
  }

  hide(): void {
    const canKeepPage = this.#isVisible && this.#hideable !== undefined;
    this.#leave();
    if (canKeepPage) void this.#hidePage();
    else this.#closePage();
  }

  runUnseen(page: string | undefined): void {
    if (this.isAwake || this.#isDestroyed) return;
    if (page === undefined) this.#closePage();
    else if (!this.#page && !this.#isOpeningUnseen) void this.#openUnseen(page);
  }

  focus(): void {
    this.#page?.focus();
  }

  close(): void {
    if (this.#isDestroyed || this.#isPrevented()) return;
    this.destroy();
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    this.#leave();
    this.#closePage();
    this.#isDestroyed = true;
    this.#events.emit('closed');
    this.#surroundings.onDestroyed(this);
  }

  minimize(): void {
    this.#isMinimized = true;
    this.#setBrowserBounds({ windowState: 'minimized' });
  }

  maximize(): void {
    this.#isMaximized = true;
    this.#setBrowserBounds({ windowState: 'maximized' });
  }

  restore(): void {
    if (this.#isMinimized) this.#isMinimized = false;
    else this.#isMaximized = false;
    this.#setBrowserBounds({ windowState: this.#isMaximized ? 'maximized' : 'normal' });
  }

  getBounds(): Bounds {
    return { x: 0, y: 0, ...this.#bounds };
  }

  setBounds(bounds: Bounds): void {
    this.#bounds = { ...bounds };
    this.#normalBounds = this.#bounds;
    const { x: left, y: top, width, height } = bounds;
    this.#setBrowserBounds({ left, top, width, height });
  }

  /** All windows show the same. */
  setProgress(fraction: number): Support {
    const { taskbar } = this.#surroundings;
    taskbar?.showProgress(fraction);
    return taskbar ? 'done' : 'not-supported';
  }

  post(text: string): void {
    this.#page?.post(text);
  }

  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe {
    return this.#events.on(event, listener);
  }

  setColorScheme(scheme: string): void {
    this.#page?.setColorScheme(scheme);
  }

  /** Runs a script in the page as if the user had just clicked there. */
  async run(expression: string): Promise<void> {
    if (!this.#page) throw new Error('The window has no page');
    const { exceptionDetails } = await this.#page.send<{
      exceptionDetails?: { exception?: { description?: string } };
    }>('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? 'The page could not do it');
    }
  }

  async #open(): Promise<void> {
    const { host, server, colorScheme, onPost, onPostSync, taskbar } = this.#surroundings;
    const options = {
      address: this.#address,
      place: { bounds: this.#normalBounds, isMaximized: this.#isMaximized },
      colorScheme: colorScheme(),
      backgroundColor: this.#options.backgroundColor,
      server,
      asksToClose: taskbar !== undefined,
    };
    let page: Page | undefined;
    try {
      page = await Page.open(host, options, {
        onReport: (report) => page === this.#page && this.#hear(report),
        onPost: (text) => onPost(this, text),
        onPostSync: (text) => onPostSync(this, text),
        onAddress: (address) => (this.#address = address),
        onCloseRequested: () => this.close(),
        onGone: (how) => page && page === this.#page && this.#losePage(how),
      });
    } catch (error) {
      if (this.#isDestroyed) return;
      log.error('A window could not be opened:', error);
      // Without a window nobody would see it anywhere else.
      if (error instanceof StartError) {
        process.exitCode = 1;
        tellFailure(error.message);
      } else if (!(error instanceof BrowserGoneError)) console.error(errorMessage(error));
      this.destroy();
      return;
    }
    // Hidden meanwhile, or hidden and shown again.
    if (!this.#isVisible || this.#page) {
      page.close();
      return;
    }
    this.#page = page;
    this.#hideable = taskbar && new HideableWindow(page, taskbar);
    if (page.isGone) this.#losePage('closed');
    else
      this.#takePlace(page).catch((error: unknown) => log.debug('No place:', errorMessage(error)));
  }

  async #openUnseen(name: string): Promise<void> {
    const { host, server, colorScheme, onPost, onPostSync } = this.#surroundings;
    this.#isOpeningUnseen = true;
    let page: Page | undefined;
    try {
      page = await Page.open(
        host,
        {
          address: `${PAGE_ORIGIN}/${name}`,
          place: { bounds: this.#bounds, isMaximized: false },
          isUnseen: true,
          colorScheme: colorScheme(),
          backgroundColor: this.#options.backgroundColor,
          server,
        },
        {
          onReport: () => undefined,
          onPost: (text) => onPost(this, text),
          onPostSync: (text) => onPostSync(this, text),
          onAddress: () => undefined,
          onGone: () => {
            if (page && page === this.#page) this.#page = undefined;
          },
        },
      );
      if (this.#isVisible || this.#isDestroyed) page.close();
      else if (!page.isGone) this.#page = page;
    } catch (error) {
      log.debug('No page runs unseen:', errorMessage(error));
    } finally {
      this.#isOpeningUnseen = false;
    }
  }

  async #hidePage(): Promise<void> {
    const page = this.#page;
    this.#keepsPage = true;
    const isHidden = await this.#hideable!.hide().catch(logFailure);
    if (!isHidden && page === this.#page && !this.#isVisible) this.#closePage();
  }

  async #comeBack(options: { focus: boolean }): Promise<void> {
    const page = this.#page;
    this.#keepsPage = false;
    const isShown = await this.#hideable!.show(options).catch(logFailure);
    if (isShown || page !== this.#page || !this.#isVisible) return;
    this.#closePage();
    void this.#open();
  }

  #closePage(): void {
    const page = this.#page;
    // First, so that its end isn't taken for the user's wish.
    this.#forgetPage();
    page?.close();
  }

  #forgetPage(): void {
    this.#page = undefined;
    this.#browserWindowId = undefined;
    this.#hideable = undefined;
    this.#keepsPage = false;
  }

  /** The user has closed the window, or the browser has ended without being asked. */
  #losePage(how: 'closed' | 'crashed'): void {
    this.#forgetPage();
    // It opens anew when the window is shown.
    if (!this.#isVisible) return;
    if (how === 'crashed' && performance.now() - this.#lastCrash > RECOVERY_PAUSE_MS) {
      // A game may be running: the program must not end because of this.
      this.#lastCrash = performance.now();
      void this.#open();
      return;
    }
    if (this.#isPrevented()) this.#leave();
    else this.destroy();
  }

  #isPrevented(): boolean {
    let isPrevented = false;
    this.#events.emit('closeRequested', { prevent: () => (isPrevented = true) });
    return isPrevented;
  }

  #leave(): void {
    clearTimeout(this.#growing);
    this.#isVisible = false;
    this.#isMinimized = false;
    this.#setFocused(false);
  }

  #setFocused(isFocused: boolean): void {
    if (this.#isFocused === isFocused) return;
    this.#isFocused = isFocused;
    this.#events.emit(isFocused ? 'focused' : 'blurred');
  }

  #hear(report: PageReport): void {
    switch (report.type) {
      case 'painted':
        if (this.#wasReady) return;
        this.#wasReady = true;
        this.#events.emit('ready');
        break;
      case 'focus':
        this.#setFocused(report.isFocused);
        break;
      case 'placed':
        this.#readPlace().catch((error: unknown) => log.debug('No place:', errorMessage(error)));
        break;
      case 'screens':
        this.#surroundings.onScreens(report.screens);
        break;
    }
  }

  /** The browser may have put the window elsewhere, or made it in another size. */
  async #takePlace(page: Page): Promise<void> {
    const wanted = this.#normalBounds;
    const isMinimized = this.#isMinimized;
    const { windowId, bounds } = await page.send<{ windowId: number; bounds: BrowserBounds }>(
      'Browser.getWindowForTarget',
    );
    this.#browserWindowId = windowId;
    const isMaximized = bounds.windowState === 'maximized';
    if (
      !isMaximized &&
      (bounds.width !== wanted.width ||
        bounds.height !== wanted.height ||
        (wanted.x !== undefined && (bounds.left !== wanted.x || bounds.top !== wanted.y)))
    ) {
      const position = wanted.x === undefined ? {} : { left: wanted.x, top: wanted.y };
      this.#setBrowserBounds({ ...position, width: wanted.width, height: wanted.height });
    }
    if (this.#isMaximized && !isMaximized) this.maximize();
    this.#hasForeignNormal = isMaximized;
    if (isMinimized) this.minimize();
    await this.#readPlace();
    await this.#surroundings.taskbar?.identify();
  }

  async #readPlace(): Promise<void> {
    if (!this.#page || this.#browserWindowId === undefined) return;
    const page = this.#page;
    const placings = this.#placings;
    const { bounds } = await page.send<{ bounds: BrowserBounds }>('Browser.getWindowBounds', {
      windowId: this.#browserWindowId,
    });
    // An answer from before the last placing tells nothing of now.
    if (page !== this.#page || placings !== this.#placings) return;
    this.#isMinimized = bounds.windowState === 'minimized';
    // A full screen ends again, and the window has its own place then.
    if (this.#isMinimized || bounds.windowState === 'fullscreen') return;
    if (this.#hasForeignNormal && bounds.windowState === 'normal') {
      this.#hasForeignNormal = false;
      this.#isMaximized = false;
      this.setBounds({ x: bounds.left, y: bounds.top, ...this.#normalBounds });
      this.#events.emit('resized');
      return;
    }
    const before = this.#bounds;
    const wasMaximized = this.#isMaximized;
    const { left: x, top: y, width, height } = bounds;
    this.#isMaximized = bounds.windowState === 'maximized';
    this.#bounds = { x, y, width, height };
    if (!this.#isMaximized) this.#normalBounds = this.#bounds;
    if (before.x !== x || before.y !== y) this.#events.emit('moved');
    if (before.width !== width || before.height !== height || wasMaximized !== this.#isMaximized) {
      this.#events.emit('resized');
    }
    this.#keepMinimumSize();
  }

  /** No browser knows a smallest size of a window: one that was made too small grows again. */
  #keepMinimumSize(): void {
    clearTimeout(this.#growing);
    const { width, height } = this.#bounds;
    const area = this.#surroundings.workArea();
    const minWidth = Math.min(this.#options.minWidth, area?.width ?? Infinity);
    const minHeight = Math.min(this.#options.minHeight, area?.height ?? Infinity);
    if (this.#isMaximized || (width >= minWidth && height >= minHeight)) return;
    this.#growing = setTimeout(() => {
      const size = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
      this.#setBrowserBounds(size);
    }, GROW_DELAY_MS);
  }

  #setBrowserBounds(bounds: Partial<BrowserBounds>): void {
    if (this.#browserWindowId === undefined) return;
    this.#placings++;
    this.#page?.tell('Browser.setWindowBounds', { windowId: this.#browserWindowId, bounds });
  }
}

function logFailure(error: unknown): false {
  log.warn('The system didn’t hide or show a window:', error);
  return false;
}
