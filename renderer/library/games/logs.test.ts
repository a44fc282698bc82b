import { expect, test } from 'vitest';
import { appendLogLines, censorSessionId, countDroppedLines } from './log-buffer.ts';
import { countLogLevels } from './log-levels.ts';

const numbers = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => `line ${from + index}`);

test.each([
  ['a batch longer than the log', [], numbers(0, 6000), numbers(1000, 5000)],
  ['up to the limit', numbers(0, 5249), ['line 5249'], numbers(0, 5250)],
  ['over the limit', numbers(0, 5250), ['line 5250'], numbers(251, 5000)],
])('a log keeps its newest lines: %s', (_, before, batch, after) => {
  const log = [...before];
  appendLogLines(log, batch);
  expect(log).toEqual(after);
  if (before.length > 0)
    expect(countDroppedLines(before, log)).toBe(before.length + 1 - log.length);
});

test('repeated lines are told apart by those around them', () => {
  const before = ['tick', 'tick', 'one', 'tick', 'tick', 'two'];
  expect(countDroppedLines(before, ['tick', 'tick', 'two', 'tick'])).toBe(3);
  expect(countDroppedLines(before, ['another game'])).toBe(6);
  expect(countDroppedLines(before, [])).toBe(0);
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
  expect(countLogLevels(lines)).toEqual({ error: 2, warn: 1, info: 1 });
});
