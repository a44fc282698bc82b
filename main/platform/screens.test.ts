/*
 * Checks which stored display lists a new `DesktopScreens` accepts. Each case is written as JSON
 * to a temporary file, which the constructor reads, so `list()` shows what was kept.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { DesktopScreens } from './screens.ts';

const area = { x: 0, y: 0, width: 1920, height: 1080 };

test.each([
  ['they are known at the start', [{ bounds: area, workArea: area, isPrimary: true }], 1],
  ['an entry that is no display is ignored', [null], 0],
  ['an incomplete entry is ignored', [{ bounds: area, workArea: { x: 0 } }], 0],
  ['a file without a list is ignored', { bounds: area }, 0],
])('displays that the last run has stored: %s', (_name, stored, count) => {
  // Each case gets its own folder, so that no list reaches the next case.
  const folder = mkdtempSync(path.join(tmpdir(), 'screens-'));
  const file = path.join(folder, 'screens.json');
  writeFileSync(file, JSON.stringify(stored));
  expect(new DesktopScreens(file).list()).toHaveLength(count);
  rmSync(folder, { recursive: true });
});
