/**
 * "1.16.5 - 1.21.4", of game versions with the newest first. Snapshots, whose names have no order
 * among the others, count only when there is nothing else.
 */
export function versionRange(gameVersions: readonly string[]): string {
  const releases = gameVersions.filter((id) => /^\d+\.\d/.test(id));
  const counted = releases.length > 0 ? releases : gameVersions;
  const [newest, oldest] = [counted[0], counted.at(-1)];
  if (!newest || !oldest) return '';
  return newest === oldest ? newest : `${oldest} - ${newest}`;
}
