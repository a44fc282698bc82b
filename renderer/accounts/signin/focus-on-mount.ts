import type { Attachment } from 'svelte/attachments';

/** Focuses the first field or button in the element: the control that had the focus is gone. */
export const focusOnMount: Attachment<HTMLElement> = (element) => {
  const frame = requestAnimationFrame(() => {
    element.querySelector<HTMLElement>('input, button')?.focus({ preventScroll: true });
  });
  return () => cancelAnimationFrame(frame);
};
