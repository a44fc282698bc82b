/*
 * Keeps windows as plain objects in memory, so that code written against `Windows` and
 * `PlatformWindow` runs without a desktop. Calls from the back end change fields and emit window
 * events, while the collection makes the windows and learns through a callback when one is
 * destroyed. What a page would do is played by methods outside the interface, which pass texts and
 * addresses to the listeners and handlers registered before. No page is loaded, so posted texts
 * simply pile up for a test to read.
 */
import { Emitter } from './emitter.ts';
import type {
  Bounds,
  PlatformWindow,
  SchemeResponse,
  Support,
  Unsubscribe,
  WindowEvents,
  WindowOptions,
  Windows,
} from './platform.ts';

/** A window in memory; see `RecordingPlatform`. */
export class RecordingWindow implements PlatformWindow {
  readonly id: number;
  readonly options: WindowOptions;
  readonly #events = new Emitter<WindowEvents>();
  readonly #onClosed: () => void;
  #bounds: Bounds;

  isVisible = false;
  isMinimized = false;
  isMaximized = false;
  isFocused = false;
  isDestroyed = false;
  progress = -1;
  unseenPage: string | undefined;
  /** Texts that the back end handed to the page. */
  readonly received: string[] = [];

  constructor(id: number, options: WindowOptions, onClosed: () => void) {
    this.id = id;
    this.options = options;
    this.#onClosed = onClosed;
    const { x = 0, y = 0, width, height } = options;
    // Without a position the window sits at 0, 0, since no system chooses one here.
    this.#bounds = { x, y, width, height };
  }

  get isAwake(): boolean {
    return this.isVisible;
  }

  show(options = { focus: true }): void {
    if (!this.isVisible) {
      this.isVisible = true;
      this.#events.emit('shown');
    }
    // Must follow the change of `isVisible`, because `focus` ignores a hidden window.
    if (options.focus) this.focus();
  }

  hide(): void {
    this.isVisible = false;
    this.isFocused = false;
    // The page counts as running only while the window is visible, as `isAwake` says, so hiding
    // loses it.
    this.#events.emit('pageLost');
  }

  runUnseen(page: string | undefined): void {
    this.unseenPage = page;
  }

  focus(): void {
    if (this.isFocused || !this.isVisible) return;
    this.isFocused = true;
    this.#events.emit('focused');
  }

  /** The user or the system gives the focus to something else. */
  blur(): void {
    // `minimize` calls this for unfocused windows too; without the check they would report a loss
    // of focus that never happened.
    if (!this.isFocused) return;
    this.isFocused = false;
    this.#events.emit('blurred');
  }

  close(): void {
    // A listener has to call `prevent` before `emit` returns. A later call sets the variable when
    // the window is already destroyed.
    let prevented = false;
    this.#events.emit('closeRequested', { prevent: () => (prevented = true) });
    if (!prevented) this.destroy();
  }

  destroy(): void {
    // A second call must neither repeat `closed` nor run the owner's callback again.
    if (this.isDestroyed) return;
    // Set before the events and the callback, so that `RecordingWindows.list` already leaves this
    // window out when they run.
    this.isDestroyed = true;
    this.isVisible = false;
    this.isFocused = false;
    this.#events.emit('pageLost');
    this.#events.emit('closed');
    this.#onClosed();
  }

  minimize(): void {
    this.isMinimized = true;
    this.blur();
  }

  maximize(): void {
    this.isMaximized = true;
    this.#events.emit('resized');
  }

  restore(): void {
    // Undoes one state per call: a window that was maximised and then minimised is maximised again
    // after the first call and normal after the second.
    if (this.isMinimized) this.isMinimized = false;
    else this.isMaximized = false;
    this.#events.emit('resized');
  }

  getBounds(): Bounds {
    return { ...this.#bounds };
  }

  setBounds(bounds: Bounds): void {
    // Browsers place no such window.
    if (this.isMinimized || this.isMaximized) return;
    const old = this.#bounds;
    // Stored before the events, so that listeners read the new bounds. Going from 0, 0, 800 x 600
    // to 10, 0, 800 x 600 emits `moved` alone; equal bounds emit nothing.
    this.#bounds = { ...bounds };
    if (old.x !== bounds.x || old.y !== bounds.y) this.#events.emit('moved');
    if (old.width !== bounds.width || old.height !== bounds.height) this.#events.emit('resized');
  }

  setProgress(fraction: number): Support {
    this.progress = fraction;
    return 'done';
  }

  post(text: string): void {
    this.received.push(text);
  }

  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe {
    return this.#events.on(event, listener);
  }
}

export class RecordingWindows implements Windows {
  /** All windows ever made, closed ones too. */
  readonly made: RecordingWindow[] = [];
  readonly #onAllClosed: () => void;
  readonly #events = new Emitter<{ created: (window: PlatformWindow) => void }>();
  readonly #schemes = new Map<string, (url: string) => Promise<SchemeResponse>>();
  #onPost: ((window: PlatformWindow, text: string) => void) | undefined;
  #onPostSync: ((window: PlatformWindow, text: string) => string) | undefined;

  themeSource: 'system' | 'light' | 'dark' = 'system';
  hardwareAcceleration = true;
  secureDns: string[] = [];
  cacheClears = 0;

  constructor(onAllClosed: () => void) {
    this.#onAllClosed = onAllClosed;
  }

  create(options: WindowOptions): RecordingWindow {
    // Ids start at 1 and don't repeat, because closed windows stay in `made`.
    const window = new RecordingWindow(this.made.length + 1, options, () => {
      // With two windows open, destroying the first leaves one in the list and nothing happens;
      // destroying the second reports that all are closed.
      if (this.list().length === 0) this.#onAllClosed();
    });
    // Added before the event, so that a `created` listener finds the window in `list`.
    this.made.push(window);
    this.#events.emit('created', window);
    return window;
  }

  list(): RecordingWindow[] {
    return this.made.filter((window) => !window.isDestroyed);
  }

  onCreated(listener: (window: PlatformWindow) => void): Unsubscribe {
    return this.#events.on('created', listener);
  }

  onPost(listener: (window: PlatformWindow, text: string) => void): void {
    // There is one listener at a time: a later call replaces the earlier one.
    this.#onPost = listener;
  }

  onPostSync(listener: (window: PlatformWindow, text: string) => string): void {
    this.#onPostSync = listener;
  }

  handleScheme(scheme: string, handler: (url: string) => Promise<SchemeResponse>): void {
    this.#schemes.set(scheme, handler);
  }

  setThemeSource(source: 'system' | 'light' | 'dark'): void {
    this.themeSource = source;
  }

  disableHardwareAcceleration(): void {
    this.hardwareAcceleration = false;
  }

  setSecureDns(resolvers: string[]): void {
    this.secureDns = resolvers;
  }

  async clearCache(): Promise<void> {
    this.cacheClears++;
  }

  postFromPage(window: RecordingWindow, text: string): void {
    // Without a listener the text is dropped, unlike a synchronous post, which needs an answer and
    // therefore throws.
    this.#onPost?.(window, text);
  }

  /** The window's page posts a text and waits, blocked, for the answer. */
  postSyncFromPage(window: RecordingWindow, text: string): string {
    if (!this.#onPostSync) throw new Error('Nobody answers synchronous posts');
    return this.#onPostSync(window, text);
  }

  /** Acts as a page that loads an address of a custom scheme, and returns the answer. */
  async request(url: string): Promise<SchemeResponse> {
    const handler = this.#schemes.get(url.slice(0, url.indexOf(':')));
    if (!handler) throw new Error(`Nobody answers ${url}`);
    return handler(url);
  }
}
