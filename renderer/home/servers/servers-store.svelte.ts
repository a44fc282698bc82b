import { SvelteSet } from 'svelte/reactivity';
import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { api } from '../../base/api.ts';
import { createAsyncResource } from '../../base/network/async-resource.svelte.ts';
import { readJson } from '../../base/preferences/local-storage.ts';
import { readServerList } from './server-documents.ts';

const FAVORITES_KEY = 'quenfall_favorite_servers';

export interface ListedServer extends ServerEntry {
  isFavorite: boolean;
}

/** The public servers that Olvero lists, and the player's favourites. */
export class ServersStore {
  readonly #list = createAsyncResource({
    name: 'servers',
    fetch: async () => readServerList(await api.servers.fetch()),
  });
  /** Includes servers that are no longer on the list: they may come back. */
  readonly #favorites = new SvelteSet(loadFavorites());

  /** In the service's order; empty until the list has been loaded. */
  readonly servers: readonly ListedServer[] = $derived(
    (this.#list.data?.servers ?? []).map((server) => ({
      ...server,
      isFavorite: this.#favorites.has(server.id),
    })),
  );

  /** The service's own count; 0 until the list has been loaded. */
  get totalPlayers(): number {
    return this.#list.data?.total_players ?? 0;
  }

  get totalServers(): number {
    return this.#list.data?.total_servers ?? 0;
  }

  get isLoading(): boolean {
    return this.#list.isLoading;
  }

  get error(): string | null {
    return this.#list.error;
  }

  /** False after a request failed because this build has no address for the server list. */
  get hasService(): boolean {
    return this.#list.hasService;
  }

  /** Does nothing while the list is less than five minutes old, unless forced. */
  fetch(options?: { force: boolean }): Promise<void> {
    return this.#list.load(options);
  }

  retryNow(): void {
    this.#list.retryNow();
  }

  toggleFavorite(serverId: number): void {
    if (!this.#favorites.delete(serverId)) this.#favorites.add(serverId);
    localStorage.setItem(FAVORITES_KEY, JSON.stringify([...this.#favorites]));
  }
}

export const serversStore = new ServersStore();

function loadFavorites(): number[] {
  const stored = readJson(FAVORITES_KEY);
  return Array.isArray(stored) ? stored.filter(Number.isInteger) : [];
}
