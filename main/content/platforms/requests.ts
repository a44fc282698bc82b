/*
 * Connects the pages' requests for Modrinth and CurseForge to the two platform clients. Most
 * handlers pass their arguments straight on. Searches and lists of versions first go through
 * `withRealVersions`, which puts real game versions in place of the launcher's two aliases, and
 * results that are maps are turned into plain objects.
 */
import { API } from '../../../bridge/api.ts';
import type { SearchQuery, VersionQuery } from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { serve } from '../../core/bridge.ts';
import { setCurseforgeApiKey } from '../../core/curseforge-key.ts';
import { appSettings } from '../../core/settings.ts';
import { getVersionCache, type VersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getCurseforgeClient } from './curseforge-client.ts';
import { getModrinthClient } from './modrinth-client.ts';

const log = createLogger('Content');

export function registerPlatformRequests(): void {
  const modrinth = getModrinthClient();
  const curseforge = getCurseforgeClient();
  const versions = getVersionCache();

  serve(API.content.modrinth, {
    search: async (query) => modrinth.search(await withRealVersions(query, versions)),
    // `findProject` rather than the client's `getProject`, which answers null for a failed request
    // too: this way the page can tell a missing project from an error.
    getProject: (id) => modrinth.findProject(id),
    // The query is optional here, unlike in a search, so a missing one is passed on as it is.
    getVersions: async (id, query) =>
      modrinth.getVersions(id, query && (await withRealVersions(query, versions))),
    getVersion: (id) => modrinth.getVersion(id),
    getChangelog: (id) => modrinth.getChangelog(id),
    getVersionFromHash: (hash, algorithm) => modrinth.getVersionFromHash(hash, algorithm),
    batchCheckUpdates: async (hashes, wanted, algorithm) =>
      Object.fromEntries(await modrinth.batchCheckUpdates(hashes, wanted, algorithm)),
    getCategories: (type) => modrinth.getCategories(type),
  });

  serve(API.content.curseforge, {
    search: async (query) => curseforge.search(await withRealVersions(query, versions)),
    getProject: (id) => curseforge.findProject(id),
    getVersions: async (id, query) =>
      curseforge.getVersions(id, query && (await withRealVersions(query, versions))),
    getDownloadUrl: (projectId, fileId) => curseforge.getDownloadUrl(projectId, fileId),
    getChangelog: (projectId, fileId) => curseforge.getChangelog(projectId, fileId),
    // Keys of an object are strings, so the page finds fingerprint 123 under "123".
    matchFingerprints: async (fingerprints) =>
      Object.fromEntries(await curseforge.matchFingerprints(fingerprints)),
    setApiKey: setCurseforgeApiKey,
    getApiKey: () => appSettings.curseforgeApiKey,
    getCategories: (type) => curseforge.getCategories(type),
  });
}

/** Replaces "latest-release" and "latest-snapshot", which the platforms don't know. */
async function withRealVersions<Q extends SearchQuery | VersionQuery>(
  query: Q,
  versions: VersionCache,
): Promise<Q> {
  const { gameVersions } = query;
  // Without an alias the query goes on unchanged, and the manifest isn't needed.
  if (!gameVersions?.some((version) => ALIASES.has(version))) return query;
  try {
    const { latest } = await versions.getVanillaManifest();
    // If the newest release is 1.21, ['latest-release', '1.20.1'] becomes ['1.21', '1.20.1']. A
    // new object is returned, and the caller's query stays as it was.
    const real = gameVersions.map((version) => {
      const kind = ALIASES.get(version);
      return kind ? latest[kind] : version;
    });
    return { ...query, gameVersions: real };
  } catch (error) {
    log.warn('The newest game version is unknown:', errorMessage(error));
    // The request still goes out, with the aliases left in it, rather than failing for want of the
    // manifest.
    return query;
  }
}

const ALIASES: ReadonlyMap<string, 'release' | 'snapshot'> = new Map([
  ['latest-release', 'release'],
  ['latest-snapshot', 'snapshot'],
]);
