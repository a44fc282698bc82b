import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import type { Page } from './browser/page.ts';
import type { Place } from './browser/profile.ts';
import type { Bounds, WindowOptions } from './platform.ts';

const log = createLogger('Windows/Place');

/** A window that is too small grows only after this: the user may still be dragging its edge. */
const GROW_DELAY_MS = 400;
/** A change of size within this time after a window has opened is the browser's, not the user's. */
const SETTLING_MS = 3_000;

interface BrowserBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

export interface WindowPlaceOptions {
  window: WindowOptions;
  /** The area for windows, across all screens; undefined while the screens are unknown. */
  workArea: () => Bounds | undefined;
  isWayland: boolean;
  onChange: (what: 'moved' | 'resized') => void;
}

/** Where a window lies, how large it is, and whether it is minimised or maximised. */
export class WindowPlace {
  readonly #options: WindowPlaceOptions;
  #page: Page | undefined;
  #browserWindowId: number | undefined;
  #bounds: Place['bounds'];
  /** The bounds that the window goes back to from maximised or full screen. */
  #normalBounds: Place['bounds'];
  /** The window has opened maximised, so the browser doesn't know its normal size. */
  #hasForeignNormal = false;
  #isMinimized = false;
  #isMaximized = false;
  #growing: NodeJS.Timeout | undefined;
  #settledAt = 0;
  /** How often the program itself has placed the window. */
  #placings = 0;

  constructor(options: WindowPlaceOptions) {
    this.#options = options;
    const { x, y, width, height } = options.window;
    this.#bounds = x === undefined || y === undefined ? { width, height } : { x, y, width, height };
    this.#normalBounds = this.#bounds;
  }

  get isMinimized(): boolean {
    return this.#isMinimized;
  }
  get isMaximized(): boolean {
    return this.#isMaximized;
  }
  get bounds(): Bounds {
    return { x: 0, y: 0, ...this.#bounds };
  }

  /** Where the window is to open. */
  get wanted(): Place {
    return { bounds: this.#normalBounds, isMaximized: this.#isMaximized };
  }

  /** Called when a page's window has opened. The browser may have chosen another place or size. */
  async take(page: Page): Promise<void> {
    this.#page = page;
    this.#settledAt = performance.now() + SETTLING_MS;
    const wanted = this.#normalBounds;
    const { windowId, bounds } = await page.send<{ windowId: number; bounds: BrowserBounds }>(
      'Browser.getWindowForTarget',
    );
    if (page !== this.#page) return;
    this.#browserWindowId = windowId;
    const isMaximized = bounds.windowState === 'maximized';
    if (
      !isMaximized &&
      (hasOtherSize(bounds, wanted) ||
        (wanted.x !== undefined && (bounds.left !== wanted.x || bounds.top !== wanted.y)))
    ) {
      const position = wanted.x === undefined ? {} : { left: wanted.x, top: wanted.y };
      this.#change({ ...position, width: wanted.width, height: wanted.height });
    }
    if (this.#isMaximized && !isMaximized) this.maximize();
    this.#hasForeignNormal = isMaximized;
    if (this.#isMinimized) this.minimize();
    await this.#read();
  }

  /** Called when the window has closed, or its page is about to go. */
  leave(): void {
    clearTimeout(this.#growing);
    this.#page = undefined;
    this.#browserWindowId = undefined;
  }

  /** Called when the window is hidden or opened anew: it is then no longer minimised. */
  forgetMinimized(): void {
    clearTimeout(this.#growing);
    this.#isMinimized = false;
  }

  minimize(): void {
    this.#isMinimized = true;
    this.#change({ windowState: 'minimized' });
  }

  maximize(): void {
    this.#isMaximized = true;
    this.#change({ windowState: 'maximized' });
  }

  /** Undoes minimising or, if the window isn't minimised, maximising. */
  restore(): void {
    if (this.#isMinimized) this.#isMinimized = false;
    else this.#isMaximized = false;
    this.#change({ windowState: this.#isMaximized ? 'maximized' : 'normal' });
  }

  set(bounds: Bounds): void {
    this.#bounds = { ...bounds };
    this.#normalBounds = this.#bounds;
    const { x: left, y: top, width, height } = bounds;
    this.#change({ left, top, width, height });
  }

  /** Asks the browser for the window's place: the page only reports that the place has changed. */
  update(): void {
    this.#read().catch((error: unknown) => log.debug('No place:', errorMessage(error)));
  }

  async #read(): Promise<void> {
    if (!this.#page || this.#browserWindowId === undefined) return;
    const page = this.#page;
    const placings = this.#placings;
    const { bounds } = await page.send<{ bounds: BrowserBounds }>('Browser.getWindowBounds', {
      windowId: this.#browserWindowId,
    });
    // If the program has placed the window since, this answer is out of date.
    if (page !== this.#page || placings !== this.#placings) return;
    const wasMinimized = this.#isMinimized;
    this.#isMinimized = bounds.windowState === 'minimized';
    // A minimised or full-screen window later goes back to its old bounds, so those are kept.
    if (this.#isMinimized || bounds.windowState === 'fullscreen') return;
    if (this.#hasForeignNormal && bounds.windowState === 'normal') {
      this.#hasForeignNormal = false;
      this.#isMaximized = false;
      this.set({ x: bounds.left, y: bounds.top, ...this.#normalBounds });
      this.#options.onChange('resized');
      return;
    }
    if (this.#hasGrownByFrame(bounds)) {
      const { width, height } = this.#normalBounds;
      this.#change({ width, height });
      return;
    }
    this.#accept(bounds);
    // The window may have come back to the very same bounds.
    if (wasMinimized) this.#options.onChange('resized');
    this.#keepMinimumSize();
  }

  /** On Wayland the browser adds frame and shadow to a window's size shortly after opening it. */
  #hasGrownByFrame(bounds: BrowserBounds): boolean {
    if (!this.#options.isWayland || performance.now() > this.#settledAt) return false;
    return bounds.windowState === 'normal' && hasOtherSize(bounds, this.#normalBounds);
  }

  #accept({ left: x, top: y, width, height, windowState }: BrowserBounds): void {
    const before = this.#bounds;
    const wasMaximized = this.#isMaximized;
    this.#isMaximized = windowState === 'maximized';
    this.#bounds = { x, y, width, height };
    if (!this.#isMaximized) this.#normalBounds = this.#bounds;
    if (before.x !== x || before.y !== y) this.#options.onChange('moved');
    if (before.width !== width || before.height !== height || wasMaximized !== this.#isMaximized) {
      this.#options.onChange('resized');
    }
  }

  /** Enlarges a window that is too small: browsers can't be told a window's minimum size. */
  #keepMinimumSize(): void {
    clearTimeout(this.#growing);
    const { width, height } = this.#bounds;
    const { window, workArea } = this.#options;
    const area = workArea();
    const minWidth = Math.min(window.minWidth, area?.width ?? Infinity);
    const minHeight = Math.min(window.minHeight, area?.height ?? Infinity);
    if (this.#isMaximized || (width >= minWidth && height >= minHeight)) return;
    this.#growing = setTimeout(() => {
      const size = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
      this.#change(size);
    }, GROW_DELAY_MS);
  }

  #change(bounds: Partial<BrowserBounds>): void {
    if (this.#browserWindowId === undefined) return;
    this.#placings++;
    this.#page?.tell('Browser.setWindowBounds', { windowId: this.#browserWindowId, bounds });
  }
}

function hasOtherSize(bounds: BrowserBounds, wanted: Place['bounds']): boolean {
  return bounds.width !== wanted.width || bounds.height !== wanted.height;
}
