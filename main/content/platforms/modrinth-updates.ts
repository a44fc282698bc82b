import type { ProjectVersion } from '../../../bridge/records/content.ts';
import type { UpdateCandidate, UpdateCheckOptions } from './platform-client.ts';
import { chunksOf } from './platform-request.ts';
import {
  filterVersionsByLoaders,
  isReleaseAllowed,
  pickNewerEligibleVersion,
} from './version-choice.ts';

const HASHES_PER_REQUEST = 800;

/** What an update check asks of the platform. */
export interface ModrinthVersions {
  batchCheckUpdates(
    hashes: readonly string[],
    wanted: { loaders: readonly string[]; gameVersions: readonly string[] },
  ): Promise<Map<string, ProjectVersion>>;
  getVersionIds(projectIds: readonly string[]): Promise<Map<string, string[]>>;
  getVersionsByIds(ids: readonly string[]): Promise<Map<string, ProjectVersion>>;
}

interface Suggestion {
  candidate: UpdateCandidate;
  version: ProjectVersion;
}

/** Checks many files with each request. Fails only if every request fails. */
export async function checkModrinthUpdates(
  platform: ModrinthVersions,
  candidates: readonly UpdateCandidate[],
  gameVersion: string,
  { includePrereleases = false }: UpdateCheckOptions = {},
): Promise<Map<string, ProjectVersion>> {
  const groups = Map.groupBy(
    candidates.filter(({ sha512 }) => sha512),
    ({ loaders }) => loaders.toSorted().join('+'),
  );
  const lookups = [...groups.values()].flatMap((group) => chunksOf(group, HASHES_PER_REQUEST));
  const answers = await Promise.allSettled(
    lookups.map((group) => suggestVersions(platform, group, gameVersion)),
  );
  const [failed] = answers.filter((answer) => answer.status === 'rejected');
  const worked = answers.filter((answer) => answer.status === 'fulfilled');
  if (failed && worked.length === 0) throw failed.reason;

  const suggestions = worked.flatMap(({ value }) => value);
  const isAllowed = ({ version }: Suggestion): boolean =>
    isReleaseAllowed(version, { allowPrereleases: includePrereleases });
  const unstable = suggestions.filter((suggestion) => !isAllowed(suggestion));
  return new Map(
    [
      ...suggestions.filter(isAllowed),
      ...(await findReleases(platform, unstable, gameVersion)),
    ].map(({ candidate, version }) => [candidate.key, version]),
  );
}

/** The newest version of each file's own project, unless it is the installed one. */
async function suggestVersions(
  platform: ModrinthVersions,
  group: readonly UpdateCandidate[],
  gameVersion: string,
): Promise<Suggestion[]> {
  const byHash = new Map(group.map((candidate) => [candidate.sha512!, candidate]));
  const { loaders } = group[0]!;
  const wanted = { loaders, gameVersions: [gameVersion] };
  const newest = await platform.batchCheckUpdates([...byHash.keys()], wanted);
  return [...newest].flatMap(([hash, version]) => {
    const candidate = byHash.get(hash);
    // The hash may lead to another project, to which somebody else has uploaded the same file.
    if (candidate?.projectId !== version.projectId) return [];
    return version.id === candidate.currentVersionId ? [] : [{ candidate, version }];
  });
}

/**
 * Returns the newest release since the installed version, for files whose newest version is a beta
 * that the player doesn't want. Modrinth can't be asked for that release, so this fetches all
 * versions from the installed one to the beta.
 */
async function findReleases(
  platform: ModrinthVersions,
  unstable: readonly Suggestion[],
  gameVersion: string,
): Promise<Suggestion[]> {
  if (unstable.length === 0) return [];
  const all = await platform.getVersionIds(unstable.map(({ version }) => version.projectId));
  const since = unstable.map(({ candidate, version }) => ({
    candidate,
    ids: idsBetween(all.get(version.projectId) ?? [], candidate.currentVersionId, version.id),
  }));
  const versions = await platform.getVersionsByIds(since.flatMap(({ ids }) => ids));
  return since.flatMap(({ candidate, ids }) => {
    const known = ids.flatMap((id) => versions.get(id) ?? []);
    const fitting = filterVersionsByLoaders(known, candidate.loaders).filter(({ gameVersions }) =>
      gameVersions.includes(gameVersion),
    );
    const version = pickNewerEligibleVersion(fitting, candidate.currentVersionId);
    return version ? [{ candidate, version }] : [];
  });
}

/** The ids from the installed version to the newest, whichever of the two is listed first. */
function idsBetween(ids: readonly string[], installed: string, newest: string): string[] {
  const [from, to] = [ids.indexOf(installed), ids.indexOf(newest)];
  if (from < 0 || to < 0) return [...ids];
  return ids.slice(Math.min(from, to), Math.max(from, to) + 1);
}
