import fs, { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { mergeFolder } from './merge-folder.ts';
import { listFilesRecursive } from './walk.ts';

it.each([
  ['gives no answer', 'EIO'],
  ['is away for a moment', 'ENOTEMPTY'],
])('worlds are never replaced when their drive %s', async (_, code) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'merge-'));
  for (const file of ['pack/saves/Maze/level.dat', 'mine/saves/Home/level.dat']) {
    mkdirSync(path.dirname(path.join(folder, file)), { recursive: true });
    writeFileSync(path.join(folder, file), '');
  }
  vi.spyOn(fs, 'statSync').mockImplementation(() => {
    if (code === 'EIO') throw Object.assign(new Error(), { code });
    return undefined;
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
    rmSync(folder, { recursive: true });
  });
  const merging = mergeFolder(path.join(folder, 'pack'), path.join(folder, 'mine'));
  await expect(merging).rejects.toMatchObject({ code });
  expect(await listFilesRecursive(path.join(folder, 'mine'))).toEqual(['saves/Home/level.dat']);
});
