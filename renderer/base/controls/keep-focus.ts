import type { Attachment } from 'svelte/attachments';

/** Within this time, a second press doesn't reach the button that replaces the pressed one. */
const DOUBLE_PRESS_MS = 500;

/**
 * For a row whose buttons are replaced when they are pressed: the keyboard focus moves on to the
 * button that has taken the place of the pressed one.
 */
export const keepFocus: Attachment<HTMLElement> = (row) => {
  const buttons = () => [...row.querySelectorAll('button')];
  let place = -1;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const follow = () => {
    const { activeElement } = document;
    const isLost = !activeElement || activeElement.matches('body, :disabled');
    if (!isLost) return;
    const shown = buttons();
    const successor = shown[Math.min(place, shown.length - 1)];
    // The new button may be busy at first, and can't take the focus yet.
    if (!successor || successor.disabled) return;
    stop();
    successor.focus({ preventScroll: true });
  };
  const changes = new MutationObserver(() => {
    clearTimeout(timer);
    timer = setTimeout(follow, DOUBLE_PRESS_MS);
  });
  const stop = () => {
    clearTimeout(timer);
    changes.disconnect();
  };
  const start = ({ target, detail }: MouseEvent) => {
    stop();
    // `detail` is 0 for a press by keyboard. After a press by pointer, the focus needn't move on.
    if (detail > 0) return;
    place = buttons().indexOf((target as Element).closest('button')!);
    changes.observe(row, { childList: true, subtree: true, attributeFilter: ['disabled'] });
  };

  row.addEventListener('click', start, true);
  window.addEventListener('pointerdown', stop, true);
  return () => {
    stop();
    row.removeEventListener('click', start, true);
    window.removeEventListener('pointerdown', stop, true);
  };
};
