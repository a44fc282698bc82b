import { createSubscriber } from 'svelte/reactivity';
import { readFlag, writeFlag } from './local-storage.ts';

export type LayoutMode = 'classic' | 'modern';

const MODE_KEY = 'quenfall-layout-mode';
const SELECTED_INSTANCE_KEY = 'quenfall-selected-instance';
const OPEN_DETAILS_KEY = 'quenfall-classic-open-details-on-click';

const LAYOUT_TRANSITION_MS = 450;

/** Narrower windows, such as zoomed ones, have no room for the right column. */
const wideWindow = window.matchMedia?.('(min-width: 50rem)');

class LayoutStore {
  readonly #followWidth = createSubscriber((update) => {
    wideWindow?.addEventListener('change', update);
    return () => wideWindow?.removeEventListener('change', update);
  });
  #mode = $state<LayoutMode>(localStorage.getItem(MODE_KEY) === 'classic' ? 'classic' : 'modern');
  #transitioning = $state(false);
  #selectedInstance = $state(localStorage.getItem(SELECTED_INSTANCE_KEY) || null);
  #openDetailsOnInstanceClick = $state(readFlag(OPEN_DETAILS_KEY, false));

  get mode(): LayoutMode {
    return this.#mode;
  }

  get isClassicMode(): boolean {
    return this.#mode === 'classic';
  }

  get isModernMode(): boolean {
    return this.#mode === 'modern';
  }

  /** The column shows the filters and facts of a page. Without it, the page shows them itself. */
  get hasRightColumn(): boolean {
    this.#followWidth();
    return this.isModernMode && (wideWindow?.matches ?? true);
  }

  /** True while the layout changes on screen. `setLayout` does nothing meanwhile. */
  get transitioning(): boolean {
    return this.#transitioning;
  }

  /** The id of the instance that the classic sidebar's large button acts on. */
  get selectedInstance(): string | null {
    return this.#selectedInstance;
  }

  /** One click on an instance of the classic sidebar also opens its page. */
  get openDetailsOnInstanceClick(): boolean {
    return this.#openDetailsOnInstanceClick;
  }

  setLayout(mode: LayoutMode): void {
    if (mode === this.#mode || this.#transitioning) return;
    this.#transitioning = true;
    localStorage.setItem(MODE_KEY, mode);
    this.#mode = mode;
    setTimeout(() => (this.#transitioning = false), LAYOUT_TRANSITION_MS);
  }

  selectInstance(id: string | null): void {
    if (id) localStorage.setItem(SELECTED_INSTANCE_KEY, id);
    else localStorage.removeItem(SELECTED_INSTANCE_KEY);
    this.#selectedInstance = id;
  }

  setOpenDetailsOnInstanceClick(value: boolean): void {
    writeFlag(OPEN_DETAILS_KEY, value);
    this.#openDetailsOnInstanceClick = value;
  }
}

export const layoutStore = new LayoutStore();
