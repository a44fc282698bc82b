/*
 * Keeps the state of the storage page: a summary of the data folder, the sizes of its items and
 * the player's selection. `open` loads the summary and subscribes to events, and `load` asks for
 * the sizes, which then arrive as events and are shown in groups. The lists and sums are derived
 * from this state. Its maps and sets are raw state, so they are replaced and not changed in place.
 * `uninstall` removes items by the functions below the class, loads again and reports failures.
 * Sizes and selection are both found by an item's key.
 */
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { errorMessage } from '../../../bridge/error-message.ts';
import type { InstanceFailure, InstanceResult } from '../../../bridge/records/instances.ts';
import type {
  DataDirInfo,
  StorageItemSize,
  StorageSummary,
} from '../../../bridge/records/storage.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { formatDaysAgo } from '../../base/formats/dates.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { m, messageByKey } from '../../messages/messages.ts';

export interface StorageItem {
  /** Kind and id. */
  key: string;
  kind: StorageItemSize['kind'];
  id: string;
  name: string;
  icon?: string | undefined;
  /** When an instance was last played, or where a shared folder lies. */
  subtitle: string;
  /** In milliseconds since 1970; 0: never. */
  lastPlayed: number;
  removable: boolean;
}

export type StorageOrder = 'size' | 'name' | 'lastPlayed';

/** Sizes arrive one by one. They are shown in groups, so that the list isn't sorted each time. */
const SIZES_SHOWN_EVERY_MS = 500;

const EMPTY: StorageSummary = {
  basePath: '',
  totalBytes: 0,
  freeBytes: 0,
  instances: [],
  sharedFolders: [],
};

/** What lies in the data folder, how large it is, and what the user has selected to remove. */
export class StorageOverview {
  #summary = $state.raw(EMPTY);
  #dataDir = $state.raw<DataDirInfo>();
  #sizes = $state.raw<ReadonlyMap<string, number>>(new Map());
  /**
   * Not reactive, so a size that arrives here redraws nothing until `#showSizes` copies it.
   */
  readonly #arrivedSizes = new Map<string, number>();
  #sizesTimer: ReturnType<typeof setTimeout> | undefined;
  #selection = $state.raw<ReadonlySet<string>>(new Set());
  #isLoading = $state(true);
  #isUninstalling = $state(false);
  /**
   * The number of the latest `load`. An older one that answers late finds a higher number here and
   * drops its result.
   */
  #listings = 0;
  order = $state<StorageOrder>('size');

  /**
   * Kept apart from the sorted list, so that a new size or order sorts the items again without
   * building them again.
   */
  readonly #unsorted: readonly StorageItem[] = $derived(itemsOf(this.#summary));
  readonly items: readonly StorageItem[] = $derived(
    this.#unsorted.toSorted((a, b) => this.#compare(a, b)),
  );
  /**
   * `toggle` accepts any item, so those that can't be removed are left out here.
   */
  readonly selected: readonly StorageItem[] = $derived(
    this.items.filter(({ key, removable }) => removable && this.#selection.has(key)),
  );
  readonly instanceBytes = $derived(this.#sumOf('instance'));
  readonly sharedBytes = $derived(this.#sumOf('shared'));

  get basePath(): string {
    return this.#summary.basePath;
  }

  /** The size of the drive; 0 when unknown. */
  get totalBytes(): number {
    return this.#summary.totalBytes;
  }

  /** The free space on the drive; 0 when unknown. */
  get freeBytes(): number {
    return this.#summary.freeBytes;
  }

  /** The default data folder; undefined while it is in use or unknown. */
  get defaultPath(): string | undefined {
    // While nothing is known, both are undefined and therefore equal, which gives undefined too.
    const { current, default: original } = this.#dataDir ?? {};
    return current === original ? undefined : original;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  get isUninstalling(): boolean {
    return this.#isUninstalling;
  }

  get selectedBytes(): number {
    return this.selected.reduce((sum, { key }) => sum + (this.#sizes.get(key) ?? 0), 0);
  }

  /** Undefined until it is known. */
  sizeOf({ key }: StorageItem): number | undefined {
    return this.#sizes.get(key);
  }

  isSelected({ key }: StorageItem): boolean {
    return this.#selection.has(key);
  }

  toggle({ key }: StorageItem): void {
    const selection = new Set(this.#selection);
    // `delete` returns false if the key wasn't selected, and only then is it added.
    if (!selection.delete(key)) selection.add(key);
    this.#selection = selection;
  }

  /** Follows changes until the returned function is called. */
  open(): () => void {
    void this.load();
    api.dataDir.get().then(
      (dataDir) => (this.#dataDir = dataDir),
      (error: unknown) => console.error('The default data folder is unknown:', error),
    );
    const subscriptions = [
      api.storage.onItemSize(({ kind, id, sizeBytes }) => {
        this.#arrivedSizes.set(`${kind}:${id}`, sizeBytes);
        // The first size starts the timer and later ones don't put it off. Sizes that arrive after
        // 0, 100 and 400 ms are shown together at 500 ms, and a steady stream still shows up twice
        // a second.
        this.#sizesTimer ??= setTimeout(() => this.#showSizes(), SIZES_SHOWN_EVERY_MS);
      }),
      api.instances.onStateChange(() => void this.load()),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
      clearTimeout(this.#sizesTimer);
      // With the old id left here, `??=` would start no timer after the next `open`, and sizes
      // would no longer be shown.
      this.#sizesTimer = undefined;
    };
  }

  async load(): Promise<void> {
    const listing = ++this.#listings;
    this.#isLoading = true;
    try {
      const summary = await api.storage.getSummary();
      if (listing !== this.#listings) return;
      this.#summary = summary;
      // `items` is derived, so it already follows from the summary set in the line above. Keys of
      // items that are gone then drop out of the selection.
      const keys = new Set(this.items.map(({ key }) => key));
      this.#selection = new Set([...this.#selection].filter((key) => keys.has(key)));
      // Not awaited: the list counts as loaded without its sizes, which come through `onItemSize`.
      api.storage
        .computeSizes()
        .catch((error: unknown) => console.error('The sizes are unknown:', error));
    } catch (error) {
      console.error('The contents of the data folder are unknown:', error);
    } finally {
      // Also runs after the early return above. An outdated load must leave the flag to the newer
      // one, which is still under way.
      if (listing === this.#listings) this.#isLoading = false;
    }
  }

  /** What can't be removed is named in one alert. */
  async uninstall(items: readonly StorageItem[]): Promise<void> {
    if (this.#isUninstalling || items.length === 0) return;
    this.#isUninstalling = true;
    // `removeItem` returns a failure instead of throwing it, so one refusal doesn't end the wait
    // for the others.
    const first = await Promise.all(items.map(removeItem));
    // An instance can only be removed after those that link to it, so it may need a second try.
    const second = await Promise.all(
      items.map((item, index) => (first[index]?.isForLink ? removeItem(item) : first[index])),
    );
    // Items that could not be removed lose their selection as well.
    this.#selection = new Set();
    await this.load();
    this.#isUninstalling = false;
    // `second` has the order of `items`, so the index links a failure to its name. A removed item
    // gives an empty array, which `flatMap` drops.
    const failures = items.flatMap(({ name }, index) => {
      const failure = second[index];
      return failure ? [failure.reason ? `${name}: ${failure.reason}` : name] : [];
    });
    if (failures.length === 0) return;
    showAlert({
      type: 'error',
      title: m.settings_storage_uninstall_failed_title({ count: failures.length }),
      message: failures.join('\n'),
    });
  }

  #showSizes(): void {
    this.#sizesTimer = undefined;
    // On equal keys the later entry wins, so a fresh size replaces the old one. The new map is
    // what makes the lists and sums follow.
    this.#sizes = new Map([...this.#sizes, ...this.#arrivedSizes]);
    this.#arrivedSizes.clear();
  }

  #compare(a: StorageItem, b: StorageItem): number {
    if (this.order === 'name') return a.name.localeCompare(b.name);
    if (this.order === 'size') {
      // An unknown size counts as -1 and so comes after an empty item of 0 bytes.
      return (this.#sizes.get(b.key) ?? -1) - (this.#sizes.get(a.key) ?? -1);
    }
    // For 'lastPlayed', instances come first with the latest on top. Shared folders have no such
    // time and follow by name.
    if (a.kind !== b.kind) return a.kind === 'instance' ? -1 : 1;
    return a.kind === 'shared' ? a.name.localeCompare(b.name) : b.lastPlayed - a.lastPlayed;
  }

  #sumOf(kind: StorageItem['kind']): number {
    const items = this.items.filter((item) => item.kind === kind);
    // Unknown sizes count as 0, so the sum grows while sizes arrive.
    return items.reduce((sum, { key }) => sum + (this.#sizes.get(key) ?? 0), 0);
  }
}

/**
 * The kind in the key keeps an instance and a shared folder with the same id apart. A date that is
 * missing or can't be parsed becomes 0, as NaN would spoil the sorting by subtraction.
 */
function itemsOf({ instances, sharedFolders }: StorageSummary): StorageItem[] {
  return [
    ...instances.map(({ id, name, icon, lastPlayed }) => ({
      key: `instance:${id}`,
      kind: 'instance' as const,
      id,
      name,
      icon,
      subtitle: `${m.instance_last_played()} ${formatDaysAgo(lastPlayed)}`,
      lastPlayed: lastPlayed ? Date.parse(lastPlayed) || 0 : 0,
      removable: true,
    })),
    ...sharedFolders.map(({ id, labelKey, path, removable }) => ({
      key: `shared:${id}`,
      kind: 'shared' as const,
      id,
      name: messageByKey(labelKey),
      subtitle: path,
      lastPlayed: 0,
      removable,
    })),
  ];
}

interface RemovalFailure {
  /** May be empty. */
  reason: string;
  isForLink?: boolean;
}

async function removeItem({ kind, id }: StorageItem): Promise<RemovalFailure | undefined> {
  try {
    const answer: SuccessResult<unknown, InstanceFailure> = await (kind === 'shared'
      ? api.storage.clearShared(id)
      : removeInstance(id));
    if (answer.success) return undefined;
    const { error, linkedFrom } = answer;
    // Only a refusal that names a linking instance earns the second try in `uninstall`.
    return linkedFrom
      ? { reason: m.delete_failed_linked({ name: linkedFrom }), isForLink: true }
      : { reason: error ?? '' };
  } catch (error) {
    return { reason: errorMessage(error) };
  }
}

/** Deletes an instance. A built-in one is only emptied. */
async function removeInstance(id: string): Promise<InstanceResult> {
  const instance = instancesStore.getById(id);
  // An instance that the store doesn't know is deleted like an ordinary one.
  if (!instance || !isDefaultInstance(instance)) return api.instances.delete(id, true);
  const answer = await api.instances.purge(id);
  // The emptied instance stays in the library, so its content is read again here.
  if (answer.success) await contentStore.refreshInstance(id, { force: true });
  return answer;
}
