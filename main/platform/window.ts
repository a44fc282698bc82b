import { PAGE_ORIGIN } from '../../bridge/scheme-address.ts';
import { errorMessage, StartError } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { BrowserGoneError } from './browser/connection.ts';
import type { BrowserHost } from './browser/host.ts';
import type { PageReport, ReportedScreen } from './browser/page-watcher.ts';
import { Page } from './browser/page.ts';
import { forgetFailure, tellFailure } from './failure-message.ts';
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
import { WindowPlace } from './window-place.ts';

const log = createLogger('Windows/Window');

/** If the browser crashes twice within this time, the window isn't opened again. */
const RECOVERY_PAUSE_MS = 60_000;
const CRASHED_AGAIN =
  'The browser that draws the windows has crashed again. If that goes on, install another one: Chromium, Google Chrome or Microsoft Edge.';

/** What all windows share. */
export interface WindowSurroundings {
  host: BrowserHost;
  server: PageServer;
  colorScheme(): string;
  onPost(window: PlatformWindow, text: string): void;
  onPostSync(window: PlatformWindow, text: string): string;
  onScreens(screens: ReportedScreen[]): void;
  /** The area for windows, across all screens; undefined while the screens are unknown. */
  workArea(): Bounds | undefined;
  onDestroyed(window: PlatformWindow): void;
  /** On Wayland, a program can't bring back a minimised window. */
  isWayland: boolean;
  /** Changes the windows' taskbar buttons, and hides windows. Only Windows lets a program do so. */
  taskbar: Pick<TaskbarButtons, 'identify' | 'showProgress' | keyof WindowFinder> | undefined;
}

/**
 * A window that can be hidden, though browsers can't do that. On Windows, the system hides it, and
 * its page keeps running. Elsewhere, hiding the window closes its page, and showing it opens the
 * page anew, at the same place and address.
 */
export class DesktopWindow implements PlatformWindow {
  readonly id: number;
  readonly #options: WindowOptions;
  readonly #surroundings: WindowSurroundings;
  readonly #events = new Emitter<WindowEvents>();
  #address: string;
  #page: Page | undefined;
  readonly #place: WindowPlace;
  #hideable: HideableWindow | undefined;
  /** Whether the window is hidden while its page keeps running. */
  #keepsPage = false;
  #isVisible = false;
  #isFocused = false;
  #isDestroyed = false;
  #isOpeningUnseen = false;
  #wasReady = false;
  #lastCrash = -Infinity;

  constructor(id: number, options: WindowOptions, surroundings: WindowSurroundings) {
    this.id = id;
    this.#options = options;
    this.#surroundings = surroundings;
    const query = new URLSearchParams(options.query).toString();
    this.#address = `${PAGE_ORIGIN}/${options.page}${query && `?${query}`}`;
    this.#place = new WindowPlace({
      window: options,
      workArea: surroundings.workArea,
      isWayland: surroundings.isWayland,
      onChange: (what) => this.#events.emit(what),
    });
  }

  get isVisible(): boolean {
    return this.#isVisible;
  }
  get isAwake(): boolean {
    return this.#isVisible || this.#keepsPage;
  }
  get isMinimized(): boolean {
    return this.#place.isMinimized;
  }
  get isMaximized(): boolean {
    return this.#place.isMaximized;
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
    if (this.#surroundings.isWayland && !this.#isFocused) void this.#reopenIfUnseen();
    else this.#page?.focus();
  }

  close(): void {
    if (this.#isDestroyed || this.#isPrevented()) return;
    this.destroy();
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#leave();
    this.#closePage();
    this.#events.emit('closed');
    this.#surroundings.onDestroyed(this);
  }

  minimize(): void {
    this.#place.minimize();
  }

  maximize(): void {
    this.#place.maximize();
  }

  restore(): void {
    if (this.isMinimized && this.#surroundings.isWayland) void this.#reopen();
    else this.#place.restore();
  }

  getBounds(): Bounds {
    return this.#place.bounds;
  }

  setBounds(bounds: Bounds): void {
    this.#place.set(bounds);
  }

  /** The taskbar buttons of all windows show this progress. */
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
      place: this.#place.wanted,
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
        onProcessEnd: () => page && page === this.#page && this.#closeIfHidden(),
        onGone: (how) => page && page === this.#page && this.#losePage(how),
      });
    } catch (error) {
      if (this.#isDestroyed) return;
      log.error('A window could not be opened:', error);
      // If a game has hidden the window meanwhile, the program goes on, and tries again at `show`.
      if (!this.#isVisible) return;
      // The system shows this message, since no window of the program can.
      if (error instanceof StartError) tellFailure(error.message);
      else if (!(error instanceof BrowserGoneError)) console.error(errorMessage(error));
      this.destroy();
      return;
    }
    // The window was hidden meanwhile, or hidden and shown again.
    if (!this.#isVisible || this.#page) {
      page.close();
      return;
    }
    this.#page = page;
    forgetFailure();
    this.#hideable = taskbar && new HideableWindow(page, taskbar);
    if (page.isGone) {
      this.#losePage('closed');
      return;
    }
    try {
      await this.#place.take(page);
      await taskbar?.identify();
    } catch (error) {
      log.debug('No place:', errorMessage(error));
    }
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
          place: this.#place.wanted,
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

  /**
   * On Wayland, a program can't bring back a minimised window, or even learn that it is minimised.
   * But the browser doesn't draw a page that can't be seen: such a page is opened anew.
   */
  async #reopenIfUnseen(): Promise<void> {
    const page = this.#page;
    if (!page) return;
    const isSeen = await page.isDrawn().catch(() => true);
    if (page !== this.#page || !this.#isVisible) return;
    if (isSeen) page.focus();
    else await this.#reopen();
  }

  /** Opens the page anew, at the same place and address. */
  async #reopen(): Promise<void> {
    const old = this.#page;
    this.#forgetPage();
    this.#place.forgetMinimized();
    await this.#open();
    // Closed only now: without any window, the browser would end.
    old?.close();
  }

  #closePage(): void {
    const page = this.#page;
    // The page is forgotten first, so that its end isn't taken for the user closing the window.
    this.#forgetPage();
    page?.close();
  }

  /** On Windows, a page that gets no more memory ends. If it is hidden, `show` opens a new one. */
  #closeIfHidden(): void {
    if (this.#isVisible) return;
    log.warn('A hidden page has ended');
    this.#closePage();
  }

  #forgetPage(): void {
    this.#page = undefined;
    this.#place.leave();
    this.#hideable = undefined;
    this.#keepsPage = false;
    this.#events.emit('pageLost');
  }

  /** The user has closed the window, or the browser has ended without being asked. */
  #losePage(how: 'closed' | 'crashed'): void {
    this.#forgetPage();
    // A hidden window gets a new page when it is shown.
    if (!this.#isVisible) return;
    if (how === 'crashed' && performance.now() - this.#lastCrash > RECOVERY_PAUSE_MS) {
      // The program goes on after a crash of the browser, since a game may be running.
      this.#lastCrash = performance.now();
      void this.#open();
      return;
    }
    if (this.#isPrevented()) {
      this.#leave();
      return;
    }
    if (how === 'crashed') tellFailure(CRASHED_AGAIN);
    this.destroy();
  }

  #isPrevented(): boolean {
    let isPrevented = false;
    this.#events.emit('closeRequested', { prevent: () => (isPrevented = true) });
    return isPrevented;
  }

  #leave(): void {
    this.#isVisible = false;
    this.#place.forgetMinimized();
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
        this.#place.update();
        break;
      case 'screens':
        this.#surroundings.onScreens(report.screens);
        break;
    }
  }
}

function logFailure(error: unknown): false {
  log.warn('The system didn’t hide or show a window:', error);
  return false;
}
