/*
 * Checks how the launch argument is found in a command line, and what a restart passes on.
 */
import { expect, test } from 'vitest';
import { argumentsForRelaunch, parseLaunchInstanceArg } from './command-line.ts';

// An unacceptable id doesn't end the search: a later one still counts. The 129 letters are one
// more than an id may have.
test.each([
  [['--launch-instance=my_pack-1'], 'my_pack-1'],
  [['--hidden', '--launch-instance', '2048'], '2048'],
  [['--launch-instance=', '--launch-instance', 'good'], 'good'],
  [['--launch-instance=a/b', '--launch-instance=good'], 'good'],
  [['--launch-instance'], null],
  [['--launch-instance=a.b'], null],
  [[`--launch-instance=${'x'.repeat(129)}`], null],
  [['--launch-instances=good'], null],
])('%j names %j', (args, id) => {
  expect(parseLaunchInstanceArg(args)).toBe(id);
});

// The word after a bare `--launch-instance` is its value and goes with it.
test.each([
  [['--hidden', '--unwatched', '--demo'], ['--demo']],
  [['--launch-instance=a', '--x'], ['--x']],
  [
    ['--x', '--launch-instance', 'a', '--y'],
    ['--x', '--y'],
  ],
  [['--launch-instance'], []],
])('%j starts again with %j', (args, expected) => {
  expect(argumentsForRelaunch(args)).toEqual(expected);
});
