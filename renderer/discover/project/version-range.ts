/**
 * Returns the releases among game versions, or all of them if there is no release. Snapshots are
 * left out because their names can't be sorted together with releases.
 */
export function releasesOf(gameVersions: readonly string[]): readonly string[] {
  const releases = gameVersions.filter(isRelease);
  return releases.length > 0 ? releases : gameVersions;
}

/** Returns true for "26.2", and false for "26.2-snapshot-1". */
export function isRelease(gameVersion: string): boolean {
  return /^\d+(?:\.\d+)+$/.test(gameVersion);
}

/** Returns a text such as "1.16.5 - 1.21.4". The newest game version must come first. */
export function versionRange(gameVersions: readonly string[]): string {
  const counted = releasesOf(gameVersions);
  const [newest, oldest] = [counted[0], counted.at(-1)];
  if (!newest || !oldest) return '';
  return newest === oldest ? newest : `${oldest} - ${newest}`;
}
