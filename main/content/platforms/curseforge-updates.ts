import { modFileLoaders } from '../../../bridge/game-types.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import type { ProjectVersion } from '../../../bridge/records/content.ts';
import { curseforgeLoaderNames, type CurseforgeMod } from './curseforge-records.ts';
import type { UpdateCandidate, UpdateCheckOptions } from './platform-client.ts';
import {
  filterVersionsByLoaders,
  isNewer,
  isReleaseAllowed,
  sortNewestFirst,
} from './version-choice.ts';

/** What an update check asks of the platform. */
export interface CurseforgeVersions {
  matchFingerprints(fingerprints: readonly number[]): Promise<Map<number, ProjectVersion>>;
  getMods(ids: readonly string[]): Promise<CurseforgeMod[]>;
  getOfferedVersions(fileIds: readonly string[]): Promise<ProjectVersion[]>;
}

/**
 * Finds updates without a request for each file: asks which files the platform knows, then which
 * newest files their projects have for the game version, and then for the details of those.
 */
export async function checkCurseforgeUpdates(
  platform: CurseforgeVersions,
  candidates: readonly UpdateCandidate[],
  gameVersion: string,
  { includePrereleases: allowPrereleases = false }: UpdateCheckOptions = {},
): Promise<Map<string, ProjectVersion>> {
  const byFingerprint = new Map(
    candidates.flatMap((candidate) =>
      candidate.fingerprint === undefined ? [] : [[candidate.fingerprint, candidate] as const],
    ),
  );
  const known = await platform.matchFingerprints([...byFingerprint.keys()]);
  const installed = [...known].flatMap(([fingerprint, version]) => {
    const candidate = byFingerprint.get(fingerprint);
    return candidate ? [{ candidate, version }] : [];
  });

  const mods = await platform.getMods(installed.map(({ candidate }) => candidate.projectId));
  const byId = new Map(mods.map((mod) => [String(mod.id), mod]));
  const offers = installed.map(({ candidate, version }) => ({
    candidate,
    version,
    fileIds: newestFileIds(byId.get(candidate.projectId), candidate, gameVersion),
  }));
  const files = await platform.getOfferedVersions(offers.flatMap(({ fileIds }) => fileIds));
  const fileById = new Map(files.map((file) => [file.id, file]));
  return new Map(
    offers.flatMap(({ candidate, version, fileIds }) => {
      const known = fileIds.flatMap((id) => fileById.get(id) ?? []);
      const offered = sortNewestFirst(filterVersionsByLoaders(known, candidate.loaders));
      const newest = offered.find((offer) => isReleaseAllowed(offer, { allowPrereleases }));
      // Authors may upload the same file several times, for different game versions or loaders.
      const sha1 = mainFileOf(version)?.hashes.sha1;
      const isInstalled = (offer: ProjectVersion): boolean =>
        offer.id === candidate.currentVersionId ||
        (sha1 !== undefined && mainFileOf(offer)?.hashes.sha1 === sha1);
      const current = offered.find(isInstalled) ?? version;
      const fits =
        current.gameVersions.includes(gameVersion) &&
        filterVersionsByLoaders([current], candidate.loaders).length > 0;
      // If the installed file is for another game version or loader, an older file may replace it.
      return newest && (!fits || isNewer(newest, current)) ? [[candidate.key, newest]] : [];
    }),
  );
}

/** Ids of the newest files that fit, one for each kind of release. */
function newestFileIds(
  mod: CurseforgeMod | undefined,
  { loaders }: UpdateCandidate,
  gameVersion: string,
): string[] {
  const entries = (mod?.latestFilesIndexes ?? [])
    .filter((entry) => entry.gameVersion === gameVersion)
    .map(({ fileId, modLoader }) => ({
      id: String(fileId),
      loaders: modFileLoaders(curseforgeLoaderNames(modLoader)),
    }));
  return filterVersionsByLoaders(entries, loaders).map(({ id }) => id);
}
