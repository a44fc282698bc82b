/*
 * Picks the servers that fit the search text and the filters and sorts them, and counts how often
 * tags occur. Sorting works on the new array from `filter`, so the caller's list keeps its order.
 */
import { searchable } from '../../base/formats/texts.ts';
import { localeStore } from '../../messages/locale.svelte.ts';
import type { ServerFiltersStore, ServerSort } from './server-filters-store.svelte.ts';
import type { ListedServer } from './servers-store.svelte.ts';

const ORDERS: Record<ServerSort, (a: ListedServer, b: ListedServer) => number> = {
  position: byPosition,
  // `true` counts as 1, so favourites come first; a difference of 0 falls through to the position.
  favorites: (a, b) => Number(b.isFavorite) - Number(a.isFavorite) || byPosition(a, b),
  name: (a, b) => a.name.localeCompare(b.name, localeStore.current),
  players: (a, b) => b.players.online - a.players.online,
};

/** Returns the servers that match the search and the filters, in the chosen order. */
export function browsedServers(
  servers: readonly ListedServer[],
  filters: ServerFiltersStore,
): ListedServer[] {
  const wanted = hostOf(searchable(filters.searchQuery));
  return servers
    .filter(
      (server) =>
        [server.name, server.address, ...server.tags].some((text) =>
          searchable(text).includes(wanted),
        ) && filters.matches(server),
    )
    .sort(ORDERS[filters.sortBy]);
}

/**
 * Equal counts are ordered by tag, so the cut at `limit` doesn't depend on the order of the
 * servers.
 */
export function commonTags(
  servers: readonly ListedServer[],
  limit: number,
): { tag: string; count: number }[] {
  const counts = new Map<string, number>();
  for (const tag of servers.flatMap(({ tags }) => tags)) {
    counts.set(tag, (counts.get(tag) ?? 0) + 1);
  }
  return [...counts]
    .map(([tag, count]) => ({ tag, count }))
    .sort((a, b) => b.count - a.count || a.tag.localeCompare(b.tag, localeStore.current))
    .slice(0, limit);
}

/** Reduces a copied address, such as "https://play.example.org:25565/", to its host. */
function hostOf(query: string): string {
  // The ending is cut only after a dot and word characters: "play.example.org:25565/" becomes
  // "play.example.org", but "sky:block" stays whole.
  return query.replace(/^https?:\/\//, '').replace(/(?<=\.\w+)[:/]\S*$/, '');
}

function byPosition(a: ListedServer, b: ListedServer): number {
  return a.position - b.position;
}
