import { api } from '../../base/api.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';

const BACK_BUTTON = 3;
const FORWARD_BUTTON = 4;

/** The side buttons of the mouse, and Alt with an arrow, lead through the pages. */
export class HistoryKeys {
  readonly #isInApp: () => boolean;
  /** The mouse button that is held; undefined if another part of the page handled the press. */
  #pressed: number | undefined;

  constructor(isInApp: () => boolean) {
    this.#isInApp = isInApp;
  }

  readonly press = (event: MouseEvent): void => {
    this.#pressed = event.defaultPrevented ? undefined : event.button;
    suppressBrowserHistory(event);
  };

  readonly release = (event: MouseEvent): void => {
    const isOurs = event.button === this.#pressed && !event.defaultPrevented && this.#isInApp();
    this.#pressed = undefined;
    suppressBrowserHistory(event);
    if (!isOurs) return;
    if (event.button === BACK_BUTTON) navigationStore.navigateBack();
    if (event.button === FORWARD_BUTTON) navigationStore.navigateForward();
  };

  readonly keydown = (event: KeyboardEvent): void => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
    if (!event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    if (movesByWord(event)) return;
    const isOurs = !event.defaultPrevented && this.#isInApp();
    event.preventDefault();
    if (!isOurs) return;
    if (event.key === 'ArrowLeft') navigationStore.navigateBack();
    else navigationStore.navigateForward();
  };
}

/** On a Mac, Alt with an arrow moves by a word within a text. */
function movesByWord({ target }: KeyboardEvent): boolean {
  return (
    api.app.platform === 'darwin' &&
    target instanceof Element &&
    target.matches('input, textarea, [contenteditable]')
  );
}

/** The browser itself would otherwise go back too, and leave the program. */
function suppressBrowserHistory(event: MouseEvent): void {
  if (event.button === BACK_BUTTON || event.button === FORWARD_BUTTON) event.preventDefault();
}
