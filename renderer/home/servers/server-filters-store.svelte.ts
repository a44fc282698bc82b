import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { isVersionInRange } from './server-facts.ts';
import type { ListedServer } from './servers-store.svelte.ts';

export type ServerSort = 'position' | 'favorites' | 'name' | 'players';
export type AccountFilter = 'all' | 'premium' | 'offline';

/**
 * The search, order and filters of the server browser. They are lost when the window is closed or,
 * except on Windows, hidden.
 */
export class ServerFiltersStore {
  searchQuery = $state('');
  sortBy = $state<ServerSort>('position');
  /** A server needs at least one of these tags. */
  selectedTags = $state.raw<readonly string[]>([]);
  /** A region's id, or "all". */
  regionFilter = $state('all');
  /** A game version, or "any". */
  versionFilter = $state('any');
  showFavoritesOnly = $state(false);
  showFeaturedOnly = $state(false);
  /** The player's own choice; without one the account decides. */
  accountFilterOverride = $state<AccountFilter | null>(null);

  readonly accountFilter: AccountFilter = $derived(
    this.accountFilterOverride ?? (authStore.activeAccount?.type === 'offline' ? 'offline' : 'all'),
  );

  /** The search text doesn't count as a filter here. */
  readonly activeSidebarFilterCount: number = $derived(
    this.selectedTags.length +
      [
        this.regionFilter !== 'all',
        this.versionFilter !== 'any',
        this.showFavoritesOnly,
        this.showFeaturedOnly,
        this.accountFilter !== 'all',
      ].filter(Boolean).length,
  );

  get hasActiveSidebarFilters(): boolean {
    return this.activeSidebarFilterCount > 0;
  }

  get hasAnyActiveFilter(): boolean {
    return this.searchQuery !== '' || this.hasActiveSidebarFilters;
  }

  toggleTag(tag: string): void {
    this.selectedTags = this.selectedTags.includes(tag)
      ? this.selectedTags.filter((selected) => selected !== tag)
      : [...this.selectedTags, tag];
  }

  /** The search and the order stay. */
  clearSidebarFilters(): void {
    this.selectedTags = [];
    this.regionFilter = 'all';
    this.versionFilter = 'any';
    this.showFavoritesOnly = false;
    this.showFeaturedOnly = false;
    this.accountFilterOverride = null;
  }

  /** Whether the server passes all filters. The search doesn't count here. */
  matches(server: ListedServer): boolean {
    if (this.showFavoritesOnly && !server.isFavorite) return false;
    if (this.showFeaturedOnly && !server.featured) return false;
    if (this.regionFilter !== 'all' && server.region !== this.regionFilter) return false;
    if (this.accountFilter === 'premium' && server.premium !== true) return false;
    if (this.accountFilter === 'offline' && server.premium !== false) return false;
    if (this.versionFilter !== 'any' && !isVersionInRange(this.versionFilter, server.version)) {
      return false;
    }
    return (
      this.selectedTags.length === 0 || server.tags.some((tag) => this.selectedTags.includes(tag))
    );
  }
}

export const serverFiltersStore = new ServerFiltersStore();
