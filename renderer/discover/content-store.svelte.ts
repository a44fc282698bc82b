import { SvelteMap, SvelteSet } from 'svelte/reactivity';
import { errorMessage } from '../../bridge/error-message.ts';
import { isFresh } from '../../bridge/is-fresh.ts';
import { isKeptAside } from '../../bridge/kept-aside.ts';
import type {
  BulkContentResult,
  ContentSelector,
  DuplicateModGroup,
  InstallContentResult,
} from '../../bridge/records/content-changes.ts';
import type {
  ContentItem,
  ContentManifest,
  ModpackLink,
  ModUpdate,
  Project,
  ProjectVersion,
} from '../../bridge/records/content.ts';
import type { SuccessResult } from '../../bridge/records/success-result.ts';
import { api } from '../base/api.ts';
import { stripFormattingCodes } from '../base/formats/formatting-codes.ts';
import { downloadsStore } from '../library/downloads/downloads-store.svelte.ts';
import { tellUnmetNeeds } from '../library/downloads/unmet-needs.ts';
import { isActiveState } from '../library/games/game-states.ts';
import { gameStore } from '../library/games/game-store.svelte.ts';
import { instancesStore } from '../library/instances/instances-store.svelte.ts';
import { bulkFailure, toContentSelector } from './content-items.ts';
import { contentUpdatesStore, type ContentUpdatesStore } from './content-updates-store.svelte.ts';
import { chooseDependencies } from './install/choose-dependencies.ts';
import { tellInstallFailure } from './install/tell-install-failure.ts';

/** The error of an installation that the user has cancelled. */
export const CANCELLED = 'Cancelled';

const REFRESH_PAUSE_MS = 30_000;

interface ApplyOptions {
  /** The name and icon of the row in the downloads. */
  name?: string;
  icon?: string;
  /** Whether all available updates of the instance are applied, not only some. */
  isAll?: boolean;
}

interface Refresh {
  run: Promise<void>;
  /** A second refresh after `run`, since `run` may have missed the latest changes of the files. */
  next?: Promise<void>;
}

/**
 * Holds the content of the instance on screen, and changes the content of any instance. Nothing
 * here throws: operations return results, and failures in the background are kept in fields.
 *
 * Only `loadManifest` chooses the instance on screen: an operation that ends late must not bring
 * back an instance that the user has left.
 */
export class ContentStore {
  /** The paths of the items that are being updated, by instance. */
  readonly updatingPaths = new SvelteMap<string, ReadonlySet<string>>();
  readonly updatingAllInstances = new SvelteSet<string>();

  readonly #updates: ContentUpdatesStore;
  #currentInstanceId = $state<string | null>(null);
  #installedContent = $state.raw<readonly ContentItem[]>([]);
  #duplicateMods = $state.raw<readonly DuplicateModGroup[]>([]);
  #modpackLink = $state.raw<ModpackLink | null>(null);
  #manifestError = $state<string | null>(null);
  #refreshError = $state<string | null>(null);

  /** The number of the newest request for the list. Answers to older requests are dropped. */
  #loadNumber = 0;
  readonly #refreshes = new SvelteMap<string, Refresh>();
  readonly #refreshedAt = new Map<string, number>();

  /** All items except mods in subfolders that the game doesn't load, such as "mods/old". */
  readonly contentInUse: readonly ContentItem[] = $derived.by(() => {
    const instance = instancesStore.getById(this.#currentInstanceId ?? '');
    return this.#installedContent.filter((item) => !instance || !isKeptAside(instance, item));
  });

  readonly installedProjectIds: ReadonlySet<string> = $derived(
    new Set(this.contentInUse.map(({ projectId }) => projectId)),
  );

  constructor(updates: ContentUpdatesStore) {
    this.#updates = updates;
    api.instances.onStateChange(({ instances }) => {
      // The list of a deleted instance is emptied: a new instance may get the same id.
      if (!instances.some(({ id }) => id === this.#currentInstanceId)) this.#empty();
    });
    // The list is reloaded here: the page that asked for the installation may be closed by now.
    api.installation.onComplete(({ instanceId }) => void this.#reloadManifest(instanceId));
    api.game.onStateChange(({ instanceId, state }) => {
      if (isActiveState(state)) return;
      // Refreshes during the game didn't look at the files, so the next one must not be skipped.
      this.#refreshedAt.delete(instanceId);
      if (instanceId === this.#currentInstanceId) {
        void this.refreshInstance(instanceId, { force: true });
      }
    });
  }

  get currentInstanceId(): string | null {
    return this.#currentInstanceId;
  }

  get installedContent(): readonly ContentItem[] {
    return this.#installedContent;
  }

  get duplicateMods(): readonly DuplicateModGroup[] {
    return this.#duplicateMods;
  }

  get modpackLink(): ModpackLink | null {
    return this.#modpackLink;
  }

  /** Why the list could not be loaded. `installedContent` then still has the old list. */
  get manifestError(): string | null {
    return this.#manifestError;
  }

  /** Why the files could not be looked through. */
  get refreshError(): string | null {
    return this.#refreshError;
  }

  isRefreshing(instanceId: string): boolean {
    return this.#refreshes.has(instanceId);
  }

  /** Remembers that this instance is on screen now, and loads its content. */
  async loadManifest(instanceId: string): Promise<void> {
    if (this.#currentInstanceId !== instanceId) this.#empty();
    this.#currentInstanceId = instanceId;
    await this.#reloadManifest(instanceId);
  }

  /** Compares the list with the files on disk, unless that was done a moment ago. */
  async refreshInstance(
    instanceId: string,
    { force = false }: { force?: boolean } = {},
  ): Promise<void> {
    const running = this.#refreshes.get(instanceId);
    if (running) {
      if (!force) return;
      running.next ??= running.run.then(() => this.#startRefresh(instanceId));
      return running.next;
    }
    const isRefreshed = isFresh(this.#refreshedAt.get(instanceId) ?? 0, REFRESH_PAUSE_MS);
    if (force || !isRefreshed) await this.#startRefresh(instanceId);
  }

  /** Reads the content from disk again, then looks for updates. Returns whether both worked. */
  async reloadInstanceContent(instanceId: string, { force = true } = {}): Promise<boolean> {
    await this.refreshInstance(instanceId, { force });
    await this.#updates.checkAgain(instanceId, { force });
    const hasRefreshFailed = this.currentInstanceId === instanceId && this.refreshError !== null;
    return !hasRefreshFailed && !this.#updates.updateCheckErrors.has(instanceId);
  }

  /** Call this when the user has changed whether unstable versions count as updates. */
  async refreshAfterUpdateChannelChange(): Promise<void> {
    this.#updates.forgetCheckTimes();
    if (this.currentInstanceId) await this.#updates.checkAgain(this.currentInstanceId);
  }

  /** If the version needs other content or conflicts with some, the user is asked first. */
  async installMod(
    instanceId: string,
    version: ProjectVersion,
    project: Project,
  ): Promise<InstallContentResult> {
    try {
      const chosen = await chooseDependencies(instanceId, version, project);
      if (!chosen) return { success: false, error: CANCELLED };
      const result = await api.content.mods.install(instanceId, version, project, {
        preresolvedDependencies: chosen,
      });
      if (result.success) {
        tellUnmetNeeds(project.name, result.unmetNeeds);
        await this.#reloadManifest(instanceId);
      }
      return result;
    } catch (error) {
      return { success: false, error: errorMessage(error) || 'Installation failed' };
    }
  }

  toggleMod(instanceId: string, item: ContentSelector): Promise<SuccessResult> {
    return this.#changeItem(api.content.mods.toggle, instanceId, item);
  }

  removeMod(instanceId: string, item: ContentSelector): Promise<SuccessResult> {
    return this.#changeItem(api.content.mods.remove, instanceId, item);
  }

  async setContentEnabledBulk(
    instanceId: string,
    items: readonly ContentItem[],
    enabled: boolean,
  ): Promise<BulkContentResult> {
    const result = await bulk(() =>
      api.content.bulk.setEnabled(instanceId, items.map(toContentSelector), enabled),
    );
    if (result.ok > 0) {
      this.#updates.remapUpdatePaths(instanceId, items, enabled);
      await this.#reloadManifest(instanceId);
    }
    return result;
  }

  async removeContentBulk(
    instanceId: string,
    items: readonly ContentItem[],
  ): Promise<BulkContentResult> {
    const result = await bulk(() =>
      api.content.bulk.remove(instanceId, items.map(toContentSelector)),
    );
    if (result.ok > 0) await this.#reloadManifest(instanceId);
    return result;
  }

  async copyContentToInstance(
    sourceId: string,
    targetId: string,
    items: readonly ContentItem[],
  ): Promise<BulkContentResult> {
    const result = await bulk(() =>
      api.content.bulk.copyToInstance(sourceId, targetId, items.map(toContentSelector)),
    );
    if (result.ok > 0) {
      this.#refreshedAt.delete(targetId);
      await this.#reloadManifest(targetId);
    }
    return result;
  }

  /** Waits until other changes have ended. Does nothing while the instance is being installed. */
  async applyUpdates(
    instanceId: string,
    updates: readonly ModUpdate[],
    { name = 'Updating mods', icon, isAll = false }: ApplyOptions = {},
  ): Promise<{ applied: number; failed: number }> {
    const noneApplied = { applied: 0, failed: updates.length };
    if (updates.length === 0) return noneApplied;
    if (downloadsStore.isInstanceInstalling(instanceId)) return noneApplied;
    const paths = updates.map(({ mod }) => mod.filePath);
    this.#setUpdatingPaths(instanceId, (others) => [...others, ...paths]);
    if (isAll) this.updatingAllInstances.add(instanceId);
    // An instance has one row in the downloads: if other work already uses it, leave it alone.
    const hasOwnRow = !downloadsStore.isUnderWay(instanceId);
    if (hasOwnRow) {
      downloadsStore.setInstanceDownloadName(instanceId, name, icon, { kind: 'mod-update' });
    }
    try {
      const result = await api.content.updates.apply(instanceId, [...updates]);
      await this.#reloadManifest(instanceId);
      await this.#updates.checkForUpdates(instanceId);
      return result;
    } catch (error) {
      console.error('Updates could not be applied:', error);
      if (hasOwnRow) downloadsStore.removeInstanceDownload(instanceId);
      return noneApplied;
    } finally {
      this.#setUpdatingPaths(instanceId, (all) => all.filter((path) => !paths.includes(path)));
      if (isAll) this.updatingAllInstances.delete(instanceId);
    }
  }

  /** Returns whether it worked; the user is told when it didn't. */
  async applyModpackUpdate(instanceId: string): Promise<boolean> {
    const name = this.#updates.modpackUpdates.get(instanceId)?.modpackName ?? 'Modpack update';
    const obstacle = gameStore.obstacleToInstall(instanceId);
    if (obstacle) {
      tellInstallFailure(name, new Error(obstacle));
      return false;
    }
    const icon = instancesStore.getById(instanceId)?.icon;
    downloadsStore.setInstanceDownloadName(instanceId, name, icon, {
      // The usual retry is a repair, which would install the old version again.
      retry: () => void this.applyModpackUpdate(instanceId),
    });
    try {
      const answer = await api.content.updates.applyModpack(instanceId);
      if (!answer.success) {
        downloadsStore.removeInstanceDownload(instanceId);
        if (!answer.surfaced) tellInstallFailure(name, new Error(answer.error));
        return false;
      }
    } catch (error) {
      downloadsStore.removeInstanceDownload(instanceId);
      tellInstallFailure(name, error);
      return false;
    }
    this.#updates.modpackUpdates.delete(instanceId);
    await this.#reloadManifest(instanceId);
    void this.#updates.checkForUpdates(instanceId, { force: true });
    return true;
  }

  async unlinkModpack(instanceId: string): Promise<boolean> {
    const isUnlinked = await this.#change(instanceId, () =>
      api.content.manifest.unlinkModpack(instanceId),
    );
    if (isUnlinked) void this.#updates.checkAgain(instanceId, { force: true });
    return isUnlinked;
  }

  /** Locking stops reminders of the modpack update that is available now, but not of later ones. */
  async setModpackLocked(instanceId: string, locked: boolean): Promise<boolean> {
    return this.#change(instanceId, () =>
      api.content.manifest.setModpackLocked(instanceId, locked),
    );
  }

  #setUpdatingPaths(instanceId: string, change: (paths: string[]) => string[]): void {
    const paths = change([...(this.updatingPaths.get(instanceId) ?? [])]);
    if (paths.length > 0) this.updatingPaths.set(instanceId, new Set(paths));
    else this.updatingPaths.delete(instanceId);
  }

  /** Does nothing unless the instance is on screen. */
  async #reloadManifest(instanceId: string, known?: ContentManifest): Promise<void> {
    if (this.#currentInstanceId !== instanceId) return;
    const number = ++this.#loadNumber;
    const isCurrent = () => this.#currentInstanceId === instanceId && this.#loadNumber === number;
    this.#manifestError = null;
    try {
      const { content, modpackLink } = known ?? (await api.content.manifest.get(instanceId));
      if (!isCurrent()) return;
      this.#installedContent = content.map(withPlainName);
      this.#modpackLink = modpackLink ?? null;
      await this.#updates.hydrateCachedUpdates(instanceId);
      if (!isCurrent()) return;
      this.#updates.reconcileUpdates(instanceId, content);
      void this.#findDuplicates(instanceId);
    } catch (error) {
      if (isCurrent()) this.#manifestError = errorMessage(error) || 'Failed to load manifest';
    }
  }

  #empty(): void {
    this.#loadNumber++;
    this.#installedContent = [];
    this.#duplicateMods = [];
    this.#modpackLink = null;
    this.#manifestError = null;
    this.#refreshError = null;
  }

  #startRefresh(instanceId: string): Promise<void> {
    const refresh: Refresh = { run: this.#refresh(instanceId) };
    this.#refreshes.set(instanceId, refresh);
    refresh.run = refresh.run.then(() => {
      this.#refreshedAt.set(instanceId, Date.now());
      if (this.#refreshes.get(instanceId) === refresh) this.#refreshes.delete(instanceId);
    });
    return refresh.run;
  }

  async #refresh(instanceId: string): Promise<void> {
    const isCurrent = () => this.#currentInstanceId === instanceId;
    if (isCurrent()) this.#refreshError = null;
    try {
      const { manifest } = await api.content.manifest.refresh(instanceId);
      await this.#reloadManifest(instanceId, manifest);
    } catch (error) {
      if (isCurrent()) this.#refreshError = errorMessage(error) || 'Failed to refresh content';
    }
  }

  async #findDuplicates(instanceId: string): Promise<void> {
    let found: readonly DuplicateModGroup[] = [];
    try {
      found = await api.content.mods.findDuplicates(instanceId);
    } catch (error) {
      console.error('Mods that are installed twice are unknown:', error);
    }
    if (this.#currentInstanceId === instanceId) this.#duplicateMods = found;
  }

  async #changeItem(
    request: typeof api.content.mods.toggle,
    instanceId: string,
    { projectId, source, filePath }: ContentSelector,
  ): Promise<SuccessResult> {
    try {
      const answer = await request(instanceId, projectId, source, filePath);
      if (answer.success) await this.#reloadManifest(instanceId);
      return answer;
    } catch (error) {
      return { success: false, error: errorMessage(error) || 'The request failed' };
    }
  }

  async #change(instanceId: string, request: () => Promise<boolean>): Promise<boolean> {
    try {
      const hasWorked = await request();
      if (hasWorked) await this.#reloadManifest(instanceId);
      return hasWorked;
    } catch (error) {
      console.error('Content could not be changed:', error);
      return false;
    }
  }
}

export const contentStore = new ContentStore(contentUpdatesStore);

/** Packs often have the game's codes for colours in their names. A damaged record has no name. */
function withPlainName(item: ContentItem): ContentItem {
  return { ...item, name: stripFormattingCodes(item.name ?? '') || item.filename };
}

async function bulk(request: () => Promise<BulkContentResult>): Promise<BulkContentResult> {
  try {
    return await request();
  } catch (error) {
    return { ok: 0, ...bulkFailure(error) };
  }
}
