import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { DESKTOP_ENTRY, FileLoginItems, LAUNCH_AGENT } from './login-item.ts';
import { argumentsForRelaunch } from '../core/command-line.ts';

test.each([DESKTOP_ENTRY, LAUNCH_AGENT])('a command survives as a $extension file', (format) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'login-'));
  const items = new FileLoginItems(path.join(folder, 'autostart'), format);
  const command = ['/opt/my "best" $games/no\\de', '50%', 'a`b`', '<&>', '--hidden'];
  expect(items.read('app')).toBeUndefined();
  items.write('app', command);
  expect(items.read('app')).toEqual(command);
  items.remove('app');
  items.remove('app');
  expect(items.read('app')).toBeUndefined();
  rmSync(folder, { recursive: true });
});

test.each([
  [['--hidden', '--demo'], ['--demo']],
  [['--launch-instance=a', '--x'], ['--x']],
  [
    ['--x', '--launch-instance', 'a', '--y'],
    ['--x', '--y'],
  ],
  [['--launch-instance'], []],
])('%j starts again with %j', (args, expected) => {
  expect(argumentsForRelaunch(args)).toEqual(expected);
});
