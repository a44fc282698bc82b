/*
 * Checks the recommended and the affordable memory at their limits, in MiB.
 */
import { expect, test } from 'vitest';
import { affordableMemoryMb, recommendedMaxMemoryMb } from './memory.ts';

// Half of 9000 is 4500, rounded down to 4096 in steps of 512. With 3000 the minimum of 2048
// applies, with 1500 the machine's total.
test.each([
  [16384, 8192],
  [65536, 8192],
  [9000, 4096],
  [3000, 2048],
  [1500, 1500],
])('of %i MiB the game gets %i', (total, recommended) => {
  expect(recommendedMaxMemoryMb(total)).toBe(recommended);
});

// 8192 less 2048 leaves 6144. With 3000 only 952 would be left, so the recommended 2048 wins.
test.each([
  [6144, 16384, 6144],
  [10240, 8192, 6144],
  [10240, 3000, 2048],
])(
  'of the %i MiB that a pack wants a game gets on a machine with %i: %i',
  (wanted, total, given) => {
    expect(affordableMemoryMb(wanted, total)).toBe(given);
  },
);
