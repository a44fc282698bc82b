import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { DESKTOP_ENTRY, FileLoginItems, LAUNCH_AGENT } from './login-item.ts';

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
