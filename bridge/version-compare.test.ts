/*
 * Pins down the order that `compareVersionStrings` gives, first pair by pair in both directions,
 * then as the comparator of a sort.
 */
import { describe, expect, it } from 'vitest';
import { compareVersionStrings } from './version-compare.ts';

describe('compareVersionStrings', () => {
  it.each([
    ['1.9', '<', '1.10'],
    ['1.20', '<', '1.20.1'],
    ['1.2', '<', '1.2a'],
    ['1.0-beta', '<', '1.0'],
    ['1.0-rc1', '<', '1.0'],
    ['1.0-beta', '<', '1.0-rc'],
    ['1.0-beta-1', '<', '1.0-beta-2'],
    ['1.0-beta-2', '<', '1.0-beta-10'],
    ['1.0', '<', '1.0-'],
    ['', '<', '1'],
    ['', '<', '+1'],
    ['-pre', '<', ''],
    ['1.99999999999999999998', '<', '1.99999999999999999999'],
    ['', '=', ''],
    ['1.0', '=', '1.0+build.5'],
    ['1.01', '=', '1.1'],
    ['007', '=', '7'],
    ['1.000', '=', '1.0'],
  ])('%s %s %s', (a, relation, b) => {
    const expected = relation === '=' ? 0 : -1;
    // Only the sign counts, as the result can be any difference: "1.0-beta" against "1.0-rc" gives
    // -16, from "b" (98) minus "r" (114).
    expect(Math.sign(compareVersionStrings(a, b))).toBe(expected);
    expect(Math.sign(compareVersionStrings(b, a))).toBe(expected === 0 ? 0 : 1);
  });

  it('sorts the versions of the game and of a loader', () => {
    const sorted = ['0.9', '1.0-alpha', '1.0-pre1', '1.0-pre2', '1.0', '1.0.1', '1.2', '1.12.2'];
    // Reversing first matters: sorting is stable, so a comparator that always returned 0 would
    // pass on a sorted list.
    expect(sorted.toReversed().toSorted(compareVersionStrings)).toEqual(sorted);
  });
});
