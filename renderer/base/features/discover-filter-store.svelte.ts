/*
 * Keeps the filters as one object that is replaced as a whole and never changed in place. Each
 * setter passes its part to `#change`, which merges it, publishes the new object and keeps it in
 * the address. A new store begins with what the address holds, or with the defaults if it holds
 * nothing.
 */
import type { ContentPlatform, ContentType, SearchSort } from '../../../bridge/records/content.ts';
import { keepInAddress, keptInAddress } from '../routing/address-memory.ts';

interface DiscoverFilters {
  activeContentType: ContentType;
  /** A game version, or "any". */
  activeVersion: string;
  activeLoaders: readonly string[];
  activeCategories: readonly string[];
  activeSource: ContentPlatform;
  /** The order chosen in `ContentFilterBar`. */
  classicSortBy: SearchSort;
}

const DEFAULTS: DiscoverFilters = {
  activeContentType: 'modpack',
  activeVersion: 'any',
  activeLoaders: [],
  activeCategories: [],
  activeSource: 'modrinth',
  classicSortBy: 'downloads',
};

/** What the discover page looks for, shared by the page and the panel beside it. */
export class DiscoverFilterStore {
  /**
   * Raw state reacts only to a new object, so writing to a field of this one would update no
   * screen.
   */
  #filters = $state.raw(keptInAddress<DiscoverFilters>('hubFilters') ?? DEFAULTS);

  get activeContentType(): ContentType {
    return this.#filters.activeContentType;
  }

  get activeVersion(): string {
    return this.#filters.activeVersion;
  }

  get activeLoaders(): readonly string[] {
    return this.#filters.activeLoaders;
  }

  get activeCategories(): readonly string[] {
    return this.#filters.activeCategories;
  }

  get activeSource(): ContentPlatform {
    return this.#filters.activeSource;
  }

  get classicSortBy(): SearchSort {
    return this.#filters.classicSortBy;
  }

  /** Clears the chosen categories, too: each type of content has its own. */
  setContentType(activeContentType: ContentType): void {
    this.#change({ activeContentType, activeCategories: [] });
  }

  setVersion(activeVersion: string): void {
    this.#change({ activeVersion });
  }

  setLoaders(activeLoaders: readonly string[]): void {
    this.#change({ activeLoaders });
  }

  setCategories(activeCategories: readonly string[]): void {
    this.#change({ activeCategories });
  }

  setSource(activeSource: ContentPlatform): void {
    // Categories are cleared in the same change as the platform, so no reader sees the new
    // platform with the old categories.
    this.#change({ activeSource, activeCategories: [] });
  }

  setClassicSortBy(classicSortBy: SearchSort): void {
    this.#change({ classicSortBy });
  }

  reset(): void {
    // The defaults name every filter, so merging them leaves nothing of the earlier choice.
    this.#change(DEFAULTS);
  }

  /**
   * All changes must pass through here, or the address would fall behind what is shown.
   */
  #change(changes: Partial<DiscoverFilters>): void {
    this.#filters = { ...this.#filters, ...changes };
    keepInAddress('hubFilters', this.#filters);
  }
}

export const discoverFilterStore = new DiscoverFilterStore();
