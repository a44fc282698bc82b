/*
 * Moves the focus through the enabled buttons and links of a menu, which are looked up anew at
 * each key press, so items may come and go.
 */
import type { Attachment } from 'svelte/attachments';

const ITEMS = 'button:not(:disabled), a[href]';

/** Lets the arrow keys, Home and End lead through the buttons of a list or menu. */
export const menuKeys: Attachment<HTMLElement> = (menu) => {
  const move = (event: KeyboardEvent) => {
    const items = [...menu.querySelectorAll<HTMLElement>(ITEMS)];
    const current = items.indexOf(document.activeElement as HTMLElement);
    const inText = event.target instanceof HTMLInputElement;
    const next = {
      ArrowDown: current + 1,
      ArrowUp: current < 0 ? items.length - 1 : current - 1,
      Home: inText ? undefined : 0,
      End: inText ? undefined : items.length - 1,
    }[event.key];
    if (next === undefined || items.length === 0) return;
    event.preventDefault();
    // The remainder wraps at both ends: of three items, 3 gives 0, and -1 stays -1, which `at`
    // reads as the last.
    items.at(next % items.length)?.focus();
  };
  menu.addEventListener('keydown', move);
  return () => menu.removeEventListener('keydown', move);
};
