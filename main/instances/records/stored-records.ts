import { isDeepStrictEqual } from 'node:util';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import {
  detectGameTypeFromLibraries,
  isFabricMetaGameType,
  type GameType,
} from '../../../bridge/game-types.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { isVersionInstalled } from '../../gamefiles/downloads/installed-version.ts';
import { bringBackOwnFiles } from '../../gamefiles/downloads/republished-files.ts';
import { latestFabricMetaLoader } from '../../gamefiles/versions/fabric-meta.ts';
import type { VersionCache } from '../../gamefiles/versions/version-cache.ts';
import {
  followVersionChain,
  isVersionManaged,
  markVersionManaged,
  unmarkVersionManaged,
} from '../../gamefiles/versions/version-folders.ts';
import type { VersionResolver } from '../../gamefiles/versions/version-resolver.ts';
import { createDefaultInstance, DEFAULT_INSTANCES } from './default-instances.ts';
import type { InstanceList } from './instance-list.ts';
import type { InstanceStorage } from './instance-storage.ts';
import { readGameVersion, readLoaderVersion } from './loader-version.ts';
import type { PlaytimeSessionStore } from './playtime-sessions.ts';

const log = createLogger('Instances');

/** Records of earlier launchers hold the seconds played on each day. */
type StoredRecord = InstanceRecord & { playTimeByDay?: Record<string, number> };

interface Services {
  list: InstanceList;
  storage: InstanceStorage;
  playtime: PlaytimeSessionStore;
  versions: VersionCache;
  resolver: VersionResolver;
  now: () => Date;
}

/**
 * Brings stored records into their present form. Called when the list is loaded, and when another
 * computer or a restored backup has changed it. A failed step doesn't stop the next ones.
 */
export async function repairStoredRecords(services: Services): Promise<void> {
  const steps = [
    migrateLegacyPlaytimeBuckets,
    reconcileCustomGameTypes,
    findLoadersBelowOptifine,
    findGamesBelowLoaders,
    backfillLoaderVersions,
    reconcileCustomInstanceVersions,
    reconcileUnlinkedModpackInstances,
    findInstalledVersions,
    ensureDefaultInstances,
  ];
  for (const step of steps) {
    try {
      await step(services);
    } catch (error) {
      log.error(`${step.name} failed:`, error);
    }
  }
}

function migrateLegacyPlaytimeBuckets({ list, playtime }: Services): void {
  const records = list.records as readonly StoredRecord[];
  if (!records.some(({ playTimeByDay }) => playTimeByDay)) return;
  const seconds: Record<string, number> = {};
  for (const { playTimeByDay } of records) {
    for (const [day, played] of Object.entries(playTimeByDay ?? {})) {
      seconds[day] = (seconds[day] ?? 0) + Number(played);
    }
  }
  playtime.absorbLegacyDays(seconds);
  list.rewriteEach((record: StoredRecord) => {
    const { playTimeByDay, ...rest } = record;
    return playTimeByDay ? rest : record;
  });
  log.info('Migrated legacy playtime buckets into the session store');
}

/** Asks of each record what must be corrected in it, and then corrects all at once. */
async function correctEach(
  list: InstanceList,
  findCorrection: (record: InstanceRecord) => Promise<Partial<InstanceRecord> | undefined>,
): Promise<void> {
  const found = list.records.map(
    async (record) => [record.id, await findCorrection(record)] as const,
  );
  const corrections = new Map(await Promise.all(found));
  list.rewriteEach((record) => {
    const corrected = { ...record, ...corrections.get(record.id) };
    return isDeepStrictEqual(corrected, record) ? record : corrected;
  });
}

/** Sets the game type: "vanilla" for the game's versions, "custom" for the player's own clients. */
async function reconcileCustomGameTypes({ list, versions }: Services): Promise<void> {
  let gameVersions: Promise<ReadonlySet<string>> | undefined;
  await correctEach(list, async (record) => {
    const { id, type, gameType, versionId } = record;
    if (type === 'modpack' || (gameType !== 'vanilla' && gameType !== 'custom')) return undefined;
    const version = await versions.readStoredVersion(versionId);
    if (!version) return undefined;
    const known = await (gameVersions ??= storedGameVersions(versions));
    // A game version that the player has copied under another name counts as a custom client.
    const isPlain = version.id === versionId && isPlainVanilla(version, known);
    if (isPlain && !isVersionManaged(versionId)) {
      markVersionManaged(versionId);
      log.info(`Restored managed marker for version ${versionId}`);
    }
    if (isDefaultInstance(record)) return undefined;
    if (isPlain && gameType === 'custom') {
      log.info(`Restored instance ${id} to vanilla`);
      return { gameType: 'vanilla' };
    }
    if (gameType === 'vanilla' && (version.jarMods || !isVersionManaged(versionId))) {
      log.info(`Reclassified custom-client instance ${id} as custom`);
      return { gameType: 'custom' };
    }
    return undefined;
  });
}

/** Earlier launchers called a client with OptiFine "optifine" even if it runs on a mod loader. */
function findLoadersBelowOptifine({ list, versions }: Services): Promise<void> {
  return correctEach(list, async ({ gameType, versionId }) => {
    if (gameType !== 'optifine') return undefined;
    const libraries: string[] = [];
    const chain = followVersionChain(versionId, (version) => versions.readStoredVersion(version));
    for await (const { version } of chain) {
      libraries.push(...(version.libraries ?? []).map(({ name }) => name));
    }
    return { gameType: detectGameTypeFromLibraries(libraries) ?? gameType };
  });
}

/**
 * If the player had added a loader version himself, earlier launchers stored its name as the game
 * version. As no mod is made for a game version of that name, searches for mods found nothing.
 */
function findGamesBelowLoaders({ list, versions }: Services): Promise<void> {
  return correctEach(list, async ({ gameType, versionId, minecraftVersion }) => {
    if (gameType === 'vanilla' || minecraftVersion !== versionId) return undefined;
    return { minecraftVersion: await readGameVersion(versionId, gameType, versions) };
  });
}

function backfillLoaderVersions({ list, versions }: Services): Promise<void> {
  return correctEach(list, async (record) => {
    const { id, gameType, versionId, minecraftVersion } = record;
    const isLacking = !record.loaderVersion && isFabricMetaGameType(gameType);
    if (!isLacking || isDefaultInstance(record)) return undefined;
    const stored = await readLoaderVersion(versionId, versions);
    const loaderVersion = stored ?? (await newestLoader(id, gameType, minecraftVersion));
    if (!loaderVersion) return undefined;
    const source = stored ? 'version JSON' : 'latest meta';
    log.info(
      `Backfilled loaderVersion=${loaderVersion} (${source}) for ${gameType} instance ${id}`,
    );
    return { loaderVersion };
  });
}

async function newestLoader(
  id: string,
  gameType: GameType,
  gameVersion: string,
): Promise<string | undefined> {
  try {
    return await latestFabricMetaLoader(gameType, gameVersion);
  } catch (error) {
    log.warn(
      `Failed to resolve latest ${gameType} loader for instance ${id}:`,
      errorMessage(error),
    );
    return undefined;
  }
}

function isPlainVanilla(
  { id, broughtBy, jarMods, inheritsFrom }: VersionJson,
  gameVersions: ReadonlySet<string>,
): boolean {
  return !broughtBy && !jarMods && !inheritsFrom && gameVersions.has(id);
}

/** Returns the ids of the game's own versions: none if their list was never fetched. */
async function storedGameVersions(versions: VersionCache): Promise<ReadonlySet<string>> {
  const manifest = await versions.readStoredManifest();
  return new Set(manifest?.versions.map(({ id }) => id));
}

function reconcileCustomInstanceVersions({ list }: Services): Promise<void> {
  return correctEach(list, async ({ gameType, versionId }) => {
    if (gameType !== 'custom') return undefined;
    if (isVersionManaged(versionId)) unmarkVersionManaged(versionId);
    return { minecraftVersion: versionId };
  });
}

/** Removes `modpackInfo` if the pack came from a file: it can't be looked up on any platform. */
function reconcileUnlinkedModpackInstances({ list }: Services): void {
  list.rewriteEach((record) => {
    const { modpackInfo, ...rest } = record;
    return modpackInfo?.projectId.startsWith('local:') ? rest : record;
  });
}

/** Earlier launchers didn't note with which version a built-in instance was played. */
function findInstalledVersions(services: Services): Promise<void> {
  return correctEach(services.list, async (record) => {
    const { installedVersion, installComplete, sessionCount } = record;
    const wasPlayed = installComplete || sessionCount;
    if (!isDefaultInstance(record) || installedVersion || !wasPlayed) return undefined;
    const newest = await newestOnDisk(record, services);
    return newest ? { installedVersion: newest } : undefined;
  });
}

/** The newest installed version that the built-in instance may have played. */
async function newestOnDisk(
  { type }: InstanceRecord,
  { versions, resolver }: Services,
): Promise<string | undefined> {
  const newestFirst = (await versions.readStoredManifest())?.versions ?? [];
  for (const entry of newestFirst) {
    if (type === 'latest-release' && entry.type !== 'release') continue;
    const version = await versions.readStoredVersion(entry.id);
    // A version whose description makes no sense can't have been played.
    const resolved = version && (await resolver.resolve(version, versions).catch(() => undefined));
    if (!resolved) continue;
    await bringBackOwnFiles(resolved);
    if (await isVersionInstalled(resolved)) return entry.id;
  }
  return undefined;
}

function ensureDefaultInstances({ list, storage, now }: Services): void {
  // Both instances get the same time. Otherwise the navigation would show the later one first.
  const time = now();
  for (const { id, icon } of DEFAULT_INSTANCES) {
    const directory = storage.getInstanceDirectory(id);
    list.rewrite((records) => {
      const known = records.map((record) =>
        record.type === id && record.icon !== icon ? { ...record, icon } : record,
      );
      if (known.some((record) => record.type === id)) return known;
      const place = known.findLastIndex(isDefaultInstance) + 1;
      return known.toSpliced(place, 0, createDefaultInstance(id, { directory, now: time }));
    });
    storage.ensureInstanceDirectory(id);
  }
}
