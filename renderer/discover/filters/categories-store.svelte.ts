import { SvelteMap } from 'svelte/reactivity';
import type { ContentPlatform, ContentType } from '../../../bridge/records/content.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { api } from '../../base/api.ts';
import {
  createAsyncResource,
  type AsyncResource,
} from '../../base/network/async-resource.svelte.ts';

export interface Category {
  /** What a search on the platform expects: a slug on Modrinth, a number on CurseForge. */
  id: string;
  name: string;
}

class CategoriesStore {
  readonly #lists = new SvelteMap<string, AsyncResource<readonly Category[]>>();

  /** Empty while they are unknown. */
  getFor(source: ContentPlatform, type: ContentType): readonly Category[] {
    return this.#lists.get(keyOf(source, type))?.data ?? [];
  }

  async loadFor(source: ContentPlatform, type: ContentType): Promise<void> {
    const key = keyOf(source, type);
    let list = this.#lists.get(key);
    if (!list) {
      list = createAsyncResource({
        name: `categories:${key}`,
        // Asks the back end each time: CurseForge's list is empty until there is an API key.
        ttlMs: 0,
        maxAutoRetries: 5,
        fetch: () => fetchCategories(source, type),
      });
      this.#lists.set(key, list);
    }
    await list.load();
  }
}

export const categoriesStore = new CategoriesStore();

function keyOf(source: ContentPlatform, type: ContentType): string {
  return `${source}:${type}`;
}

async function fetchCategories(
  source: ContentPlatform,
  type: ContentType,
): Promise<readonly Category[]> {
  const found =
    source === 'modrinth'
      ? (await api.content.modrinth.getCategories(type)).map(({ slug, name }) => ({
          id: slug,
          name,
        }))
      : (await api.content.curseforge.getCategories(type)).map(({ id, name }) => ({
          id: String(id),
          name,
        }));
  return uniqueBy(found, ({ id }) => id);
}
