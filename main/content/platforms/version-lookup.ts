/*
 * Sorts version references by platform, asks both platforms at once and returns a function that
 * finds a version in the answers without a further request. Each platform keeps its own map, so
 * equal ids can't be mixed up.
 */
import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import type {
  ContentPlatform,
  ContentSource,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type { ContentPlatforms, OnFailure } from './platform-client.ts';

export interface VersionRef {
  source: ContentSource;
  versionId: string;
}

/** Fetches the versions together, not one by one. Those that can't be fetched are left out. */
export async function lookUpVersions(
  wanted: readonly VersionRef[],
  platforms: ContentPlatforms,
  onFailure?: OnFailure,
): Promise<(ref: VersionRef) => ProjectVersion | undefined> {
  const lookUp = async (platform: ContentPlatform): Promise<Map<string, ProjectVersion>> => {
    const ofPlatform = wanted.filter(({ source }) => source === platform);
    const ids = [...new Set(ofPlatform.map(({ versionId }) => versionId))];
    // Failures are reported by `getVersionsByIds` itself through `onFailure`. There is no `catch`
    // here, so if it rejects, the whole look-up does.
    return ids.length > 0 ? platforms[platform].getVersionsByIds(ids, onFailure) : new Map();
  };
  const [modrinth, curseforge] = await Promise.all([lookUp('modrinth'), lookUp('curseforge')]);
  const found = { modrinth, curseforge };
  // A source that isn't one of the platforms has no map and gives undefined.
  return ({ source, versionId }) =>
    isContentPlatform(source) ? found[source].get(versionId) : undefined;
}
