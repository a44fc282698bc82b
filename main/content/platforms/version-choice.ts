import type { ProjectFile, ProjectVersion } from '../../../bridge/records/content.ts';

/**
 * Returns the version's file with this hash; undefined if the author has replaced the file. Where
 * CurseForge doesn't tell the hash, this returns the version's only file.
 */
export function fileWithHash(
  version: Pick<ProjectVersion, 'files'>,
  sha1: string,
): ProjectFile | undefined {
  const wanted = sha1.toLowerCase();
  return version.files.find(({ hashes }) => (hashes.sha1 ?? wanted) === wanted);
}

/** Keeps versions for one of the loaders, and those that name none. An empty list keeps all. */
export function filterVersionsByLoaders<V extends Pick<ProjectVersion, 'loaders'>>(
  versions: readonly V[],
  loaders: readonly string[] = [],
): V[] {
  if (loaders.length === 0) return [...versions];
  const wanted = new Set(loaders.map((loader) => loader.toLowerCase()));
  return versions.filter(
    (version) =>
      version.loaders.length === 0 ||
      version.loaders.some((loader) => wanted.has(loader.toLowerCase())),
  );
}

export function isReleaseAllowed(
  { releaseType }: Pick<ProjectVersion, 'releaseType'>,
  { allowPrereleases = false } = {},
): boolean {
  return allowPrereleases || releaseType === 'release';
}

export function sortNewestFirst<V extends Pick<ProjectVersion, 'datePublished'>>(
  versions: readonly V[],
): V[] {
  return versions.toSorted((a, b) => publishedAt(b) - publishedAt(a));
}

/** Compares times, not texts: platforms write the same time in several ways. */
export function isNewer(
  version: Pick<ProjectVersion, 'datePublished'>,
  than: Pick<ProjectVersion, 'datePublished'>,
): boolean {
  return publishedAt(version) > publishedAt(than);
}

/** The version to install: the newest release that fits, else the newest that fits at all. */
export function pickInstanceVersion(
  versions: readonly ProjectVersion[],
  gameVersion: string,
  loaders: readonly string[],
): ProjectVersion | undefined {
  const fitting = sortNewestFirst(
    filterVersionsByLoaders(versions, loaders).filter((version) =>
      version.gameVersions.includes(gameVersion),
    ),
  );
  return fitting.find((version) => isReleaseAllowed(version)) ?? fitting[0];
}

/** The newest allowed version, unless the current one is in `versions` and at least as new. */
export function pickNewerEligibleVersion(
  versions: readonly ProjectVersion[],
  currentVersionId: string,
  options: { allowPrereleases?: boolean } = {},
): ProjectVersion | undefined {
  const current = versions.find(({ id }) => id === currentVersionId);
  const [newest] = sortNewestFirst(
    versions.filter((version) => isReleaseAllowed(version, options)),
  );
  return newest && current && !isNewer(newest, current) ? undefined : newest;
}

/** Milliseconds since the epoch; a text that is no date counts as the oldest. */
function publishedAt({ datePublished }: Pick<ProjectVersion, 'datePublished'>): number {
  return Date.parse(datePublished) || 0;
}
