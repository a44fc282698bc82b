import type { Attachment } from 'svelte/attachments';

/** Keeps the keyboard focus in the card when another control replaces the focused one. */
export const focusOnMount: Attachment<HTMLElement> = (element) => {
  const frame = requestAnimationFrame(() => {
    element.querySelector<HTMLElement>('input, button')?.focus({ preventScroll: true });
  });
  return () => cancelAnimationFrame(frame);
};
