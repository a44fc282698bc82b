import { contentLoadersFor, takesContent, withLoadersInCommon } from '../../bridge/game-types.ts';
import type { ContentPlatform, ContentType, SearchSort } from '../../bridge/records/content.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { isLoaderlessGameType } from '../library/instances/game-type-labels.ts';
import { gameVersionOf, instancesStore } from '../library/instances/instances-store.svelte.ts';
import { gameVersionsStore, type ContentVersionOption } from './game-versions-store.svelte.ts';

export const CONTENT_FOLDER_TYPES = {
  mods: 'mod',
  resourcepacks: 'resourcepack',
  shaderpacks: 'shader',
  modpacks: 'modpack',
  datapacks: 'datapack',
  worlds: 'world',
} as const satisfies Record<string, ContentType>;

export type ContentFolder = keyof typeof CONTENT_FOLDER_TYPES;

export function folderOf(type: ContentType): ContentFolder {
  const folders = Object.keys(CONTENT_FOLDER_TYPES) as ContentFolder[];
  return folders.find((folder) => CONTENT_FOLDER_TYPES[folder] === type) ?? 'mods';
}

interface BrowserState {
  instanceId: string | null;
  contentType: ContentFolder;
  activeSource: ContentPlatform;
  /** Null if the user hasn't chosen: then the instance's loaders apply. */
  loaders: readonly string[] | null;
  selectedCategories: readonly string[];
  /** A game version, or "any". Null if the user hasn't chosen. */
  gameVersionOverride: string | null;
  sortBy: SearchSort;
}

const CLOSED: BrowserState = {
  instanceId: null,
  contentType: 'mods',
  activeSource: 'modrinth',
  loaders: null,
  selectedCategories: [],
  gameVersionOverride: null,
  sortBy: 'downloads',
};

/** Holds the platform, type, filters and order of the search for an instance's content. */
class ContentBrowserStore {
  #state = $state.raw(CLOSED);

  readonly instance: InstanceRecord | undefined = $derived(
    this.#state.instanceId === null ? undefined : instancesStore.getById(this.#state.instanceId),
  );

  /** The type that is searched: resource packs if the instance can't use the chosen type. */
  readonly category: ContentType = $derived.by(() => {
    const type = CONTENT_FOLDER_TYPES[this.#state.contentType];
    return this.offers(type) ? type : 'resourcepack';
  });

  readonly instanceGameVersion: string | undefined = $derived(
    this.instance && gameVersionOf(this.instance),
  );

  readonly loaders: readonly string[] = $derived(
    this.#state.loaders ?? (this.instance ? searchLoaders(this.instance) : []),
  );

  /** By default only mods are limited to the instance's version: other content mostly fits any. */
  readonly selectedGameVersion: string = $derived(
    this.#state.gameVersionOverride ??
      (this.category === 'mod' ? (this.instanceGameVersion ?? 'any') : 'any'),
  );

  readonly versionOptions: readonly ContentVersionOption[] = $derived.by(() => {
    const options = gameVersionsStore.contentVersionOptions;
    const own = this.instanceGameVersion;
    if (!own || options.some(({ id }) => id === own)) return options;
    return [...options.slice(0, 1), { id: own, name: own }, ...options.slice(1)];
  });

  /** Whether to offer a type. A custom client counts as vanilla, as its loader is unknown. */
  offers(type: ContentType): boolean {
    if (!this.instance) return true;
    const { gameType } = this.instance;
    return takesContent({ gameType: isLoaderlessGameType(gameType) ? 'vanilla' : gameType }, type);
  }

  get instanceId(): string | null {
    return this.#state.instanceId;
  }

  get activeSource(): ContentPlatform {
    return this.#state.activeSource;
  }

  get selectedCategories(): readonly string[] {
    return this.#state.selectedCategories;
  }

  get sortBy(): SearchSort {
    return this.#state.sortBy;
  }

  /**
   * Starts a new search. The chosen platform stays, and so do the chosen categories if the type of
   * content is the same.
   */
  openForInstance(instanceId: string, contentType: ContentFolder = 'mods'): void {
    const lastCategory = this.category;
    this.#change({
      instanceId,
      contentType,
      loaders: CLOSED.loaders,
      gameVersionOverride: CLOSED.gameVersionOverride,
      sortBy: CLOSED.sortBy,
    });
    if (this.category !== lastCategory) this.setCategories([]);
  }

  setContentType(contentType: ContentFolder): void {
    this.#change({ contentType, selectedCategories: [] });
  }

  setSource(activeSource: ContentPlatform): void {
    this.#change({ activeSource, selectedCategories: [] });
  }

  setCategories(selectedCategories: readonly string[]): void {
    this.#change({ selectedCategories });
  }

  setLoaders(loaders: readonly string[]): void {
    this.#change({ loaders });
  }

  /** Null restores the default. */
  setGameVersionOverride(gameVersionOverride: string | null): void {
    this.#change({ gameVersionOverride });
  }

  setSortBy(sortBy: SearchSort): void {
    this.#change({ sortBy });
  }

  close(): void {
    this.#state = CLOSED;
  }

  #change(changes: Partial<BrowserState>): void {
    this.#state = { ...this.#state, ...changes };
  }
}

/** Includes other loaders whose mods the instance can run, such as Fabric for a Quilt instance. */
function searchLoaders(instance: InstanceRecord): string[] {
  const { gameType, modLoaders } = instance;
  const all = (modLoaders?.length ? modLoaders : [gameType])
    .filter((loader) => loader !== 'vanilla' && loader !== 'optifine')
    .flatMap((loader) => [loader, ...contentLoadersFor(loader)]);
  return withLoadersInCommon([...new Set(all)], gameVersionOf(instance));
}

export const contentBrowserStore = new ContentBrowserStore();
