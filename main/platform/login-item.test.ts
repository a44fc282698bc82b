/*
 * Checks that both file formats for login items give back exactly the command that was written,
 * and that a missing item reads as `undefined`.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { DESKTOP_ENTRY, FileLoginItems, LAUNCH_AGENT } from './login-item.ts';

test.each([DESKTOP_ENTRY, LAUNCH_AGENT])('a $extension login item keeps its command', (format) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'login-'));
  const items = new FileLoginItems(path.join(folder, 'autostart'), format);
  expect(items.read('app')).toBeUndefined();
  // These commands hold the characters that either format must escape: quotes, backslash, "$",
  // "%", backticks and markup.
  for (const program of ['/opt/my "best" $games/no\\de', '/opt/100%/node']) {
    const command = [program, '50%', 'a`b`', '<&>', '--hidden'];
    items.write('app', command);
    expect(items.read('app')).toEqual(command);
  }
  items.remove('app');
  // Removing an item that is already gone must not fail.
  items.remove('app');
  expect(items.read('app')).toBeUndefined();
  rmSync(folder, { recursive: true });
});
