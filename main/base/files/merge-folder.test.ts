/*
 * Checks that `mergeFolder` fails, and leaves the target's worlds as they are, when `statSync`
 * throws or wrongly reports that nothing is there.
 */
import fs, { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { spyInModules } from '../../../tests/builtin-spies.ts';
import { mergeFolder } from './merge-folder.ts';
import { listFilesRecursive } from './walk.ts';

it.each([
  [
    'gives no answer',
    () => {
      throw new Error('EIO');
    },
  ],
  ['is away for a moment', () => undefined],
])('worlds are never replaced when their drive %s', async (_, statSync) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'merge-'));
  for (const file of ['pack/saves/Maze/level.dat', 'mine/saves/Home/level.dat']) {
    mkdirSync(path.dirname(path.join(folder, file)), { recursive: true });
    writeFileSync(path.join(folder, file), '');
  }
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // With undefined, `saves` seems absent from the target and the whole folder is renamed there.
  // `renameFile` then fails because the real one holds files, where `renameReplacing` would have
  // moved `Home` aside and deleted it.
  spyInModules(vi.spyOn(fs, 'statSync').mockImplementation(statSync));
  const [pack, mine] = [path.join(folder, 'pack'), path.join(folder, 'mine')];
  await expect(mergeFolder(pack, mine)).rejects.toThrow(/EIO|ENOTEMPTY|EPERM/);
  expect(await listFilesRecursive(mine)).toEqual(['saves/Home/level.dat']);
});
