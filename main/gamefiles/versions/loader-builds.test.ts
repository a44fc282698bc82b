/*
 * Checks how Forge's version lists turn into installable builds, and which game version a NeoForge
 * version stands for. Both functions take plain values and answer at once, so no service has to
 * run.
 */
import { expect, test } from 'vitest';
import { buildForgeBuilds } from './forge-builds.ts';
import { neoForgeGameVersion } from './neoforge-builds.ts';

test('Forge builds are listed newest first, without those that can’t be installed', () => {
  // The input runs newest first for 1.12.2 but oldest first for 1.5.2, so neither keeping nor
  // reversing it gives the expected order.
  const builds = buildForgeBuilds(
    {
      '1.12.2': ['1.12.2-14.23.5.2859', '1.12.2-14.23.5.2851', '1.12.2-14.23.5.847'],
      '1.7.10': ['1.7.10-10.13.4.1614-1.7.10'],
      '1.7.10_pre4': ['1.7.10_pre4-10.12.2.1149-prerelease'],
      '1.5.2': ['1.5.2-7.8.0.683', '1.5.2-7.8.0.684'],
      '1.13.2': ['1.13.2-25.0.9'],
    },
    { '1.7.10-recommended': '10.13.4.1614', '1.12.2-latest': '14.23.5.2859' },
  );
  expect(builds.map((build) => [build.raw, build.recommended])).toEqual([
    ['1.13.2-25.0.9', false],
    // Build 2851 itself has a broken installer.
    ['1.12.2-14.23.5.2859', false],
    ['1.12.2-14.23.5.847', false],
    ['1.7.10_pre4-10.12.2.1149-prerelease', false],
    ['1.7.10-10.13.4.1614-1.7.10', true],
    ['1.5.2-7.8.0.684', false],
  ]);
});

// Below 26, "1." goes in front and a second number of 0 is dropped. From 26 on, the third number
// is dropped if it is 0.
test.each([
  ['20.4.80-beta', '1.20.4'],
  ['21.0.5', '1.21'],
  ['26.1.0.3', '26.1'],
  ['21.10.0-rc.1', '1.21.10'],
  ['26.1.0.4-beta.2', '26.1'],
  ['26.1.2.7-beta', '26.1.2'],
  ['26.2.0.0-alpha.3+snapshot-3', '26.2-snapshot-3'],
  ['26.1.1.0-alpha.1+rc-1', '26.1.1-rc-1'],
])('NeoForge %s is for %s', (version, gameVersion) => {
  expect(neoForgeGameVersion(version)).toBe(gameVersion);
});

// The first three fail the pattern; the last two pass it but have too few numbers.
test.each([
  ['next', 'Invalid NeoForge version: next'],
  ['21.0.0-alpha.1.21', 'Invalid NeoForge version: 21.0.0-alpha.1.21'],
  ['0.25w14craftmine.3-beta', 'Invalid NeoForge version: 0.25w14craftmine.3-beta'],
  ['20', 'NeoForge version missing minor component: 20'],
  ['26.1', 'NeoForge version missing hotfix component: 26.1'],
])('NeoForge %s is no version', (version, message) => {
  expect(() => neoForgeGameVersion(version)).toThrow(message);
});
