/*
 * Holds the current displays in memory and a copy of them in a JSON file. The constructor fills
 * the list from the file, so `list()` has an answer at once. Each later report goes through
 * `update()`, which replaces the list, stores it and then tells the listeners. `spanOf` works on
 * its own, without that state.
 */
import { readFileSync } from 'node:fs';
import { writeJsonAtomic } from '../base/files/atomic.ts';
import { createLogger } from '../base/log.ts';
import type { ReportedScreen } from './browser/page-watcher.ts';
import { Emitter } from './emitter.ts';
import type { Bounds, Display, Screens, Unsubscribe } from './platform.ts';

const log = createLogger('Windows/Screens');

/**
 * The displays, as the pages report them. At first, the displays of the last run are used: a
 * window's place is decided before any page is open.
 */
export class DesktopScreens implements Screens {
  readonly #file: string;
  readonly #events = new Emitter<{ change: () => void }>();
  #displays: Display[];

  constructor(file: string) {
    this.#file = file;
    // Needs `#file`, so the path must be set first.
    this.#displays = this.#load();
  }

  list(): Display[] {
    return this.#displays;
  }

  onChange(listener: () => void): Unsubscribe {
    return this.#events.on('change', listener);
  }

  update(screens: ReportedScreen[]): void {
    const displays = screens.map((screen) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: {
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      },
      isPrimary: screen.isPrimary,
    }));
    // An unchanged report neither writes the file nor wakes listeners. Comparing text works
    // because both lists have their keys in the same order.
    if (JSON.stringify(displays) === JSON.stringify(this.#displays)) return;
    // Comes before the write: if that fails, this run still has the new displays and listeners
    // still hear of them.
    this.#displays = displays;
    try {
      writeJsonAtomic(this.#file, displays);
    } catch (error) {
      log.warn('The displays could not be remembered:', error);
    }
    this.#events.emit('change');
  }

  #load(): Display[] {
    try {
      const stored: unknown = JSON.parse(readFileSync(this.#file, 'utf8'));
      // One bad entry discards the whole list.
      if (Array.isArray(stored) && stored.every(isDisplay)) return stored;
    } catch {
      // The first run has no such file yet.
    }
    return [];
  }
}

function isDisplay(value: unknown): value is Display {
  // JSON may hold `null`, which can't be destructured.
  const { bounds, workArea } = (value ?? {}) as Partial<Display>;
  return [bounds, workArea].every((area) =>
    [area?.x, area?.y, area?.width, area?.height].every(Number.isFinite),
  );
}

/** The smallest area that holds all the given ones. */
export function spanOf(areas: Bounds[]): Bounds | undefined {
  // `Math.min()` without arguments would give `Infinity`.
  if (areas.length === 0) return undefined;
  const x = Math.min(...areas.map((area) => area.x));
  const y = Math.min(...areas.map((area) => area.y));
  // Edges are compared, not widths: areas 1920 wide at x -1920 and 0 give a right edge of 1920 and
  // a width of 3840.
  const right = Math.max(...areas.map((area) => area.x + area.width));
  const bottom = Math.max(...areas.map((area) => area.y + area.height));
  return { x, y, width: right - x, height: bottom - y };
}
