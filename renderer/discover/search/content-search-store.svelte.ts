import { errorMessage } from '../../../bridge/error-message.ts';
import type {
  ContentPlatform,
  ContentType,
  Project,
  SearchQuery,
  SearchSort,
} from '../../../bridge/records/content.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { api } from '../../base/api.ts';
import { trackEvent } from '../../base/track-event.ts';
import { normalizeProjectType } from '../content-items.ts';

export const RESULTS_PER_PAGE = 21;

export interface ContentSearch {
  /** As typed. */
  query: string;
  category: ContentType;
  source: ContentPlatform;
  gameVersion?: string | undefined;
  loaders: readonly string[];
  /** The ids that the source gives its categories. */
  categories: readonly string[];
  sortBy: SearchSort;
  /** How many results come before this page. */
  offset: number;
  /** Which view asked, so that it finds its results again. */
  scope?: string | undefined;
}

interface SearchResults {
  search?: ContentSearch;
  projects: readonly Project[];
  /** The number of results on all pages. */
  total: number;
}

const NO_RESULTS: SearchResults = { projects: [], total: 0 };

/** What the user looks for on the platforms, one search at a time, and what was found. */
export class ContentSearchStore {
  #results = $state.raw(NO_RESULTS);
  #loading = $state(false);
  #error = $state<string | null>(null);
  #lastSearch = $state.raw<ContentSearch>();

  browseViewMode = $state<'grid' | 'list'>('grid');

  /** The results of the last search that worked. Removed if a search for other content fails. */
  get searchResults(): readonly Project[] {
    return this.#results.projects;
  }

  get totalHits(): number {
    return this.#results.total;
  }

  get loading(): boolean {
    return this.#loading;
  }

  get error(): string | null {
    return this.#error;
  }

  get lastSearch(): ContentSearch | undefined {
    return this.#lastSearch;
  }

  async search(wanted: ContentSearch): Promise<void> {
    this.#lastSearch = wanted;
    this.#loading = true;
    this.#error = null;
    reportSearch(wanted);
    try {
      const { hits, totalHits } = await api.content[wanted.source].search(queryOf(wanted));
      if (this.#lastSearch !== wanted) return;
      this.#results = {
        search: wanted,
        projects: uniqueBy(hits, ({ id }) => id).map((hit) => ({
          ...hit,
          source: wanted.source,
          type: normalizeProjectType(hit.type, wanted.category),
        })),
        total: totalHits,
      };
    } catch (error) {
      if (this.#lastSearch !== wanted) return;
      this.#error = errorMessage(error) || 'Search failed';
      // Removes results of another type or source: they would look like those of this search.
      const { category, source } = this.#results.search ?? wanted;
      if (category !== wanted.category || source !== wanted.source) this.#results = NO_RESULTS;
    }
    this.#loading = false;
  }

  async retrySearch(): Promise<void> {
    if (this.#lastSearch && !this.#loading) await this.search({ ...this.#lastSearch });
  }

  /** Called instead of `search` for content that the platform doesn't offer. */
  clearSearch(): void {
    this.#lastSearch = undefined;
    this.#results = NO_RESULTS;
    this.#loading = false;
    this.#error = null;
  }
}

export const contentSearchStore = new ContentSearchStore();

function queryOf(wanted: ContentSearch): SearchQuery {
  const { query, category, gameVersion, loaders, categories, offset, sortBy } = wanted;
  return {
    query,
    type: category,
    ...(gameVersion && { gameVersions: [gameVersion] }),
    ...(loaders.length > 0 && { loaders: [...loaders] }),
    ...(categories.length > 0 && { categories: [...categories] }),
    offset,
    limit: RESULTS_PER_PAGE,
    sortBy,
    sortOrder: 'desc',
  };
}

function reportSearch({ query, category, source, offset }: ContentSearch): void {
  const length = query.trim().length;
  if (offset > 0 || length === 0) return;
  trackEvent('content_search', { source, content_type: category, query_length: length });
}
