import type {
  ContentItem,
  ContentPlatform,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ContentPlatforms } from '../platforms/platform-client.ts';
import type { ProjectRef } from '../platforms/project-lookup.ts';
import { log } from './content-tools.ts';
import { hashFiles, sha1OfItems } from './identify-files.ts';

/**
 * Finds the projects on `platform` that have the same files as items from other sources. The keys
 * are the items' paths. Callers use this to avoid a second copy of a mod, which the game refuses.
 */
export async function findProjectsOn(
  platform: ContentPlatform,
  instance: InstanceRecord,
  items: readonly ContentItem[],
  platforms: ContentPlatforms,
): Promise<Map<string, ProjectRef>> {
  const foreign = items.filter(
    ({ source, contentType }) => source !== platform && contentType !== 'world',
  );
  if (foreign.length === 0) return new Map();
  try {
    const versions =
      platform === 'modrinth'
        ? await askModrinth(instance, foreign, platforms)
        : await askCurseforge(instance, foreign, platforms);
    return new Map(
      versions.flatMap(([filePath, version]) =>
        version ? [[filePath, { source: platform, projectId: version.projectId }]] : [],
      ),
    );
  } catch (error) {
    log.warn(`Can't tell what of ${instance.id} is on ${platform} too:`, error);
    return new Map();
  }
}

/** The version is undefined if the platform doesn't have the file. */
type FoundVersions = [filePath: string, version: ProjectVersion | undefined][];

async function askModrinth(
  instance: InstanceRecord,
  items: readonly ContentItem[],
  { modrinth }: ContentPlatforms,
): Promise<FoundVersions> {
  const hashes = await sha1OfItems(instance, items);
  if (hashes.size === 0) return [];
  const versions = await modrinth.batchGetVersionsFromHashes([...hashes.values()], 'sha1');
  return Array.from(hashes, ([filePath, sha1]) => [filePath, versions.get(sha1)]);
}

async function askCurseforge(
  instance: InstanceRecord,
  items: readonly ContentItem[],
  { curseforge }: ContentPlatforms,
): Promise<FoundVersions> {
  const paths = items.map(({ filePath }) => filePath);
  const files = await hashFiles(instance, paths);
  const versions = await curseforge.matchFingerprints(files.map(({ fingerprint }) => fingerprint));
  return files.map(({ filePath, fingerprint }) => [filePath, versions.get(fingerprint)]);
}
