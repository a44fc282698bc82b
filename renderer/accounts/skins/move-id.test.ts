/*
 * Checks moves within a list, and the refusals, which give undefined.
 */
import { expect, test } from 'vitest';
import { moveId } from './move-id.ts';

// Places count without the moved id: bcd takes a at 2, giving bcad.
test.each([
  ['a', 2, 'bcad'],
  ['d', 1, 'adbc'],
  ['b', 1, undefined],
  ['a', -1, undefined],
  ['d', 4, undefined],
  ['x', 1, undefined],
])('%s moved to place %i makes %s of abcd', (id, index, moved) => {
  expect(moveId([...'abcd'], id, index)?.join('')).toBe(moved);
});
