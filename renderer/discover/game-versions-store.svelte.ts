import { api } from '../base/api.ts';
import { createAsyncResource } from '../base/network/async-resource.svelte.ts';
import { m } from '../messages/messages.ts';

export interface ContentVersionOption {
  /** A game version, or "any". */
  id: string;
  name: string;
}

/** The game versions by which a search for content can be limited. */
class GameVersionsStore {
  readonly #resource = createAsyncResource({
    name: 'gameVersions',
    // The back end caches the list: it needn't be cached here too.
    ttlMs: 0,
    fetch: async () => {
      const { versions } = await api.versions.getVanilla();
      return versions.filter(({ type }) => type === 'release').map(({ id }) => id);
    },
  });

  readonly contentVersionOptions: readonly ContentVersionOption[] = $derived([
    { id: 'any', name: m.filter_any_version() },
    ...(this.#resource.data ?? []).map((id) => ({ id, name: id })),
  ]);

  load(): Promise<void> {
    return this.#resource.load();
  }
}

export const gameVersionsStore = new GameVersionsStore();
