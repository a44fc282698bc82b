import { untrack } from 'svelte';
import { SvelteMap } from 'svelte/reactivity';
import type { ServerDetail } from '../../../bridge/records/servers.ts';
import { api } from '../../base/api.ts';
import {
  createAsyncResource,
  type AsyncResource,
} from '../../base/network/async-resource.svelte.ts';
import { readServerDetail } from './server-documents.ts';

/** Servers' descriptions, links and other details that Olvero's server list doesn't contain. */
class ServerDetailStore {
  readonly #details = new SvelteMap<number, AsyncResource<ServerDetail>>();

  /** Does nothing while the data is less than five minutes old. */
  load(serverId: number): Promise<void> {
    return untrack(() => this.#detailOf(serverId).load());
  }

  /** What was loaded before; never starts a request. */
  data(serverId: number): ServerDetail | undefined {
    return this.#details.get(serverId)?.data ?? undefined;
  }

  isSettled(serverId: number): boolean {
    const detail = this.#details.get(serverId);
    return detail !== undefined && (detail.data !== null || detail.error !== null);
  }

  #detailOf(serverId: number): AsyncResource<ServerDetail> {
    const known = this.#details.get(serverId);
    if (known) return known;
    const detail = createAsyncResource({
      name: `server-detail:${serverId}`,
      fetch: async () => readServerDetail(await api.servers.fetchOne(serverId)),
    });
    this.#details.set(serverId, detail);
    return detail;
  }
}

export const serverDetailStore = new ServerDetailStore();
