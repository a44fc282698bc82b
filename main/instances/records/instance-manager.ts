import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type {
  ChangeVersionRequest,
  CreateInstanceRequest,
  DuplicateOptions,
  InstancePatch,
  InstanceRecord,
} from '../../../bridge/records/instances.ts';
import type { PlaytimeSummary } from '../../../bridge/records/playtime.ts';
import type { ResolvedVersion, VersionJson } from '../../../bridge/records/version-json.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { replaceableService } from '../../base/service.ts';
import { getIconStore, type IconStore } from '../../content/icons/icon-store.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { waitForDataDirReady } from '../../core/data-dir/startup.ts';
import {
  CONTENT_MANIFESTS_DIR,
  INSTANCES_DIR,
  INSTANCES_FILE,
  LAST_SAVE_FILE,
  PLAYTIME_FILE,
} from '../../core/paths.ts';
import { provideInstances, type InstanceImport } from '../../core/registry.ts';
import { getVersionCache, type VersionCache } from '../../gamefiles/versions/version-cache.ts';
import {
  getVersionResolver,
  type VersionResolver,
} from '../../gamefiles/versions/version-resolver.ts';
import { changeInstanceVersion, createInstance } from './create-instance.ts';
import {
  createOptifineInstance,
  type OptifineInstanceRequest,
} from './create-optifine-instance.ts';
import { clearLeftovers, deleteInstance, purgeInstanceData } from './delete-instance.ts';
import { duplicateInstance } from './duplicate-instance.ts';
import {
  importCustomInstance,
  registerModpackInstance,
  type ModpackRegistration,
} from './import-instance.ts';
import { InstanceList } from './instance-list.ts';
import { InstanceStorage, type FilledInstance } from './instance-storage.ts';
import { instanceNotFound, type InstanceTools } from './instance-tools.ts';
import {
  getDefaultInstanceVersionId,
  getGameVersion,
  getInstanceVersion,
  getNewestVersionId,
  resolveFor,
  resolveInstanceVersion,
  resolvePlayedVersion,
} from './instance-version.ts';
import { LONGEST_SESSION_MS, PlaytimeSessionStore } from './playtime-sessions.ts';
import { summarizePlaytime } from './playtime-summary.ts';
import { playedVersionId, renewGameVersion } from './renew-version.ts';
import {
  findVersionToInstall,
  repairVersionManifest,
  type VersionRepair,
} from './repair-version.ts';
import { repairStoredRecords } from './stored-records.ts';

/** Fields that `updateInstance` never changes in a built-in instance. */
const FIXED_FOR_DEFAULTS = [
  'name',
  'icon',
  'versionId',
  'gameType',
  'minecraftVersion',
  'loaderVersion',
] as const;

/** Without these no instance can be shown or started, so a patch can't take them away. */
const ALWAYS_PRESENT = [
  'name',
  'versionId',
  'gameType',
  'minecraftVersion',
  'playTime',
  'sessionCount',
] as const;

export interface InstanceManagerOptions {
  storage: InstanceStorage;
  icons: IconStore;
  playtimeFile: string;
  versions: VersionCache;
  resolver: VersionResolver;
  clock?: Clock;
}

/** The one owner of the instances. Everybody else reaches them only through it. */
export class InstanceManager {
  readonly #list: InstanceList;
  readonly #storage: InstanceStorage;
  readonly #icons: IconStore;
  readonly #playtimeFile: string;
  readonly #clock: Clock;
  readonly #tools: InstanceTools;
  #playtime: PlaytimeSessionStore | undefined;
  #initializing: Promise<void> | undefined;

  constructor(options: InstanceManagerOptions) {
    const { storage, icons, versions, resolver, playtimeFile, clock = systemClock } = options;
    this.#list = new InstanceList(storage, icons, () => void this.#settleOthersChanges());
    this.#storage = storage;
    this.#icons = icons;
    this.#playtimeFile = playtimeFile;
    this.#clock = clock;
    const now = (): Date => new Date(clock.now());
    this.#tools = { list: this.#list, storage, versions, resolver, now };
  }

  /** Reads the list and brings it into its present form, once. */
  initialize(): Promise<void> {
    return (this.#initializing ??= this.#initialize());
  }

  /**
   * Called when the player comes back to the launcher, perhaps after restoring a backup or playing
   * at another computer that shares the data folder.
   */
  async takeOverOthersChanges(): Promise<void> {
    // A drive that sleeps or doesn't answer would hold up the whole program.
    if (await this.#storage.wake()) this.#list.takeOverOthersChanges();
  }

  /** In the library's order. */
  getInstances(): InstanceRecord[] {
    return [...this.#list.records];
  }

  /** Null while the instance's files are being deleted. */
  getInstance(id: string): InstanceRecord | null {
    return this.#list.getUsable(id);
  }

  /** Reserves an id for a new instance, so that no other instance gets the same one. */
  allocateInstanceId(name: string): string {
    return this.#list.allocateId(name);
  }

  /** Reserves a released id again. Returns whether it was still free. */
  reclaimInstanceId(id: string): boolean {
    return this.#list.reclaimId(id);
  }

  /** Ends the reservation of an id: the instance was made, or won't be. */
  releaseInstanceId(id: string): void {
    this.#list.releaseId(id);
  }

  createInstance(wanted: CreateInstanceRequest): Promise<InstanceRecord> {
    return createInstance(wanted, this.#tools);
  }

  createOptifineInstance(wanted: OptifineInstanceRequest): Promise<InstanceRecord> {
    return createOptifineInstance(wanted, this.#tools);
  }

  duplicateInstance(id: string, options: DuplicateOptions): Promise<InstanceRecord> {
    return duplicateInstance(id, options, this.#tools);
  }

  importCustomInstance(imported: InstanceImport): Promise<InstanceRecord> {
    return importCustomInstance(imported, this.#tools);
  }

  registerModpackInstance(registration: ModpackRegistration): InstanceRecord {
    return registerModpackInstance(registration, this.#tools);
  }

  /** Fields that the patch sets to null or undefined are removed. */
  updateInstance(id: string, patch: InstancePatch): InstanceRecord {
    const old = this.#list.get(id);
    if (!old) throw instanceNotFound(id);
    const changes = { ...patch };
    if (isDefaultInstance(old)) for (const field of FIXED_FOR_DEFAULTS) delete changes[field];
    for (const field of ALWAYS_PRESENT) if (changes[field] == null) delete changes[field];
    const { type, directory, createdAt } = old;
    return this.#list.replace({ ...old, ...changes, id, type, directory, createdAt });
  }

  changeInstanceVersion(id: string, wanted: ChangeVersionRequest): Promise<InstanceRecord> {
    return changeInstanceVersion(id, wanted, this.#tools);
  }

  async deleteInstance(id: string, options = { deleteData: true }): Promise<void> {
    await deleteInstance(id, options, this.#tools);
    this.#forgetSessions(id);
    this.#icons.removeStoredIcons(id);
  }

  async purgeInstanceData(id: string): Promise<void> {
    await purgeInstanceData(id, this.#tools);
    this.#forgetSessions(id);
  }

  /** Called when an instance's game has started. */
  updateLastPlayed(id: string): void {
    const record = this.#list.get(id);
    if (record) this.#list.replace({ ...record, lastPlayed: this.#tools.now().toISOString() });
  }

  /** Called when an instance's game has ended. */
  recordSession(id: string, start: Date, seconds: number): void {
    // Another computer may have added play time to the file. That time must not be lost.
    this.#list.takeOverOthersChanges();
    const record = this.#list.get(id);
    if (!record || seconds * 1000 > LONGEST_SESSION_MS) return;
    // The player may have set the clock back meanwhile.
    const played = Math.max(0, seconds);
    const from = start.getTime();
    this.#sessions.record(id, from, from + played * 1000);
    const { playTime, sessionCount = 0 } = record;
    this.#list.replace({
      ...record,
      playTime: playTime + played,
      sessionCount: sessionCount + 1,
    });
    this.#announcePlaytime();
  }

  getPlaytimeSummary(): PlaytimeSummary {
    const sessions = this.#sessions;
    return summarizePlaytime(sessions.getSessions(), sessions.getLegacyDays(), this.#clock.now());
  }

  getInstanceVersion(id: string): Promise<VersionJson | null> {
    return getInstanceVersion(id, this.#tools);
  }

  resolveInstanceVersion(id: string): Promise<ResolvedVersion | null> {
    return resolveInstanceVersion(id, this.#tools);
  }

  resolvePlayedVersion(id: string): Promise<ResolvedVersion | null> {
    return resolvePlayedVersion(id, this.#tools);
  }

  /** Called before a launch: the game on which the instance's version builds may have been renewed. */
  async renewPlayedVersion(id: string): Promise<void> {
    const record = this.#list.get(id);
    const played = record && playedVersionId(record);
    if (played) await renewGameVersion(played, this.#tools);
  }

  /** Merges a version that is being installed for the instance, as each launch will merge it. */
  async resolveVersionFor(id: string, version: VersionJson): Promise<ResolvedVersion> {
    const game = await renewGameVersion(version.inheritsFrom ?? version.id, this.#tools);
    const current = game?.id === version.id ? game : version;
    return resolveFor(this.#list.get(id) ?? {}, current, this.#tools);
  }

  findVersionToInstall(id: string): Promise<ResolvedVersion> {
    return findVersionToInstall(id, this.#tools);
  }

  getDefaultInstanceVersionId(id: string): Promise<string | null> {
    return getDefaultInstanceVersionId(id, this.#tools);
  }

  getNewestVersionId(id: string): Promise<string | null> {
    return getNewestVersionId(id, this.#tools);
  }

  getGameVersion(id: string): Promise<string | null> {
    return getGameVersion(id, this.#tools);
  }

  repairVersionManifest(id: string): Promise<VersionRepair> {
    return repairVersionManifest(id, this.#tools);
  }

  getInstanceDirectory(id: string): string {
    return this.#storage.getInstanceDirectory(id);
  }

  /** Adds an instance together with its first files: with all of them or not at all. */
  addFilledInstance<T, R>(id: string, instance: FilledInstance<T, R>): Promise<R> {
    return this.#storage.addFilledInstance(id, instance);
  }

  /** The manifest tells what lies in the instance's content folders. */
  getManifestPath(id: string): string {
    return this.#storage.getManifestPath(id);
  }

  ensureManifestsDirectory(): string {
    return this.#storage.ensureManifestsDirectory();
  }

  async #initialize(): Promise<void> {
    this.#list.load();
    void clearLeftovers(this.#storage);
    await this.#repairRecords();
  }

  async #settleOthersChanges(): Promise<void> {
    await this.#repairRecords();
    this.#list.announce();
    this.#sessions.refresh();
    this.#announcePlaytime();
  }

  #repairRecords(): Promise<void> {
    return repairStoredRecords({ ...this.#tools, playtime: this.#sessions });
  }

  get #sessions(): PlaytimeSessionStore {
    return (this.#playtime ??= new PlaytimeSessionStore(this.#playtimeFile, this.#clock));
  }

  #forgetSessions(id: string): void {
    this.#sessions.removeInstance(id);
    this.#announcePlaytime();
  }

  #announcePlaytime(): void {
    broadcastToWindows('playtime:summary-changed', this.getPlaytimeSummary());
  }
}

export function createInstanceManager(options: { clock?: Clock } = {}): InstanceManager {
  return new InstanceManager({
    storage: new InstanceStorage({
      file: INSTANCES_FILE,
      instancesDir: INSTANCES_DIR,
      manifestsDir: CONTENT_MANIFESTS_DIR,
      lastSaveFile: LAST_SAVE_FILE,
    }),
    icons: getIconStore(),
    playtimeFile: PLAYTIME_FILE,
    versions: getVersionCache(),
    resolver: getVersionResolver(),
    ...options,
  });
}

/** Only tests register another one. */
export const [getInstanceManager, registerInstanceManager] =
  replaceableService(createInstanceManager);
provideInstances(getInstanceManager);

/** Loads the instances for work without a window. Otherwise they are loaded when a page asks. */
export async function loadInstances(): Promise<InstanceManager> {
  await waitForDataDirReady();
  const instances = getInstanceManager();
  await instances.initialize();
  return instances;
}
