import { tick } from 'svelte';

/**
 * The keyboard focus in a list that draws only some of its rows: Tab reaches one of them, the arrow
 * keys lead to the others. Each row carries its place in the list as `data-index`.
 */
export class RovingFocus {
  readonly #items: () => readonly { id: string }[];
  /** The CSS selector of the element in a row that takes the focus. */
  readonly #target: string;
  #focusedId = $state<string>();

  /** The place of the row that had the focus last, or -1 if there is none. */
  readonly index = $derived(this.indexOf(this.#focusedId));

  constructor(items: () => readonly { id: string }[], target: string) {
    this.#items = items;
    this.#target = target;
  }

  indexOf(id: string | undefined): number {
    return id === undefined ? -1 : this.#items().findIndex((item) => item.id === id);
  }

  /** For `onfocusin` of the list. */
  readonly follow = ({ target }: FocusEvent): void => {
    const row = (target as HTMLElement).closest<HTMLElement>('[data-index]');
    if (row) this.#focusedId = this.#items()[Number(row.dataset.index)]?.id;
  };

  /** For `onkeydown` of the list; `places` says where each arrow key leads. */
  async move(
    event: KeyboardEvent & { currentTarget: HTMLElement },
    places: Readonly<Record<string, number>>,
  ): Promise<void> {
    const index = { Home: 0, End: this.#items().length - 1, ...places }[event.key];
    if (index === undefined || event.altKey) return;
    event.preventDefault();
    const item = this.#items()[index];
    if (!item) return;
    const list = event.currentTarget;
    this.#focusedId = item.id;
    await tick();
    list.querySelector<HTMLElement>(`[data-index="${index}"] ${this.#target}`)?.focus();
  }
}
