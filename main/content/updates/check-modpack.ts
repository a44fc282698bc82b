import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import type {
  ModpackLink,
  ModpackUpdate,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { getInstances } from '../../core/registry.ts';
import { instancePackLoaders } from '../platforms/instance-loaders.ts';
import type { ReadOptions } from '../platforms/platform-client.ts';
import { filterVersionsByLoaders, isNewer, sortNewestFirst } from '../platforms/version-choice.ts';
import { loadUpdateCheckCache, saveUpdateCheckCache } from './update-cache.ts';
import { gameVersionOf, log, type CheckOptions, type UpdateTools } from './update-tools.ts';

/** Looks for a newer version of the modpack and saves the result. A failed request throws. */
export async function findModpackUpdate(
  instanceId: string,
  { forceRefresh: bypassCache = false }: CheckOptions,
  tools: UpdateTools,
): Promise<ModpackUpdate | null> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return null;
  const { modpackLink: link } = tools.content.getManifest(instanceId);
  const isLinked = link?.status === 'linked';
  const update = isLinked ? await findNewerVersion(instance, link, { bypassCache }, tools) : null;
  if (isLinked && link.locked && update && isNews(instanceId, update)) {
    await attempt('Failed to remind of the modpack again:', () =>
      tools.content.setModpackLocked(instanceId, { locked: false }),
    );
  }
  saveUpdateCheckCache(instanceId, { modpack: { checkedAt: tools.clock.now(), update } });
  return update;
}

/** The newer version must be for the same game version and loader. It may be a beta. */
async function findNewerVersion(
  instance: InstanceRecord,
  link: ModpackLink,
  options: ReadOptions,
  { platforms, content }: UpdateTools,
): Promise<ModpackUpdate | null> {
  const { source } = link;
  // A pack from a file has no newer versions.
  if (!isContentPlatform(source)) return null;
  const client = platforms[source];
  const gameVersion = await gameVersionOf(instance);
  const installed = await client.findVersion(link.versionId, options);
  const projectId = installed?.projectId ?? link.projectId;
  const versions = await client.getVersions(projectId, { gameVersions: [gameVersion] }, options);
  const loaders = instancePackLoaders(instance);
  const [newest] = sortNewestFirst(
    versions.filter(
      (version) =>
        // Modrinth may return versions of a project whose slug equals the id of a deleted one.
        version.projectId === projectId &&
        version.gameVersions.includes(gameVersion) &&
        runsWith(version, loaders),
    ),
  );
  if (!newest || newest.id === link.versionId) return null;

  const { versionDatePublished: stored, name: modpackName } = link;
  const live = versions.find(({ id }) => id === link.versionId) ?? installed;
  const datePublished = stored ?? live?.datePublished;
  if (!datePublished) {
    log.info(`checkModpackUpdate(${instance.id}): no baseline date available, skipping`);
    return null;
  }
  if (!stored) {
    await attempt(`Failed to backfill versionDatePublished for ${instance.id}:`, () =>
      content.setModpackVersionDatePublished(instance.id, datePublished),
    );
  }
  if (!isNewer(newest, { datePublished })) return null;
  return {
    currentVersionId: link.versionId,
    latestVersion: newest,
    source,
    projectId,
    modpackName,
  };
}

/** Ignores "mrpack": Modrinth lists this file format among a pack's loaders. */
function runsWith(version: ProjectVersion, instanceLoaders: readonly string[]): boolean {
  const loaders = version.loaders.filter((loader) => loader.toLowerCase() !== 'mrpack');
  return filterVersionsByLoaders([{ loaders }], instanceLoaders).length > 0;
}

/** Whether this version is new since the last check. False if there was no earlier check. */
function isNews(instanceId: string, { latestVersion }: ModpackUpdate): boolean {
  const known = loadUpdateCheckCache(instanceId).modpack;
  return known !== null && known.update?.latestVersion.id !== latestVersion.id;
}

/** If the manifest can't be written, that is only logged: the check still returns what it found. */
async function attempt(failure: string, change: () => Promise<unknown>): Promise<void> {
  try {
    await change();
  } catch (error) {
    log.warn(failure, errorMessage(error));
  }
}
