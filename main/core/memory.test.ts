import { expect, test } from 'vitest';
import { recommendedMaxMemoryMb } from './memory.ts';

test.each([
  [16384, 8192],
  [65536, 8192],
  [9000, 4096],
  [3000, 2048],
  [1500, 1500],
])('of %i MiB the game gets %i', (total, recommended) => {
  expect(recommendedMaxMemoryMb(total)).toBe(recommended);
});
