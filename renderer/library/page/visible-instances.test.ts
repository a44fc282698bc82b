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

test.each([
  ['by the last time played', {}, 'pinned new old latest-release never'],
  ['by name, as people sort', { sort: 'name' }, 'pinned new latest-release old never'],
  ['by play time', { sort: 'playtime' }, 'pinned old new latest-release never'],
  ['without the default ones', { hideDefaultInstances: true }, 'pinned new old never'],
  ['a name in any letter case', { query: 'ZEBRA' }, 'old'],
  ['an accent or none', { query: 'zubr' }, 'never'],
  ['a version only as it is written', { query: 'fabric' }, ''],
  ['a version', { query: 'Fabric' }, 'never'],
] as const)('%s', (_name, view, expected) => {
  const shown = visibleInstances(library, {
    query: '',
    sort: 'lastPlayed',
    hideDefaultInstances: false,
    ...view,
  });
  expect(shown.map(({ id }) => id).join(' ')).toBe(expected);
});
