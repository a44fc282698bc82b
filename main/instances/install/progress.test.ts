/*
 * Covers the overall percentage and the reports of a single download, whose clock is passed in so
 * that speeds don't depend on real time.
 */
import { expect, it } from 'vitest';
import { byteProgressReporter, type PhaseProgress } from './phase-progress.ts';
import { overallPercentage } from './phase-weights.ts';

// A phase that the profile lacks counts as 0, as `downloading_mods` does for vanilla.
it.each([
  ['vanilla', 'downloading_assets', 40, 69],
  ['vanilla', 'collecting_files', 100, 10],
  ['vanilla', 'downloading_mods', 50, 0],
  ['modpack', 'downloading_mods', 50, 37],
  ['import', 'extracting_modpack', 50, 6],
  ['import', 'running_processors', 100, 100],
] as const)('in a %s installation %s at %i % is %i % of all', (profile, phase, part, whole) => {
  expect(overallPercentage(profile, phase, part)).toBe(whole);
});

it('follows the speed of a download, also when it starts over', () => {
  let now = 0;
  const reports: PhaseProgress[] = [];
  const report = byteProgressReporter(
    (progress) => void reports.push(progress),
    'downloading_installer',
    'installer.jar',
    () => now,
  );
  // Times are in milliseconds. The count falls from 400 to 10 when the download starts over, and
  // the last total of 0 stands for an unknown size.
  for (const [at, bytes, total] of [
    [100, 50, 1000],
    [200, 200, 1000],
    [300, 400, 1000],
    [400, 10, 1000],
    [500, 100, 0],
  ] as const) {
    now = at;
    report(bytes, total);
  }
  // The speed must drop to 0 on the restart instead of turning negative.
  expect(reports.map(({ percentage, speed }) => [percentage, speed])).toEqual([
    [5, 0],
    [20, 1000],
    [40, 1000],
    [1, 0],
    [50, 0],
  ]);
});
