/**
 * The releases among game versions. Snapshots count only when there is nothing else: their names can't
 * be put in order with the others.
 */
export function releasesOf(gameVersions: readonly string[]): readonly string[] {
  const releases = gameVersions.filter(isRelease);
  return releases.length > 0 ? releases : gameVersions;
}

/** "26.2" is one, and "26.2-snapshot-1" isn't. */
export function isRelease(gameVersion: string): boolean {
  return /^\d+(?:\.\d+)+$/.test(gameVersion);
}

/** "1.16.5 - 1.21.4", of game versions with the newest first. */
export function versionRange(gameVersions: readonly string[]): string {
  const counted = releasesOf(gameVersions);
  const [newest, oldest] = [counted[0], counted.at(-1)];
  if (!newest || !oldest) return '';
  return newest === oldest ? newest : `${oldest} - ${newest}`;
}
