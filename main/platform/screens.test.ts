import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { DesktopScreens } from './screens.ts';

const area = { x: 0, y: 0, width: 1920, height: 1080 };

test.each([
  ['what the last run saw', [{ bounds: area, workArea: area, isPrimary: true }], 1],
  ['nothing of another kind', [null], 0],
  ['nothing half told', [{ bounds: area, workArea: { x: 0 } }], 0],
  ['nothing that is no list', { bounds: area }, 0],
])('the displays at the start are %s', (_name, stored, count) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'screens-'));
  const file = path.join(folder, 'screens.json');
  writeFileSync(file, JSON.stringify(stored));
  expect(new DesktopScreens(file).list()).toHaveLength(count);
  rmSync(folder, { recursive: true });
});
