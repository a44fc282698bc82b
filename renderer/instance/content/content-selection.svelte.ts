import type { ContentItem } from '../../../bridge/records/content.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import type { InstalledList } from './installed-list.svelte.ts';

const NONE: ReadonlySet<string> = new Set();

/**
 * The selected items of the content tab. They are stored by path, so that one copy of a mod can be
 * selected without the other.
 */
export class ContentSelection {
  #isOn = $state(false);
  #paths = $state.raw(NONE);
  /** The path of the item from which a click with Shift selects a range. */
  #anchor: string | undefined;
  readonly #list: InstalledList;

  constructor(list: InstalledList) {
    this.#list = list;
  }

  /** The selected items, also those that the search or a closed section hides. */
  readonly items: readonly ContentItem[] = $derived.by(() =>
    this.#paths.size === 0 ? [] : this.#list.typedItems.filter((item) => this.has(item)),
  );

  readonly #shown = $derived.by(() => this.#list.shownItems.filter(isSelectable));
  readonly #shownCount = $derived(this.#shown.filter((item) => this.has(item)).length);

  readonly hiddenCount = $derived(this.items.length - this.#shownCount);

  readonly shown: 'all' | 'some' | 'none' = $derived.by(() => {
    if (this.#shownCount === 0) return 'none';
    return this.#shownCount === this.#shown.length ? 'all' : 'some';
  });

  /** The rows show checkboxes. */
  get isOn(): boolean {
    return this.#isOn;
  }

  has({ filePath }: ContentItem): boolean {
    return this.#paths.has(filePath);
  }

  start(): void {
    this.#isOn = true;
  }

  end(): void {
    this.#isOn = false;
    this.clear();
  }

  clear(): void {
    this.#paths = NONE;
    this.#anchor = undefined;
  }

  /** With `toHere`, selects all items from `#anchor` to this one. */
  toggle(item: ContentItem, { toHere }: { toHere: boolean }): void {
    if (!isSelectable(item)) return;
    const { filePath } = item;
    this.#isOn = true;
    const range = toHere ? selectRange(this.#shownPaths(), this.#anchor, filePath) : [];
    if (range.length > 0) {
      this.#paths = new Set([...this.#paths, ...range]);
      return;
    }
    const others = [...this.#paths].filter((path) => path !== filePath);
    this.#paths = new Set(this.#paths.has(filePath) ? others : [...others, filePath]);
    this.#anchor = filePath;
  }

  /** Selects all items on show, or none of them if all are selected. */
  toggleShown(): void {
    const shown = this.#shownPaths();
    if (this.shown === 'all') {
      const left = new Set(shown);
      this.#paths = new Set([...this.#paths].filter((path) => !left.has(path)));
      this.#anchor = undefined;
    } else {
      this.#paths = new Set([...this.#paths, ...shown]);
    }
  }

  keep(isKept: (item: ContentItem) => boolean): void {
    this.#paths = new Set(this.items.filter(isKept).map(({ filePath }) => filePath));
  }

  add(filePath: string): void {
    this.#paths = new Set([...this.#paths, filePath]);
  }

  /** Unselects deleted items. Otherwise, a new file with the same path would be selected. */
  forgetMissing(): void {
    const installed = new Set(contentStore.installedContent.map(({ filePath }) => filePath));
    const left = [...this.#paths].filter((path) => installed.has(path));
    if (left.length < this.#paths.size) this.#paths = new Set(left);
  }

  #shownPaths(): string[] {
    return this.#shown.map(({ filePath }) => filePath);
  }
}

/** Returns false for worlds: they hold the player's progress, so they can't be deleted in bulk. */
export function isSelectable({ contentType }: ContentItem): boolean {
  return contentType !== 'world';
}

/** Returns the keys from `anchor` to `clicked`, in their order. Empty if `keys` lacks either. */
export function selectRange(
  keys: readonly string[],
  anchor: string | undefined,
  clicked: string,
): readonly string[] {
  const [from, to] = [keys.indexOf(anchor ?? ''), keys.indexOf(clicked)].sort((a, b) => a - b);
  return from! < 0 ? [] : keys.slice(from, to! + 1);
}
