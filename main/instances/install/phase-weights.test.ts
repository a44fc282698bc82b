/*
 * Checks how a phase's own percentage becomes that of the whole installation.
 */
import { expect, it } from 'vitest';
import { overallPercentage } from './phase-weights.ts';

// In the first row, assets start at 55 and weigh 35: 55 + 0.4 × 35 = 69.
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
