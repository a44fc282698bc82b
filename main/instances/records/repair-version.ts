import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { isFabricMetaGameType } from '../../../bridge/game-types.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion, VersionJson } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import {
  fabricMetaProfileUrl,
  latestFabricMetaLoader,
} from '../../gamefiles/versions/fabric-meta.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import type { VersionCache } from '../../gamefiles/versions/version-cache.ts';
import { isVersionManaged, rootOfVersionChain } from '../../gamefiles/versions/version-folders.ts';
import { instanceNotFound, type InstanceTools } from './instance-tools.ts';
import { newestVersion, resolveBuiltIn, resolveInstanceVersion } from './instance-version.ts';
import { reinstallByKind } from './reinstall.ts';
import { renewGameVersion } from './renew-version.ts';

const log = createLogger('Instances/Version');

export type VersionRepair = { repaired: true } | { repaired: false; reason: string };

/**
 * Rebuilds the version data of an instance in the way that fits its kind. The stored data stays
 * until the new data is ready. Never throws: the result says why a repair failed.
 */
export async function repairVersionManifest(
  id: string,
  tools: InstanceTools,
): Promise<VersionRepair> {
  const record = tools.list.get(id);
  if (!record) return { repaired: false, reason: 'instance not found' };
  tools.versions.clearCache();
  try {
    await repair(record, tools);
    log.info(`Repaired the version data of ${id}`);
    return { repaired: true };
  } catch (error) {
    const reason = errorMessage(error) || 'version fetch failed';
    log.warn(`Failed to repair the version data of ${id}: ${reason}`);
    return { repaired: false, reason };
  }
}

/**
 * Returns the version to install for an instance. Fetches its description if the stored one is
 * missing or broken. Fails if only a loader's installer can make the description.
 */
export async function findVersionToInstall(
  id: string,
  tools: InstanceTools,
): Promise<ResolvedVersion> {
  const record = tools.list.get(id);
  if (!record) throw instanceNotFound(id);
  const resolve = () =>
    isDefaultInstance(record) ? resolveBuiltIn(record, tools) : resolveInstanceVersion(id, tools);
  try {
    const version = await resolve();
    const isRenewed = version && (await renewGameVersion(version.id, tools));
    const current = isRenewed ? await resolve() : version;
    if (current) return current;
  } catch (error) {
    // Trying again would fail too: the service can't be reached.
    if (isFetchFailure(error)) throw error;
    log.warn(`The version of ${id} could not be resolved:`, errorMessage(error));
  }
  tools.versions.clearCache();
  await fetchDescription(record, tools);
  const version = await resolve();
  if (!version) throw new Error('Failed to resolve version');
  return version;
}

function isFetchFailure(error: unknown): boolean {
  const code = error instanceof VersionManagerError && error.code;
  return code === 'MANIFEST_FETCH_FAILED' || code === 'VERSION_JSON_FETCH_FAILED';
}

async function repair(record: InstanceRecord, tools: InstanceTools): Promise<void> {
  const reinstalled = await reinstallByKind(record, { force: true }, tools.versions);
  if (reinstalled?.success === false) throw new Error(reinstalled.error);
  if (!reinstalled) await fetchDescription(record, tools);
}

async function fetchDescription(record: InstanceRecord, tools: InstanceTools): Promise<void> {
  const { gameType } = record;
  if (isDefaultInstance(record)) return fetchNewest(record, tools);
  if (gameType === 'vanilla') return fetchAgain(record, tools);
  if (isFabricMetaGameType(gameType)) {
    const isSound = await isOwnVersionSound(record, tools);
    return isSound ? undefined : fetchLoaderProfile(record, tools);
  }
  throw new Error(`unsupported game type: ${gameType}`);
}

/** Fetches the description of the newest version, unless a stored one can be used. */
async function fetchNewest(record: InstanceRecord, tools: InstanceTools): Promise<void> {
  const { versions } = tools;
  const manifest = await versions.getVanillaManifest({ refresh: true });
  const { versionId, entry } = newestVersion(record, manifest);
  if (!entry) throw notListed(versionId);
  const isSound = await canBeUsed(await versions.getVersionJson(entry), tools);
  if (!isSound) await versions.getVersionJson(entry, { refresh: true });
}

async function fetchAgain({ versionId }: InstanceRecord, { versions }: InstanceTools) {
  const manifest = await versions.getVanillaManifest({ refresh: true });
  const entry = manifest.versions.find((version) => version.id === versionId);
  if (!entry) throw notListed(versionId);
  await versions.getVersionJson(entry, { refresh: true });
}

/**
 * Whether a loader version that the player added himself can be used, perhaps after fetching its
 * game version again. If so, it isn't replaced by the loader's official version.
 */
async function isOwnVersionSound(
  { versionId, gameType }: InstanceRecord,
  { resolver, versions }: InstanceTools,
): Promise<boolean> {
  const read = (id: string) => versions.readStoredVersion(id);
  const stored = await read(versionId);
  if (!stored || isVersionManaged(versionId)) return false;
  const isSound = (): Promise<boolean> =>
    resolver.resolve(stored, versions).then(
      (version) => version.gameType === gameType,
      () => false,
    );
  if (await isSound()) return true;
  const game = await versions.findGameVersion(await rootOfVersionChain(versionId, read));
  if (game) await versions.getVersionJson(game, { refresh: true });
  return isSound();
}

/** The loader version may be gone from its service; then the newest one takes its place. */
async function fetchLoaderProfile(record: InstanceRecord, tools: InstanceTools) {
  const { list, versions } = tools;
  const { id, gameType, versionId, minecraftVersion } = record;
  const fetchProfile = (loader: string) =>
    versions.getVersionJson(
      { url: fabricMetaProfileUrl(gameType, minecraftVersion, loader), id: versionId },
      { refresh: true },
    );
  const newestLoader = () =>
    latestFabricMetaLoader(gameType, minecraftVersion).catch((error: unknown) => {
      log.debug(`No loader list for ${id}:`, errorMessage(error));
      return undefined;
    });

  let loaderVersion = record.loaderVersion ?? (await newestLoader());
  if (!loaderVersion) throw new Error('could not resolve a loader version');
  let profile: VersionJson;
  try {
    profile = await fetchProfile(loaderVersion);
  } catch (error) {
    const newest = await newestLoader();
    if (!newest || newest === loaderVersion) throw error;
    profile = await fetchProfile(newest);
    loaderVersion = newest;
  }
  if (!(await canBeUsed(profile, tools))) await fetchParentAgain(profile, versions);
  list.rewriteEach((each) =>
    each.id === id && each.loaderVersion !== loaderVersion ? { ...each, loaderVersion } : each,
  );
}

/** Fetches the game version on which a loader builds: its stored description may be damaged. */
async function fetchParentAgain({ inheritsFrom = '' }: VersionJson, versions: VersionCache) {
  const source = await versions.findGameVersion(inheritsFrom);
  if (!source) throw notListed(inheritsFrom);
  await versions.getVersionJson(source, { refresh: true });
}

function canBeUsed(
  version: VersionJson,
  { resolver, versions }: Pick<InstanceTools, 'resolver' | 'versions'>,
): Promise<boolean> {
  return resolver.resolve(version, versions).then(
    () => true,
    () => false,
  );
}

function notListed(versionId: string): Error {
  return new Error(`version ${versionId} not in vanilla manifest`);
}
