import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type {
  CreateInstanceRequest,
  DuplicateOptions,
  InstancePatch,
  InstanceRecord,
  InstanceResult,
  VersionManagerErrorCode,
} from '../../../bridge/records/instances.ts';
import type { ModdedVersionEntry, VersionEntry } from '../../../bridge/records/versions.ts';
import { api } from '../../base/api.ts';
import { fileFailureText } from '../../base/file-failure-text.ts';
import { m } from '../../messages/messages.ts';
import { downloadsStore } from '../downloads/downloads-store.svelte.ts';
import { deleteFailureText, purgeFailureText } from './delete-failure-texts.ts';
import { JumpList } from './jump-list.ts';

/** How long a new instance stands out in the library. */
const HIGHLIGHT_MS = 5 * 60_000;

const RECENT_COUNT = 5;

/**
 * The library's instances, as the back end last reported them. Nothing here edits the list: what
 * an operation changed arrives with the back end's next event. A failure is left in `error`.
 */
export class InstancesStore {
  #instances = $state.raw<readonly InstanceRecord[]>([]);
  #resolvedVersions = $state.raw<ReadonlyMap<string, string>>(new Map());
  #isLoaded = $state(false);
  #error = $state<string | null>(null);
  #errorCode = $state<VersionManagerErrorCode | null>(null);
  #recentlyCreatedId = $state<string | null>(null);
  #highlightTimer: ReturnType<typeof setTimeout> | undefined;
  #isFollowing = false;
  readonly #jumpList = new JumpList();

  /** Pinned instances come first, then the last played, then the newest. */
  readonly sortedInstances: readonly InstanceRecord[] = $derived(
    [...this.#instances].sort(byLastPlayed).sort(comparePinned),
  );

  /** The last ones played, whether pinned or not. */
  readonly recentInstances: readonly InstanceRecord[] = $derived(
    this.#instances
      .filter((instance) => instance.lastPlayed)
      .sort(byLastPlayed)
      .slice(0, RECENT_COUNT),
  );

  readonly #byId = $derived(new Map(this.#instances.map((instance) => [instance.id, instance])));

  /** False until the list has arrived. If it can't be loaded, this stays false. */
  get isLoaded(): boolean {
    return this.#isLoaded;
  }

  get instances(): readonly InstanceRecord[] {
    return this.#instances;
  }

  /** From a default instance's id to the game version that it stands for now. */
  get resolvedVersions(): ReadonlyMap<string, string> {
    return this.#resolvedVersions;
  }

  get error(): string | null {
    return this.#error;
  }

  /** Why the last `create` failed, if the back end gave a code. */
  get errorCode(): VersionManagerErrorCode | null {
    return this.#errorCode;
  }

  get recentlyCreatedId(): string | null {
    return this.#recentlyCreatedId;
  }

  getById(id: string): InstanceRecord | undefined {
    return this.#byId.get(id);
  }

  async initialize(): Promise<void> {
    this.#error = null;
    try {
      this.#takeOver(await api.instances.initialize());
      if (this.#isFollowing) return;
      this.#isFollowing = true;
      api.instances.onStateChange(({ instances }) => this.#takeOver(instances));
      // If the newest version can't be installed, a default instance goes back to the older one.
      downloadsStore.onFailure(() => void this.#refreshResolvedVersions());
      // A new version may have come out while the launcher was open.
      window.addEventListener('focus', () => void this.#refreshResolvedVersions());
    } catch (error) {
      this.#error = messageOf(error) || 'Failed to initialize instances';
    }
  }

  /** Returns before the back end has installed the game. */
  async create(wanted: CreateInstanceRequest): Promise<InstanceRecord | undefined> {
    this.#error = null;
    this.#errorCode = null;
    try {
      const answer = await api.instances.create(wanted);
      if (!answer.success) {
        this.#error = failureText(answer);
        this.#errorCode = answer.code ?? null;
        return undefined;
      }
      nameDownloadOf(answer.instance);
      this.highlightInstance(answer.instance.id);
      return answer.instance;
    } catch (error) {
      console.error('Failed to create instance:', error);
      this.#error = messageOf(error) || 'Failed to create instance';
      return undefined;
    }
  }

  async duplicate(id: string, options: DuplicateOptions): Promise<InstanceRecord | undefined> {
    this.#error = null;
    try {
      return await api.instances.duplicate(id, options);
    } catch (error) {
      console.error('Failed to duplicate instance:', error);
      const { code } = error as { code?: VersionManagerErrorCode };
      const folder = this.getById(id)?.directory;
      const text = fileFailureText(error, folder) || 'Failed to duplicate instance';
      this.#error = failureText({ error: text, ...(code && { code }) });
      return undefined;
    }
  }

  async delete(id: string, { deleteData = true }: { deleteData?: boolean } = {}): Promise<boolean> {
    return this.#remove(() => api.instances.delete(id, deleteData), deleteFailureText);
  }

  /** Deletes all files of a default instance and resets its settings. */
  async purge(id: string): Promise<boolean> {
    return this.#remove(() => api.instances.purge(id), purgeFailureText);
  }

  async update(id: string, changes: InstancePatch): Promise<InstanceRecord | undefined> {
    try {
      return await api.instances.update(id, changes);
    } catch (error) {
      this.#error = messageOf(error) || 'Failed to update instance';
      return undefined;
    }
  }

  /** Returns before the back end has installed the new version. */
  async changeVersion(
    id: string,
    versionEntry: VersionEntry | ModdedVersionEntry,
  ): Promise<InstanceResult<{ instance: InstanceRecord }>> {
    try {
      const answer = await api.instances.changeVersion(id, { versionEntry });
      if (answer.success) {
        nameDownloadOf(answer.instance);
        return answer;
      }
      const isOutOfReach = isVersionFetchErrorCode(answer.code);
      this.#error = isOutOfReach ? m.install_fail_offline() : failureText(answer);
      return { success: false, error: this.#error };
    } catch (error) {
      const text = messageOf(error) || 'Failed to change version';
      this.#error = text;
      return { success: false, error: text };
    }
  }

  highlightInstance(id: string): void {
    clearTimeout(this.#highlightTimer);
    this.#recentlyCreatedId = id;
    this.#highlightTimer = setTimeout(() => this.clearHighlight(id), HIGHLIGHT_MS);
  }

  clearHighlight(id: string): void {
    if (this.#recentlyCreatedId !== id) return;
    clearTimeout(this.#highlightTimer);
    this.#recentlyCreatedId = null;
  }

  #takeOver(instances: readonly InstanceRecord[]): void {
    this.#instances = instances;
    this.#isLoaded = true;
    void this.#refreshResolvedVersions();
    void this.#jumpList.sync(this.recentInstances);
  }

  async #refreshResolvedVersions(): Promise<void> {
    for (const { id } of this.#instances.filter(isDefaultInstance)) {
      const version = await this.#askDefaultVersionId(id);
      if (!version || version === this.#resolvedVersions.get(id)) continue;
      this.#resolvedVersions = new Map(this.#resolvedVersions).set(id, version);
    }
  }

  /** Null if the instance isn't a default one, or if its version is unknown. */
  async #askDefaultVersionId(id: string): Promise<string | null> {
    try {
      return await api.instances.getDefaultVersionId(id);
    } catch {
      // On null, the caller keeps the version that it already knows.
      return null;
    }
  }

  async #remove(
    request: () => Promise<InstanceResult>,
    failureText: typeof deleteFailureText,
  ): Promise<boolean> {
    try {
      const answer = await request();
      if (answer.success) return true;
      this.#error = failureText(answer);
    } catch (error) {
      this.#error = failureText({ error: messageOf(error) });
    }
    return false;
  }
}

export const instancesStore = new InstancesStore();

/** Returns a translated text if the player can solve the problem, else the back end's own text. */
function failureText({ error, code }: { error: string; code?: VersionManagerErrorCode }): string {
  if (code === 'IO_ERROR') return m.install_fail_io();
  if (code === 'GAME_RUNNING') return m.install_fail_running();
  if (code === 'INSTALL_IN_PROGRESS') return m.install_fail_busy();
  return error;
}

/**
 * The game version that an instance plays. The records of default instances hold only a stand-in,
 * which this returns until the real version is known.
 */
export function gameVersionOf(instance: InstanceRecord): string {
  return instancesStore.resolvedVersions.get(instance.id) ?? instance.minecraftVersion;
}

/** Like `gameVersionOf`, but empty while a default instance's real version is unknown. */
export function shownGameVersion(instance: InstanceRecord): string {
  const version = gameVersionOf(instance);
  return isDefaultInstance(instance) && version === instance.type ? '' : version;
}

/** The version's own id, which names the loader too, such as "fabric-loader-0.16.10-1.21.4". */
export function getDisplayVersionId(instance: InstanceRecord): string {
  const resolved = isDefaultInstance(instance) && instancesStore.resolvedVersions.get(instance.id);
  return resolved || instance.versionId;
}

/** Sorts pinned instances to the top. Otherwise, the order stays as it was. */
export function comparePinned(a: InstanceRecord, b: InstanceRecord): number {
  return Number(b.pinned ?? false) - Number(a.pinned ?? false);
}

export function isVersionFetchErrorCode(code: string | null | undefined): boolean {
  return code === 'MANIFEST_FETCH_FAILED' || code === 'VERSION_JSON_FETCH_FAILED';
}

/** Played instances come first, the last played at the top. The others follow, the newest first. */
function byLastPlayed(a: InstanceRecord, b: InstanceRecord): number {
  if (!a.lastPlayed !== !b.lastPlayed) return a.lastPlayed ? -1 : 1;
  return timeOf(b) - timeOf(a);
}

function timeOf({ lastPlayed, createdAt }: InstanceRecord): number {
  return Date.parse(lastPlayed || createdAt) || 0;
}

/** Shows the instance's name and icon in the downloads before any progress is reported. */
function nameDownloadOf({ id, name, icon }: InstanceRecord): void {
  void downloadsStore.nameStartedDownload(id, name, icon);
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : '';
}
