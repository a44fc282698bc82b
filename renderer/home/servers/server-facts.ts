import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { capitalizeWords, underscoresToSpaces } from '../../base/formats/texts.ts';

/** The list gives this rank, or a later one, to servers that have none. */
export const UNRANKED = 99_999;

type VersionRange = ServerEntry['version'];

/** Both ends included. */
export function isVersionInRange(version: string, { min, max }: VersionRange): boolean {
  return compareVersionStrings(version, min) >= 0 && compareVersionStrings(version, max) <= 0;
}

export function versionRangeText({ min, max }: VersionRange): string {
  return min === max ? min : `${min} - ${max}`;
}

/** Its place in the service's ranking, from 1. */
export function rankOf({ ranking }: ServerEntry): number | undefined {
  return ranking >= 1 && ranking < UNRANKED ? ranking : undefined;
}

/** "north_america" is shown as "North America". */
export function regionName(region: string): string {
  return capitalizeWords(underscoresToSpaces(region));
}
