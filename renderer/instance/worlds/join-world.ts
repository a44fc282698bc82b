import { compareVersionStrings } from '../../../bridge/version-compare.ts';

/** The first snapshot and the first release that can be started straight into a world. */
const FIRST_SNAPSHOT = { year: 23, week: 14 };
const FIRST_RELEASE = '1.20';

export function supportsJoinWorldOnLaunch(version: string | undefined): boolean {
  if (!version) return false;
  const snapshot = /^(\d\d)w(\d\d)/.exec(version);
  if (snapshot) {
    const [year, week] = snapshot.slice(1).map(Number) as [number, number];
    return year === FIRST_SNAPSHOT.year ? week >= FIRST_SNAPSHOT.week : year > FIRST_SNAPSHOT.year;
  }
  if (!/^\d/.test(version)) return false;
  return compareVersionStrings(version.split('-')[0]!, FIRST_RELEASE) >= 0;
}
