import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '../browser/page.ts';
import type { TaskbarButtons } from './taskbar-buttons.ts';

/** Finds, hides and shows the browser's windows. Only Windows lets a program do so. */
export type WindowFinder = Pick<TaskbarButtons, 'windows' | 'titleOf' | 'hide' | 'show'>;

const LOOKS = 20;
const LOOK_MS = 25;

let lastNumber = 0;

/** The system's window around a page. Each call of `hide` or `show` waits for the one before. */
export class HideableWindow {
  readonly #page: Pick<Page, 'send'>;
  readonly #finder: WindowFinder;
  #handle: bigint | undefined;
  #turn: Promise<unknown> = Promise.resolve();

  constructor(page: Pick<Page, 'send'>, finder: WindowFinder) {
    this.#page = page;
    this.#finder = finder;
  }

  /** Returns false when the window can't be found. */
  hide(): Promise<boolean> {
    return this.#inTurn(async () => {
      this.#handle ??= await this.#find();
      if (this.#handle === undefined) return false;
      await this.#finder.hide(this.#handle);
      return true;
    });
  }

  /** Returns false when the window was never hidden, or is gone. */
  show(options: { focus: boolean }): Promise<boolean> {
    return this.#inTurn(async () => {
      return this.#handle !== undefined && this.#finder.show(this.#handle, options);
    });
  }

  #inTurn(act: () => Promise<boolean>): Promise<boolean> {
    const done = this.#turn.then(act);
    this.#turn = done.catch(() => undefined);
    return done;
  }

  async #find(): Promise<bigint | undefined> {
    const windows = await this.#finder.windows();
    return windows.length > 1 ? this.#findMarked() : windows[0];
  }

  /** Finds the page's window by a mark, which is put into the page's title for a moment. */
  async #findMarked(): Promise<bigint | undefined> {
    const mark = unseenMark(++lastNumber);
    const retitle = (expression: string): Promise<unknown> =>
      this.#page.send('Runtime.evaluate', { expression: `document.title = ${expression}` });
    await retitle(`document.title + ${JSON.stringify(mark)}`);
    try {
      for (let look = 0; look < LOOKS; look++) {
        for (const window of await this.#finder.windows()) {
          if ((await this.#finder.titleOf(window)).includes(mark)) return window;
        }
        await sleep(LOOK_MS);
      }
      return undefined;
    } finally {
      await retitle(`document.title.replace(${JSON.stringify(mark)}, '')`);
    }
  }
}

/** Returns the number in characters without a width, so that the user doesn't see it. */
function unseenMark(number: number): string {
  const digits = number.toString(2).replaceAll('0', '\u2060').replaceAll('1', '\u200b');
  return `\u2063${digits}\u2063`;
}
