import type { Attachment } from 'svelte/attachments';
import { openLayer, type Layer } from './layers.ts';
import { trapFocus } from './trap-focus.ts';

/**
 * Puts an element above the page: it gets the keyboard, and what lies below can't be reached. If
 * the element closes with an animation, call `leave` when the animation begins, and `enter` if the
 * element is opened again before the animation ends.
 */
export class PageCover {
  readonly #layer: () => Omit<Layer, 'element'>;
  #element: HTMLElement | undefined;
  #release: (() => void) | undefined;

  constructor(layer: () => Omit<Layer, 'element'>) {
    this.#layer = layer;
  }

  readonly attach: Attachment<HTMLElement> = (element) => {
    this.#element = element;
    this.enter();
    return this.leave;
  };

  readonly enter = (): void => {
    if (this.#release || !this.#element) return;
    const releaseFocus = trapFocus(this.#element);
    const closeLayer = openLayer({ element: this.#element, ...this.#layer() });
    this.#release = () => {
      closeLayer();
      releaseFocus();
    };
  };

  readonly leave = (): void => {
    this.#release?.();
    this.#release = undefined;
  };
}
