/*
 * Fills a temporary folder with two files and checks that flushing it reports lost data and
 * tolerates drives that can't flush. PATH holds nothing but the empty `bin` folder, so each test
 * decides whether a `sync` command exists.
 */
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { whenFlushFails } from '../../../tests/failing-flush.ts';
import { flushFolder, flushNames } from './flush.ts';

let root: string;
let folder: string;
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'flush-'));
  folder = path.join(root, 'folder');
  mkdirSync(path.join(folder, 'sub'), { recursive: true });
  writeFileSync(path.join(folder, 'world'), 'mine');
  writeFileSync(path.join(folder, 'sub/world'), 'mine');
  mkdirSync(path.join(root, 'bin'));
  vi.stubEnv('PATH', path.join(root, 'bin'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

test.skipIf(process.platform === 'win32')('a drive that has lost files is no success', async () => {
  const script = '#!/bin/sh\necho "Input/output error" >&2\nexit 1\n';
  writeFileSync(path.join(root, 'bin/sync'), script, { mode: 0o755 });
  await expect(flushFolder(folder)).rejects.toThrow('Input/output error');
  await expect(flushNames(folder)).rejects.toThrow('Input/output error');
});

test('without a command that flushes all, each file is flushed', async () => {
  chmodSync(path.join(folder, 'world'), 0o400);
  expect(await whenFlushFails('EIO', () => flushFolder(folder))).toHaveProperty('code', 'EIO');
  // Some network drives can't flush.
  expect(await whenFlushFails('ENOTSUP', () => flushFolder(folder))).toBeUndefined();
  chmodSync(path.join(folder, 'world'), 0o600);
  // The probe file that each flush writes to test the drive must be gone, even after a failure.
  expect(readdirSync(folder).sort()).toEqual(['sub', 'world']);
});
