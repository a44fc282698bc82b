import type { Attachment } from 'svelte/attachments';

/** Keeps the keyboard in the card when the control that had it gives way to another. */
export const focusOnMount: Attachment<HTMLElement> = (element) => {
  const frame = requestAnimationFrame(() => {
    element.querySelector<HTMLElement>('input, button')?.focus({ preventScroll: true });
  });
  return () => cancelAnimationFrame(frame);
};
