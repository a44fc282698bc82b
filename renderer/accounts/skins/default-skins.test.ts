/*
 * Checks the skin chosen for a uuid, and the list of default skins.
 */
import { expect, test } from 'vitest';
import { DEFAULT_SKINS, defaultSkinAsset, defaultSkinUrlForUuid } from './default-skins.ts';

// The uuid's four 32-bit parts are XORed, then taken modulo 18: 1 ^ 2 gives 3, slim/kai; ffffffff
// gives -1, which wraps to 17, wide/zuri.
test.each([
  ['00000000-0000-0000-0000-000000000000', 'slim/alex'],
  ['00000000-0000-0001-0000-000000000002', 'slim/kai'],
  ['00000000000000010000000000000002', 'slim/kai'],
  ['ffffffff-0000-0000-0000-000000000000', 'wide/zuri'],
  ['1234', 'slim/alex'],
])('the player %s wears %s', (uuid, skin) => {
  const picture = defaultSkinAsset(`${skin}.png`);
  // Without this, two nulls would pass as equal below.
  expect(picture).toMatch(/^data:image\/png;base64,/);
  expect(defaultSkinUrlForUuid(uuid)).toBe(picture);
});

test('all nine default skins can be chosen', () => {
  expect(DEFAULT_SKINS.map(({ id }) => id)).toEqual(
    'steve alex zuri sunny noor makena kai efe ari'.split(' '),
  );
});
