/*
 * Runs one small library through the orders and filters and compares the ids that are left, joined
 * by blanks.
 */
import { expect, test } from 'vitest';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { visibleInstances } from './visible-instances.ts';

const library = [
  sampleInstance({ id: 'latest-release', type: 'latest-release', name: 'Latest', playTime: 1 }),
  sampleInstance({ id: 'never', name: 'żubr', versionId: 'My-Fabric' }),
  sampleInstance({ id: 'old', name: 'Zebra', lastPlayed: '2026-01-01T00:00:00Z', playTime: 90 }),
  sampleInstance({ id: 'new', name: 'apple', lastPlayed: '2026-02-01T00:00:00Z', playTime: 20 }),
  sampleInstance({ id: 'pinned', name: 'Middle', pinned: true }),
];

// Sorting by character codes would put "Latest" and "Zebra" before "apple"; the expected order
// ignores case, and "Middle" leads only because it is pinned. Versions keep their case: "fabric"
// doesn't match "My-Fabric", while "Fabric " does once its blank is trimmed.
test.each([
  ['sorted by the last time played', {}, 'pinned new old latest-release never'],
  ['sorted by name, as people sort', { sort: 'name' }, 'pinned new latest-release old never'],
  ['sorted by play time', { sort: 'playtime' }, 'pinned old new latest-release never'],
  ['shown without the default ones', { hideDefaultInstances: true }, 'pinned new old never'],
  ['found by a name in any letter case', { query: 'ZEBRA' }, 'old'],
  ['found by a name without its accents', { query: 'zubr' }, 'never'],
  ['not found by a version in another letter case', { query: 'fabric' }, ''],
  ['found by a version', { query: 'Fabric ' }, 'never'],
] as const)('instances are %s', (_name, view, expected) => {
  // The row's view comes last, so it overrides these defaults.
  const shown = visibleInstances(library, {
    query: '',
    sort: 'lastPlayed',
    hideDefaultInstances: false,
    ...view,
  });
  expect(shown.map(({ id }) => id).join(' ')).toBe(expected);
});
