import { onDestroy } from 'svelte';
import { copyToClipboard } from './clipboard.ts';

/** Copies a text, and lets its button say so for a moment. Create it in the button's component. */
export class CopyMark {
  /** The copied text. If the text to copy changes, the button no longer says "Copied". */
  #copied = $state<string>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #shownMs: number;

  constructor(shownMs = 1600) {
    this.#shownMs = shownMs;
    onDestroy(() => clearTimeout(this.#timer));
  }

  isCopied(text: string): boolean {
    return this.#copied === text;
  }

  /** Returns whether the text is in the clipboard now. */
  async copy(text: string): Promise<boolean> {
    if (!(await copyToClipboard(text))) return false;
    this.#copied = text;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => (this.#copied = undefined), this.#shownMs);
    return true;
  }
}
