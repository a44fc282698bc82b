import type { ContentPlatform, ContentType } from '../../../bridge/records/content.ts';

interface DiscoverFilters {
  activeContentType: ContentType;
  /** A game version, or "any". */
  activeVersion: string;
  activeLoaders: readonly string[];
  activeCategories: readonly string[];
  activeSource: ContentPlatform;
  /** One category, or "all": the choice of the classic layout, as is the next. */
  classicCategory: string;
  classicSortBy: string;
}

const DEFAULTS: DiscoverFilters = {
  activeContentType: 'modpack',
  activeVersion: 'any',
  activeLoaders: [],
  activeCategories: [],
  activeSource: 'modrinth',
  classicCategory: 'all',
  classicSortBy: 'downloads',
};

/** What the discover page looks for, shared by the page and the panel beside it. */
export class DiscoverFilterStore {
  #filters = $state.raw(DEFAULTS);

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

  get classicCategory(): string {
    return this.#filters.classicCategory;
  }

  get classicSortBy(): string {
    return this.#filters.classicSortBy;
  }

  /** The user's choice. Categories differ from type to type, as they do from source to source. */
  setContentType(activeContentType: ContentType): void {
    this.#change({ activeContentType, activeCategories: [] });
  }

  /** A link to the page names a type; every other choice stays. */
  showContentType(activeContentType: ContentType): void {
    this.#change({ activeContentType });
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
    this.#change({ activeSource, activeCategories: [] });
  }

  setClassicCategory(classicCategory: string): void {
    this.#change({ classicCategory });
  }

  setClassicSortBy(classicSortBy: string): void {
    this.#change({ classicSortBy });
  }

  reset(): void {
    this.#filters = DEFAULTS;
  }

  #change(changes: Partial<DiscoverFilters>): void {
    this.#filters = { ...this.#filters, ...changes };
  }
}

export const discoverFilterStore = new DiscoverFilterStore();
