import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { capitalizeWords, underscoresToSpaces } from '../../base/formats/texts.ts';

/** In the server list, a `ranking` of this number or more means that the server has no rank. */
export const UNRANKED = 99_999;

type VersionRange = ServerEntry['version'];

/** Both ends included. */
export function isVersionInRange(version: string, { min, max }: VersionRange): boolean {
  return compareVersionStrings(version, min) >= 0 && compareVersionStrings(version, max) <= 0;
}

export function versionRangeText({ min, max }: VersionRange): string {
  return min === max ? min : `${min} - ${max}`;
}

/** Returns the server's place in the ranking, from 1; undefined if it has none. */
export function rankOf({ ranking }: ServerEntry): number | undefined {
  return ranking >= 1 && ranking < UNRANKED ? ranking : undefined;
}

/** "north_america" is shown as "North America". */
export function regionName(region: string): string {
  return capitalizeWords(underscoresToSpaces(region));
}
