/*
 * Checks the log helpers on short lists and on one long numbered log.
 */
import { expect, test } from 'vitest';
import { censorSessionId, countDroppedLines } from './log-buffer.ts';
import { countLogLevels } from './log-levels.ts';

const numbers = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => `line ${from + index}`);

test('lines dropped from a log are counted correctly, even among repeated ones', () => {
  const before = ['tick', 'tick', 'one', 'tick', 'tick', 'two'];
  // Offset 0 fails at the third line, `one` against `two`. From offset 3 the remaining three lines
  // match, and the fourth new line lies past the end of `before`.
  expect(countDroppedLines(before, ['tick', 'tick', 'two', 'tick'])).toBe(3);
  // Nothing matches, so the search ends at 6, where no line is left to compare.
  expect(countDroppedLines(before, ['another game'])).toBe(6);
  expect(countDroppedLines(before, [])).toBe(0);
  expect(countDroppedLines(numbers(0, 5251), numbers(251, 5001))).toBe(251);
});

test('session ids are cut out, wherever they are', () => {
  expect(
    censorSessionId(['Setting user: Alex (Session ID is token:1)', '(Session ID is 2', 'plain']),
  ).toEqual([
    'Setting user: Alex (Session ID is <censored>)',
    '(Session ID is <censored>)',
    'plain',
  ]);
});

test('a line counts once, for its gravest word', () => {
  const lines = ['[ERROR] x', 'a warning', '[INFO] y', 'none', 'WARN: some Exception'];
  // The last line holds both words and counts as an error only.
  expect(countLogLevels(lines)).toEqual({ error: 2, warn: 1, info: 1 });
});
