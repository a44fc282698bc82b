/*
 * Checks which saved look counts as worn, given the skin, its variant and the worn cape.
 */
import { expect, test } from 'vitest';
import type { PresetCape, SkinPreset } from '../../../bridge/records/skins.ts';
import { findEquippedPreset } from './preset-match.ts';

const preset = (id: string, textureId: string, cape: PresetCape) =>
  ({ id, textureId, variant: 'slim', cape }) as SkinPreset;

/**
 * The first match wins, so the look that keeps any cape stands last: before the others with skin
 * a, it would win for null and red too.
 */
const presets = [
  preset('other skin', 'b', { mode: 'keep' }),
  preset('bare', 'a', { mode: 'none' }),
  preset('red cape', 'a', { mode: 'id', id: 'red' }),
  preset('any cape', 'a', { mode: 'keep' }),
];

test.each([
  ['a', 'slim', null, 'bare'],
  ['a', 'slim', 'red', 'red cape'],
  ['a', 'slim', 'blue', 'any cape'],
  ['a', 'classic', null, null],
  [null, 'slim', null, null],
] as const)('skin %s, %s, with cape %s is the saved look "%s"', (skin, variant, cape, id) => {
  expect(findEquippedPreset(presets, skin, variant, cape)).toBe(id);
});
