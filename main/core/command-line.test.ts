import { expect, test } from 'vitest';
import { parseLaunchInstanceArg } from './command-line.ts';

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
