import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { createLogger } from '../../base/log.ts';
import type { Bounds, Display, PlatformWindow, Screens } from '../../platform/platform.ts';
import { spanOf } from '../../platform/screens.ts';

const log = createLogger('Windows/State');

/** A player can find a window if this much of its width and height lies in a work area. */
const VISIBLE_PIXELS = 100;
/** On Windows, a window's size includes borders that can't be seen, together up to this much. */
const BORDER_PIXELS = 16;
const SAVE_DELAY_MS = 500;

type Size = Pick<Bounds, 'width' | 'height'>;

export interface WindowState extends Size {
  x?: number;
  y?: number;
  maximized: boolean;
}

/** Remembers where a window was and brings it back there. */
export class WindowStateKeeper {
  readonly #file: string;
  readonly #screens: Screens;
  /** The screens that were there when the window's place was last checked. */
  #displays: Display[];
  #state: WindowState;

  constructor(options: { file: string; screens: Screens; width: number; height: number }) {
    this.#file = options.file;
    this.#screens = options.screens;
    this.#displays = this.#screens.list();
    const defaults = { width: options.width, height: options.height, maximized: false };
    const state = this.#load(defaults);
    this.#state = { ...state, ...fittingSize(state, this.#displays) };
  }

  get x(): number | undefined {
    return this.#state.x;
  }
  get y(): number | undefined {
    return this.#state.y;
  }
  get width(): number {
    return this.#state.width;
  }
  get height(): number {
    return this.#state.height;
  }

  /** Keeps the state in step with the window until the window closes. */
  manage(window: PlatformWindow): void {
    if (this.#state.maximized) window.maximize();

    let timer: NodeJS.Timeout | undefined;
    const saveSoon = (): void => {
      clearTimeout(timer);
      timer = setTimeout(() => this.#save(window), SAVE_DELAY_MS);
    };
    window.on('resized', saveSoon);
    window.on('moved', saveSoon);
    window.on('closeRequested', () => this.#save(window));
    const bringBack = (): void => this.#bringBack(window);
    // A hidden, minimised or maximised window can't be placed, so its place is checked when it comes
    // back. A missing screen may be there again by then.
    window.on('shown', bringBack);
    // A game that has lowered the screen's resolution restores it only after this window has got the
    // focus. So a window that can be found and is only too large stays as it is.
    const bringBackLost = (): void => {
      const bounds = window.getBounds();
      const displays = this.#screens.list();
      if (isFitting(bounds, displays) || !isFindable(bounds, displays)) bringBack();
    };
    window.on('focused', bringBackLost);
    window.on('resized', bringBackLost);
    const stopWatching = this.#screens.onChange(bringBack);
    window.on('closed', () => {
      clearTimeout(timer);
      stopWatching();
    });
  }

  #load(defaults: WindowState): WindowState {
    let stored: Partial<WindowState>;
    try {
      stored = JSON.parse(readFileSync(this.#file, 'utf8')) ?? {};
    } catch {
      return defaults;
    }
    const { x, y, width, height, maximized } = stored;
    if (typeof width !== 'number' || typeof height !== 'number' || typeof maximized !== 'boolean') {
      return defaults;
    }
    if (typeof x !== 'number' || typeof y !== 'number') return { width, height, maximized };
    return isFindable({ x, y, width, height }, this.#displays)
      ? { x, y, width, height, maximized }
      : { width, height, maximized };
  }

  #save(window: PlatformWindow): void {
    // A hidden or minimised window has no useful bounds. Its last ones are saved already.
    if (window.isDestroyed || !window.isVisible || window.isMinimized) return;
    this.#state = window.isMaximized
      ? { ...this.#state, maximized: true }
      : { ...window.getBounds(), maximized: false };
    try {
      mkdirSync(path.dirname(this.#file), { recursive: true });
      writeFileSync(this.#file, JSON.stringify(this.#state));
    } catch (error) {
      log.error('Error saving window state:', error);
    }
  }

  #bringBack(window: PlatformWindow): void {
    if (window.isDestroyed || !window.isVisible) return;
    if (window.isMinimized || window.isMaximized) return;
    const displays = this.#screens.list();
    // If the screens haven't changed, the window stays where the player put it, even past an edge:
    // on Windows, a window that fills half a screen reaches a little past the screen's edge.
    if (isDeepStrictEqual(displays, this.#displays)) return;
    this.#displays = displays;
    const bounds = window.getBounds();
    if (isFindable(bounds, displays) && isFitting(bounds, displays)) return;
    const primary = displays.find((display) => display.isPrimary) ?? displays[0];
    if (!primary) return;
    log.info('Display layout changed, repositioning window into work area');
    window.setBounds(centred(bounds, primary.workArea));
  }
}

function isFindable(bounds: Bounds, displays: Display[]): boolean {
  // Where no display is known, the window keeps its place.
  if (displays.length === 0) return true;
  return displays.some(({ workArea }) => {
    const { horizontal, vertical } = overlap(bounds, workArea);
    return horizontal >= VISIBLE_PIXELS && vertical >= VISIBLE_PIXELS;
  });
}

/** Returns the size, reduced where it is larger than all work areas together. */
function fittingSize(size: Size, displays: Display[]): Size {
  const span = spanOf(displays.map((display) => display.workArea));
  return {
    width: Math.min(size.width, span?.width ?? Infinity),
    height: Math.min(size.height, span?.height ?? Infinity),
  };
}

function isFitting(size: Size, displays: Display[]): boolean {
  const { width, height } = fittingSize(size, displays);
  return size.width - width <= BORDER_PIXELS && size.height - height <= BORDER_PIXELS;
}

function overlap(a: Bounds, b: Bounds): { horizontal: number; vertical: number } {
  return {
    horizontal: Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)),
    vertical: Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)),
  };
}

function centred(bounds: Bounds, area: Bounds): Bounds {
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height);
  return {
    width,
    height,
    x: area.x + Math.floor((area.width - width) / 2),
    y: area.y + Math.floor((area.height - height) / 2),
  };
}
