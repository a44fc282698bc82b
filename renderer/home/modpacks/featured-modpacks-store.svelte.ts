import type { Project } from '../../../bridge/records/content.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { api } from '../../base/api.ts';
import { createAsyncResource } from '../../base/network/async-resource.svelte.ts';

/** More than are shown, since some have no picture. */
const CANDIDATES = 20;
const SHOWN = 3;

/** The most downloaded modpacks that have a picture to show. */
export const featuredModpacks = createAsyncResource<readonly Project[]>({
  name: 'featuredModpacks',
  ttlMs: 30 * 60_000,
  fetch: async () => {
    const { hits } = await api.content.modrinth.search({
      query: '',
      type: 'modpack',
      sortBy: 'downloads',
      sortOrder: 'desc',
      limit: CANDIDATES,
    });
    return uniqueBy(hits, ({ id }) => id)
      .filter(({ featuredGallery }) => featuredGallery)
      .slice(0, SHOWN);
  },
});
