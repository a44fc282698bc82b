/*
 * Creates the program's windows and keeps those that aren't destroyed yet. They share one
 * surroundings object, through which a window gets the host, the page server and the current
 * colour scheme, passes on what its page posts, and reports its own end. The colour scheme is
 * either chosen outright or read from the system, at intervals and when a window gains focus.
 */
import type { BrowserHost } from './browser/host.ts';
import { Emitter } from './emitter.ts';
import type { PageServer } from './page-server.ts';
import type {
  PlatformWindow,
  SchemeResponse,
  Unsubscribe,
  WindowOptions,
  Windows,
} from './platform.ts';
import { spanOf, type DesktopScreens } from './screens.ts';
import { DesktopWindow, type WindowSurroundings } from './window.ts';

/** How often the system's colour scheme is read: only Linux reports its changes. */
const LOOK_AT_SCHEME_MS = 20_000;

type ThemeSource = Parameters<Windows['setThemeSource']>[0];

export class DesktopWindows implements Windows {
  readonly #host: BrowserHost;
  readonly #server: PageServer;
  readonly #windows = new Set<DesktopWindow>();
  readonly #events = new Emitter<{ created: (window: PlatformWindow) => void }>();
  readonly #surroundings: WindowSurroundings;
  readonly #systemScheme: () => Promise<'light' | 'dark'>;
  #lastId = 0;
  #themeSource: ThemeSource = 'system';
  /**
   * Holds until a scheme is chosen or read: a page opened before that starts dark.
   */
  #colorScheme = 'dark';
  #following: NodeJS.Timeout | undefined;
  #answerPost: (window: PlatformWindow, text: string) => void = () => undefined;
  /**
   * Unlike a plain post, which is dropped while nobody listens, this one owes its caller a string,
   * so it throws.
   */
  #answerPostSync: (window: PlatformWindow, text: string) => string = () => {
    throw new Error('Nobody answers yet');
  };

  constructor(options: {
    host: BrowserHost;
    server: PageServer;
    screens: DesktopScreens;
    systemScheme: () => Promise<'light' | 'dark'>;
    onAllClosed: () => void;
    taskbar?: WindowSurroundings['taskbar'];
    isWayland?: boolean;
  }) {
    this.#systemScheme = options.systemScheme;
    this.#host = options.host;
    this.#server = options.server;
    this.#surroundings = {
      host: options.host,
      server: options.server,
      // The scheme and both listeners are looked up at each call, so windows created earlier also
      // use those set later.
      colorScheme: () => this.#colorScheme,
      onPost: (window, text) => this.#answerPost(window, text),
      onPostSync: (window, text) => this.#answerPostSync(window, text),
      onScreens: (screens) => options.screens.update(screens),
      workArea: () => spanOf(options.screens.list().map((display) => display.workArea)),
      taskbar: options.taskbar,
      isWayland: options.isWayland ?? false,
      // A hidden window stays in the set, so hiding the last one doesn't count as closing it.
      onDestroyed: (window) => {
        this.#windows.delete(window as DesktopWindow);
        if (this.#windows.size === 0) options.onAllClosed();
      },
    };
  }

  create(options: WindowOptions): DesktopWindow {
    const window = new DesktopWindow(++this.#lastId, options, this.#surroundings);
    // Added before the event, so that its listeners already find the window in the list.
    this.#windows.add(window);
    window.on('focused', () => this.followSystem());
    this.#events.emit('created', window);
    return window;
  }

  list(): DesktopWindow[] {
    // A copy, so that a caller may destroy windows while going through it.
    return [...this.#windows];
  }

  onCreated(listener: (window: PlatformWindow) => void): Unsubscribe {
    return this.#events.on('created', listener);
  }

  onPost(listener: (window: PlatformWindow, text: string) => void): void {
    this.#answerPost = listener;
  }

  onPostSync(listener: (window: PlatformWindow, text: string) => string): void {
    this.#answerPostSync = listener;
  }

  handleScheme(scheme: string, handler: (url: string) => Promise<SchemeResponse>): void {
    this.#server.handleScheme(scheme, handler);
  }

  setThemeSource(source: ThemeSource): void {
    this.#themeSource = source;
    // Stopped for either kind of source: choosing "system" twice must not leave two timers
    // running.
    clearInterval(this.#following);
    if (source !== 'system') {
      this.#setColorScheme(source);
      return;
    }
    this.followSystem();
    this.#following = setInterval(() => {
      // Nothing is read while all windows are hidden; the next focus catches up.
      if (this.list().some((window) => window.isVisible)) this.followSystem();
    }, LOOK_AT_SCHEME_MS);
    // The timer alone must not keep the process running.
    this.#following.unref();
  }

  /** Applies the system's colour scheme, which the user may have changed. */
  followSystem(): void {
    if (this.#themeSource !== 'system') return;
    void this.#systemScheme().then((scheme) => {
      // By then another source may have been chosen.
      if (this.#themeSource === 'system') this.#setColorScheme(scheme);
    });
  }

  disableHardwareAcceleration(): void {
    this.#host.hasHardwareAcceleration = false;
  }

  setSecureDns(resolvers: string[]): void {
    this.#host.secureDns = resolvers;
  }

  clearCache(): Promise<void> {
    return this.#host.clearCache();
  }

  #setColorScheme(scheme: string): void {
    // Most readings bring nothing new: if "dark" is followed by "dark", no page is bothered.
    if (scheme === this.#colorScheme) return;
    this.#colorScheme = scheme;
    for (const window of this.#windows) window.setColorScheme(scheme);
  }
}
