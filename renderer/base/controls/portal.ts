import type { Attachment } from 'svelte/attachments';

/**
 * Moves an element to the end of the document's body: a blurred or clipped parent would confine
 * it. It must be the only top-level element of its Svelte block.
 */
export const portal: Attachment<HTMLElement> = (element) => {
  document.body.append(element);
  return () => element.remove();
};
