import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion, VersionJson } from '../../../bridge/records/version-json.ts';
import type { VersionEntry, VersionManifest } from '../../../bridge/records/versions.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { getGames } from '../../core/registry.ts';
import { readVersionJson } from '../../gamefiles/versions/version-folders.ts';
import { customJavaFor } from './custom-java.ts';
import { isInstallComplete } from './install-complete.ts';
import type { InstanceTools } from './instance-tools.ts';
import { javaArchitecture } from './java-architecture.ts';

const log = createLogger('Instances/Version');

/** How long to wait for the list of game versions. After that, the stored list is used. */
const PATIENCE_MS = 3000;

/** The stored description of an instance's version; a built-in instance has none of its own. */
export async function getInstanceVersion(
  id: string,
  { list }: InstanceTools,
): Promise<VersionJson | null> {
  const record = list.get(id);
  if (!record || isDefaultInstance(record)) return null;
  return (await readVersionJson(record.versionId)) ?? null;
}

/** What a launch needs to know of the version. Fails when a stored description makes no sense. */
export async function resolveInstanceVersion(
  id: string,
  tools: InstanceTools,
): Promise<ResolvedVersion | null> {
  const record = tools.list.get(id);
  if (!record) return null;
  if (isDefaultInstance(record)) {
    try {
      return await resolveBuiltIn(record, tools);
    } catch (error) {
      log.warn(`Failed to resolve the version of ${id}:`, errorMessage(error));
      return null;
    }
  }
  const version = await getInstanceVersion(id, tools);
  return version && resolveFor(record, version, tools);
}

/**
 * Merges a version for an instance that installs or plays it. On a Mac, the player's own Java, if he
 * has chosen one, decides which libraries the game needs: those for Apple's processor or for Intel's.
 */
export async function resolveFor(
  instance: Pick<InstanceRecord, 'javaPath'>,
  version: VersionJson,
  { versions, resolver }: Pick<InstanceTools, 'versions' | 'resolver'>,
): Promise<ResolvedVersion> {
  const resolved = await resolver.resolve(version, versions);
  // Only Macs need this. Looking for a Java on a missing drive can block the whole launcher.
  const executable = platformInfo.isMacOS && customJavaFor(instance, resolved);
  const gameArch = executable ? await javaArchitecture(executable) : undefined;
  return gameArch ? resolver.resolve(version, versions, { gameArch }) : resolved;
}

/** Returns the version to launch. A built-in instance that has none installed plays the newest. */
export async function resolvePlayedVersion(
  id: string,
  tools: InstanceTools,
): Promise<ResolvedVersion | null> {
  const record = tools.list.get(id);
  return record && isDefaultInstance(record) && isInstallComplete(record)
    ? resolveBuiltIn(record, tools, record.installedVersion)
    : resolveInstanceVersion(id, tools);
}

/** Without `versionId`, returns the newest version. Null if the list of versions lacks it. */
export async function resolveBuiltIn(
  record: InstanceRecord,
  tools: InstanceTools,
  versionId?: string,
): Promise<ResolvedVersion | null> {
  const { versions } = tools;
  const manifest = await versions.getVanillaManifestWithin(PATIENCE_MS);
  const wanted = versionId ?? newestVersion(record, manifest).versionId;
  const entry = manifest.versions.find(({ id }) => id === wanted);
  return entry ? resolveFor(record, await versions.getVersionJson(entry), tools) : null;
}

/**
 * Returns the version that a built-in instance plays now: the newest, or the installed one while
 * the newest can't be installed. Null for other instances, and when the newest version is unknown.
 */
export async function getDefaultInstanceVersionId(
  id: string,
  tools: InstanceTools,
): Promise<string | null> {
  const newest = await getNewestVersionId(id, tools);
  const record = tools.list.get(id);
  if (!newest || !record?.installedVersion || isInstallComplete(record, newest)) return newest;
  const isNewestNext =
    !getGames().isLaunchingOrRunning(id) && (await getGames().isNewVersionDue(record));
  return isNewestNext ? newest : record.installedVersion;
}

export async function getNewestVersionId(
  id: string,
  { list, versions }: InstanceTools,
): Promise<string | null> {
  const record = list.get(id);
  if (!record || !isDefaultInstance(record)) return null;
  try {
    return newestVersion(record, await versions.getVanillaManifestWithin(PATIENCE_MS)).versionId;
  } catch (error) {
    log.debug(`The newest version for ${id} is unknown:`, errorMessage(error));
    return null;
  }
}

/** Returns the game version that mods and other content must fit. Null if it is unknown. */
export async function getGameVersion(id: string, tools: InstanceTools): Promise<string | null> {
  const record = tools.list.get(id);
  if (!record) return null;
  return isDefaultInstance(record)
    ? getDefaultInstanceVersionId(id, tools)
    : record.minecraftVersion;
}

/** Returns the newest version for a built-in instance. `entry` is undefined if it isn't listed. */
export function newestVersion(
  { type }: InstanceRecord,
  manifest: VersionManifest,
): { versionId: string; entry: VersionEntry | undefined } {
  const versionId = manifest.latest[type === 'latest-release' ? 'release' : 'snapshot'];
  return { versionId, entry: manifest.versions.find((entry) => entry.id === versionId) };
}
