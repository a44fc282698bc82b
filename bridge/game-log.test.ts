/*
 * Checks that a log stays whole up to its limit, and that a longer one keeps both ends and a true
 * count of the lines between them, whatever the size of the batches it arrives in.
 */
import { expect, test } from 'vitest';
import { appendLogLines, endOfBeginning, linesLeftOut } from './game-log.ts';

const numbers = (count: number) => Array.from({ length: count }, (_, index) => `line ${index}`);

test('a log is complete up to a limit', () => {
  const log: string[] = [];
  // 6250 is 1000 first lines, 5000 last lines and 250 to spare, the greatest length that is not
  // shortened.
  appendLogLines(log, numbers(6250));
  expect(log).toEqual(numbers(6250));
  expect(endOfBeginning(log)).toBe(0);
});

// With 7000 at a time, the first two batches each shrink to 6001 lines with a gap of 1000. Joined,
// their middle part is 6000 printed lines and those two gaps, which makes 8000 lines left out.
test.each([[1], [400], [7000], [20_000]])(
  'a long log keeps its beginning and its end, and counts the rest: %d at a time',
  (size) => {
    const printed = numbers(20_000);
    const log: string[] = [];
    for (let start = 0; start < printed.length; start += size) {
      // Pages get batches that were already shortened.
      const batch: string[] = [];
      appendLogLines(batch, printed.slice(start, start + size));
      appendLogLines(log, batch);
    }
    expect(log.slice(0, 1000)).toEqual(printed.slice(0, 1000));
    expect(log.slice(-5000)).toEqual(printed.slice(-5000));
    expect(log.length).toBeLessThanOrEqual(6250);
    // The gap line has index 1000, right after the first 1000 lines, so the end starts at 1001.
    expect(endOfBeginning(log)).toBe(1001);
    const leftOut = linesLeftOut(log[1000]!);
    expect(log[1000]).toBe(`[tarnwick: ${leftOut} lines left out]`);
    // The gap line itself was never printed, hence the 1. If a gap inside a batch counted as one
    // line, this sum would fall short.
    expect(log.length - 1 + leftOut).toBe(printed.length);
  },
);
