/*
 * Tests `renameReplacing` and `isSameFilesystem` on real files in a temporary folder made anew for
 * each test. Besides the result, the tests list the folders afterwards, since both functions make
 * files or folders under passing names that must not stay. Only the last test fakes errors, and
 * for that it changes the shared `platformInfo`.
 */
import fsPromises, {
  chmod,
  mkdir,
  mkdtemp,
  readFile,
  readdir,
  rm,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { spyInModules } from '../../../tests/builtin-spies.ts';
import { platformInfo } from '../platform-info.ts';
import { isSameFilesystem, renameReplacing } from './move.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'move-'));
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * The file's content is its own name, so a listing or a read shows where it came from.
 */
async function makeFolder(name: string, file: string): Promise<string> {
  const made = path.join(folder, name);
  await mkdir(made);
  await writeFile(path.join(made, file), file);
  return made;
}

test('a moved folder replaces one that holds files', async () => {
  const source = await makeFolder('source', 'new.txt');
  const destination = await makeFolder('destination', 'old.txt');
  await renameReplacing(source, destination);
  // The plain rename fails on a folder that isn't empty, so the old one is first renamed to
  // `destination.old-…`. Neither that nor the source may remain.
  expect(await readdir(folder)).toEqual(['destination']);
  expect(await readdir(destination)).toEqual(['new.txt']);
});

test('moving a missing folder fails and leaves the destination alone', async () => {
  const destination = await makeFolder('destination', 'old.txt');
  // ENOENT isn't among the codes that mean an obstruction, so the destination isn't even moved
  // aside.
  await expect(renameReplacing(path.join(folder, 'none'), destination)).rejects.toThrow('ENOENT');
  expect(await readdir(destination)).toEqual(['old.txt']);
});

// Root may do everything, so nothing can be locked for it.
test.skipIf(process.platform === 'win32' || process.getuid?.() === 0)(
  'when a file can’t be moved out of its folder, the destination stays as it is',
  async () => {
    const locked = await makeFolder('locked', 'new.txt');
    const destination = path.join(folder, 'old.txt');
    await writeFile(destination, 'old');
    // Without write permission on its folder, a file can't be renamed out of it. EACCES counts as
    // an obstruction, so `old.txt` is moved aside, the second rename fails too, and `old.txt` has
    // to be put back.
    await chmod(locked, 0o500);
    const move = renameReplacing(path.join(locked, 'new.txt'), destination);
    await expect(move).rejects.toThrow('EACCES');
    // Without this, `afterEach` couldn't delete what the folder holds.
    await chmod(locked, 0o700);
    expect(await readFile(destination, 'utf8')).toBe('old');
    expect((await readdir(folder)).sort()).toEqual(['locked', 'old.txt']);
  },
);

test('folders of one volume are recognised and no probe stays, though a scanner looks at it', async () => {
  const [a, b] = [await makeFolder('a', '1'), await makeFolder('b', '2')];
  const held = Object.assign(new Error('In use'), { code: 'EPERM' });
  const { platform } = platformInfo;
  Object.assign(platformInfo, { platform: 'win32' });
  // Only the first call of each fails, and later ones reach the real function. The test passes
  // only if both the rename and the removal are tried again.
  const spies = (['rename', 'rm'] as const).map((name) =>
    vi.spyOn(fsPromises, name).mockRejectedValueOnce(held),
  );
  onTestFinished(() => void Object.assign(platformInfo, { platform }));
  spyInModules(...spies);
  expect(await isSameFilesystem(a, b)).toBe(true);
  expect([await readdir(a), await readdir(b)]).toEqual([['1'], ['2']]);
});
