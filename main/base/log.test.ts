/*
 * Checks that the log file is rotated once it is full.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { createLogger, openLog } from './log.ts';

test('a full log file is renamed, and a new one begins while the program runs', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'log-'));
  const file = path.join(folder, 'main.log');
  openLog(file);
  const log = createLogger('Test');
  const megabyte = 'a'.repeat(1024 ** 2);
  for (let line = 0; line < 10; line++) log.info(megabyte);
  const sizes = [`${file}.old`, file].map((each) => Math.floor(statSync(each).size / 1024 ** 2));
  // Each line is slightly over 1 MiB, so the eighth fills the file, and the ninth finds it full
  // and begins a new one.
  expect(sizes).toEqual([8, 2]);
  rmSync(folder, { recursive: true });
});
