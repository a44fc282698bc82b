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
 * Brings the records of the file into their present form, at the start and when others have written
 * there. Each step stands for itself.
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

/** Tells the game's own versions from clients that the player put there. */
async function reconcileCustomGameTypes({ list, versions }: Services): Promise<void> {
  const candidates = list.records.filter(
    (record) =>
      record.type !== 'modpack' && (record.gameType === 'vanilla' || record.gameType === 'custom'),
  );
  const gameTypes = new Map<string, GameType>();
  let gameVersions: ReadonlySet<string> | undefined;
  for (const record of candidates) {
    const { versionId } = record;
    const version = await versions.readStoredVersion(versionId);
    if (!version) continue;
    gameVersions ??= await storedGameVersions(versions);
    // A player's copy under another name is his own client, whatever its description says.
    const isPlain = version.id === versionId && isPlainVanilla(version, gameVersions);
    if (isPlain && !isVersionManaged(versionId)) {
      markVersionManaged(versionId);
      log.info(`Restored managed marker for version ${versionId}`);
    }
    if (isDefaultInstance(record)) continue;
    const isOurs = isVersionManaged(versionId);
    if (isPlain && record.gameType === 'custom') {
      gameTypes.set(record.id, 'vanilla');
      log.info(`Restored instance ${record.id} to vanilla`);
    } else if (record.gameType === 'vanilla' && (version.jarMods || !isOurs)) {
      gameTypes.set(record.id, 'custom');
      log.info(`Reclassified custom-client instance ${record.id} as custom`);
    }
  }
  list.rewriteEach((record) => {
    const gameType = gameTypes.get(record.id);
    return gameType ? { ...record, gameType } : record;
  });
}

/** Earlier launchers took a client for OptiFine's also where that runs on a loader, with its mods. */
async function findLoadersBelowOptifine({ list, versions }: Services): Promise<void> {
  const gameTypes = new Map<string, GameType>();
  for (const { id, gameType, versionId } of list.records) {
    if (gameType !== 'optifine') continue;
    const libraries: string[] = [];
    const chain = followVersionChain(versionId, (version) => versions.readStoredVersion(version));
    for await (const { version } of chain) {
      libraries.push(...(version.libraries ?? []).map(({ name }) => name));
    }
    gameTypes.set(id, detectGameTypeFromLibraries(libraries) ?? gameType);
  }
  list.rewriteEach((record) => {
    const gameType = gameTypes.get(record.id) ?? record.gameType;
    return gameType === record.gameType ? record : { ...record, gameType };
  });
}

/**
 * Earlier launchers took the name of a loader's version that the player has put there himself for that
 * of the game, for which no mod is made.
 */
async function findGamesBelowLoaders({ list, versions }: Services): Promise<void> {
  const gameVersions = new Map<string, string>();
  for (const { id, gameType, versionId, minecraftVersion } of list.records) {
    if (gameType === 'vanilla' || minecraftVersion !== versionId) continue;
    gameVersions.set(id, await readGameVersion(versionId, gameType, versions));
  }
  list.rewriteEach((record) => {
    const minecraftVersion = gameVersions.get(record.id) ?? record.minecraftVersion;
    return minecraftVersion === record.minecraftVersion ? record : { ...record, minecraftVersion };
  });
}

async function backfillLoaderVersions({ list, versions }: Services): Promise<void> {
  const lacking = list.records.filter(
    (record) =>
      !record.loaderVersion && !isDefaultInstance(record) && isFabricMetaGameType(record.gameType),
  );
  const found = new Map<string, string>();
  await Promise.all(
    lacking.map(async ({ id, gameType, versionId, minecraftVersion }) => {
      const stored = await readLoaderVersion(versionId, versions);
      const loaderVersion = stored ?? (await newestLoader(id, gameType, minecraftVersion));
      if (!loaderVersion) return;
      found.set(id, loaderVersion);
      const source = stored ? 'version JSON' : 'latest meta';
      log.info(
        `Backfilled loaderVersion=${loaderVersion} (${source}) for ${gameType} instance ${id}`,
      );
    }),
  );
  list.rewriteEach((record) => {
    const loaderVersion = found.get(record.id);
    return loaderVersion ? { ...record, loaderVersion } : record;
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

/** Without a list that was once fetched, no version counts as the game's own. */
async function storedGameVersions(versions: VersionCache): Promise<ReadonlySet<string>> {
  const manifest = await versions.readStoredManifest();
  return new Set(manifest?.versions.map(({ id }) => id));
}

function reconcileCustomInstanceVersions({ list }: Services): void {
  list.rewriteEach((record) => {
    const { gameType, versionId, minecraftVersion } = record;
    if (gameType !== 'custom') return record;
    if (isVersionManaged(versionId)) unmarkVersionManaged(versionId);
    return minecraftVersion === versionId ? record : { ...record, minecraftVersion: versionId };
  });
}

/** A pack from a file can't be looked up anywhere. */
function reconcileUnlinkedModpackInstances({ list }: Services): void {
  list.rewriteEach((record) => {
    const { modpackInfo, ...rest } = record;
    return modpackInfo?.projectId.startsWith('local:') ? rest : record;
  });
}

/** Earlier launchers didn't note with which version a built-in instance was played. */
async function findInstalledVersions(services: Services): Promise<void> {
  const { list } = services;
  const found = new Map<string, string>();
  for (const record of list.records.filter(isDefaultInstance)) {
    const { id, installedVersion, installComplete, sessionCount } = record;
    if (installedVersion || !(installComplete || sessionCount)) continue;
    const version = await newestOnDisk(record, services);
    if (version) found.set(id, version);
  }
  list.rewriteEach((record) => {
    const installedVersion = found.get(record.id);
    return installedVersion ? { ...record, installedVersion } : record;
  });
}

/** Of those that a built-in instance plays. */
async function newestOnDisk(
  { type }: InstanceRecord,
  { versions, resolver }: Services,
): Promise<string | undefined> {
  const newestFirst = (await versions.readStoredManifest())?.versions ?? [];
  for (const entry of newestFirst) {
    if (type === 'latest-release' && entry.type !== 'release') continue;
    const version = await versions.readStoredVersion(entry.id);
    // A description that makes no sense was never played.
    const resolved = version && (await resolver.resolve(version, versions).catch(() => undefined));
    if (resolved && (await isVersionInstalled(resolved))) return entry.id;
  }
  return undefined;
}

function ensureDefaultInstances({ list, storage, now }: Services): void {
  for (const { id, icon } of DEFAULT_INSTANCES) {
    const directory = storage.getInstanceDirectory(id);
    list.rewrite((records) => {
      const known = records.map((record) =>
        record.type === id && record.icon !== icon ? { ...record, icon } : record,
      );
      if (known.some((record) => record.type === id)) return known;
      const place = known.findLastIndex(isDefaultInstance) + 1;
      return known.toSpliced(place, 0, createDefaultInstance(id, { directory, now: now() }));
    });
    storage.ensureInstanceDirectory(id);
  }
}
