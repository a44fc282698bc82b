/*
 * Runs the folder helpers on a real temporary tree: walking, listing, measuring, clearing
 * leftovers and checking the destination. Each test gets a fresh tree of four files with five
 * bytes each, one of them in a dot folder, and three links at the top.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ensureFreeSpace, ensureWritableFolder, getDiskSpace } from './disk-space.ts';
import { folderSize } from './folder-size.ts';
import { listFilesRecursive, walkDirectory } from './walk.ts';
import { addWhenComplete, clearHiddenLeftovers } from './whole-folders.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'folders-'));
  for (const name of ['a.txt', 'one/b.txt', 'one/two/c.txt', '.dot/d.txt']) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), '12345');
  }
  // The targets are relative to the folder that holds the links. `nowhere` doesn't exist, so one
  // link is broken.
  symlinkSync('one', path.join(folder, 'to-folder'));
  symlinkSync('a.txt', path.join(folder, 'to-file'));
  symlinkSync('nowhere', path.join(folder, 'to-nothing'));
});
afterEach(() => rmSync(folder, { recursive: true }));

// Depth 0 is the folder itself. A link to a file counts as a file, while the linked folder isn't
// entered and the broken link is left out.
test.each([
  [{}, ['a.txt', 'one/b.txt', 'one/two/c.txt', 'to-file']],
  [{ maxDepth: 0 }, ['a.txt', 'to-file']],
  [{ maxDepth: 1, skipDotDirs: false }, ['.dot/d.txt', 'a.txt', 'one/b.txt', 'to-file']],
])('a walk with the options %j finds the right files', async (options, files) => {
  expect((await walkDirectory(folder, options)).sort()).toEqual(files);
});

test('a walk tells what it could not read and when it stopped', async () => {
  const warnings: string[] = [];
  const onWarn = (message: string): number => warnings.push(message);
  const missing = path.join(folder, 'missing');
  expect(await walkDirectory(missing, { onWarn })).toEqual([]);
  // The top level alone has six entries, so a limit of 2 must stop the walk early.
  await walkDirectory(folder, { onWarn, maxEntries: 2 });
  expect(warnings).toEqual([
    `Failed to read ${missing}:`,
    `Stopped walking ${folder} after 2 entries`,
  ]);
});

// Unlike the walk with its default options, this list includes dot folders and leaves out links to
// files.
test('all files are listed at any depth', async () => {
  const files = ['.dot/d.txt', 'a.txt', 'one/b.txt', 'one/two/c.txt'];
  expect((await listFilesRecursive(folder)).sort()).toEqual(files);
  expect(await listFilesRecursive(path.join(folder, 'missing'))).toEqual([]);
});

test('sizes count each file once, whatever links lead to it', async () => {
  expect(await folderSize(folder)).toBe(20);
  // Makes 120 folders and 120 files of one byte, 60 each in `many/0` and `many/1`. Both numbers
  // exceed the 50 queries that run at once, so a group that got lost would change the sum of 20 +
  // 120.
  for (let n = 0; n < 120; n++) {
    mkdirSync(path.join(folder, `many/${n}`), { recursive: true });
    writeFileSync(path.join(folder, `many/${n % 2}/${n}`), 'x');
  }
  expect(await folderSize(folder)).toBe(140);
  // The signal is checked before each group of files is measured, so nothing has been added yet.
  expect(await folderSize(folder, AbortSignal.abort())).toBe(0);
  expect(await folderSize(path.join(folder, 'missing'))).toBe(0);
});

// The clearing runs inside `make`, when the new folder exists but isn't complete yet.
test('clearing leftovers spares a folder that is still being made', async () => {
  const make = async (place: string): Promise<void> => {
    mkdirSync(place);
    await clearHiddenLeftovers(folder);
  };
  const place = await addWhenComplete(folder, () => 'new', make);
  expect(lstatSync(place).isDirectory()).toBe(true);
});

test('what another launcher makes in a shared folder stays for a day', async () => {
  const names = ['.deleted-00000000', '.unfinished-00000000'];
  for (const name of names) mkdirSync(path.join(folder, name));
  const isThere = (name: string): boolean => existsSync(path.join(folder, name));
  await clearHiddenLeftovers(folder);
  expect(names.every(isThere)).toBe(true);
  // Moves the clock 25 hours ahead, just past the day of grace. Only `Date` is faked, so real
  // timers go on working.
  vi.useFakeTimers({ now: Date.now() + 25 * 60 * 60 * 1000, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  await clearHiddenLeftovers(folder);
  expect(names.some(isThere)).toBe(false);
});

test('a drive without enough space is refused, and so is a file in place of a folder', async () => {
  expect((await getDiskSpace(folder)).freeBytes).toBeGreaterThan(0);
  // Zeros mean that the size is unknown, and `ensureFreeSpace` lets such a folder pass.
  expect(await getDiskSpace(path.join(folder, 'missing'))).toEqual({ totalBytes: 0, freeBytes: 0 });
  await ensureFreeSpace(folder, 1);
  await expect(ensureFreeSpace(folder, 1e18)).rejects.toThrow(
    /^Not enough free space at the destination\. Need 1000000\.0 TB, have [\d.]+ [KMGT]B\.$/,
  );
  ensureWritableFolder(folder);
  const file = path.join(folder, 'a.txt');
  expect(() => ensureWritableFolder(file)).toThrow(
    `The destination folder is not writable: ${file}`,
  );
  expect(lstatSync(file).size).toBe(5);
});
