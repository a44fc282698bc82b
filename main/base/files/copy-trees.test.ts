/*
 * Checks copying and measuring of folder trees on real files in a temporary folder, by what lies
 * at the destination afterwards. Two hooks build the same small source before a test and point the
 * shared `tree` at it. Tests that need another kind of drive or system use `copyToDrive`, whose
 * altered file functions exist only in a second process and can't leak into other tests.
 */
import { execFile } from 'node:child_process';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { copyTrees, measureTrees } from './copy-trees.ts';
import { listFilesRecursive } from './walk.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'trees-'));
  // `to` must be there before a copy starts, since the thread first resolves the real path of the
  // destination's parent.
  for (const name of ['from/inner', 'shared', 'to']) {
    mkdirSync(path.join(folder, name), { recursive: true });
  }
  writeFileSync(path.join(folder, 'from/inner/a'), 'a');
  writeFileSync(path.join(folder, 'shared/b'), 'b');
});
afterEach(() => rmSync(folder, { recursive: true }));

const inside = (name: string) => path.join(folder, name);
const tree = { source: '', destination: '' };
beforeEach(() => Object.assign(tree, { source: inside('from'), destination: inside('to/copy') }));

/** Copies in another process. `change` makes the file system behave there like another kind of drive. */
async function copyToDrive(change: string): Promise<void> {
  // The thread imports functions of `node:fs` by name, and such imports keep the originals until
  // syncBuiltinESMExports passes the changed ones on.
  const preload = `const fs = require('fs'); ${change} require('module').syncBuiltinESMExports();`;
  writeFileSync(inside('drive.cjs'), preload);
  const script = `import { copyTrees } from '${import.meta.resolve('./copy-trees.ts')}';
    await copyTrees([${JSON.stringify(tree)}]);`;
  writeFileSync(inside('copy.mjs'), script);
  // A preload given in NODE_OPTIONS also runs in the worker threads of that process, and the copy
  // happens in one.
  const env = { ...process.env, NODE_OPTIONS: `--require ${inside('drive.cjs')}` };
  // Rejects when the process ends with an error code; the message then includes what it wrote to
  // stderr.
  await promisify(execFile)(process.execPath, [inside('copy.mjs')], { env });
}

it.skipIf(process.platform === 'win32')(
  'a copy that follows links never goes in circles',
  async () => {
    symlinkSync(inside('shared'), inside('from/linked'));
    // When this link is reached, the passed folders are `to`, `from` and `from/inner`, so both it
    // and the next link lead back to one of them and are skipped.
    symlinkSync(inside('from'), inside('from/inner/back'));
    symlinkSync(inside('to'), inside('from/inner/target'));
    symlinkSync(inside('nowhere'), inside('from/lost'));
    await copyTrees([tree], { followLinks: true });
    writeFileSync(inside('to/copy/linked/b'), 'changed');
    expect((await listFilesRecursive(tree.destination)).sort()).toEqual(['inner/a', 'linked/b']);
    expect(readFileSync(inside('shared/b'), 'utf8')).toBe('b');
  },
);

it.skipIf(process.platform === 'win32')('a copy is as large as was measured before', async () => {
  symlinkSync(inside('shared'), inside('from/linked'));
  symlinkSync(inside('from'), inside('from/inner/back'));
  // These 8 bytes count only in the last check, which leaves nothing out: 1 + 8 bytes in two
  // files, plus two links that raise the count to 4 but add no bytes.
  writeFileSync(inside('from/b.lock'), 'left out');
  const options = { leaveOut: /lock/, followLinks: true };
  expect(await measureTrees([tree], options)).toEqual({ files: 2, bytes: 2 });
  expect(await listFilesRecursive(inside('to'))).toEqual([]);
  await copyTrees([tree], options);
  expect(await listFilesRecursive(inside('to'))).toHaveLength(2);
  // Here the links stay links.
  expect(await measureTrees([tree])).toEqual({ files: 4, bytes: 9 });
});

it.skipIf(process.platform === 'win32')(
  'a copy keeps links, and the dates of files and folders',
  async () => {
    symlinkSync('inner/a', inside('from/link'));
    symlinkSync('nowhere', inside('from/lost'));
    const date = new Date('2020-02-02T12:00:00Z');
    // Comes after the links, because making an entry renews the date of its folder. For the same
    // reason the copy dates a folder only after filling it.
    for (const name of ['from/inner/a', 'from/inner', 'from']) utimesSync(inside(name), date, date);
    await copyTrees([tree, { ...tree, destination: inside('to/other'), linkText: 'copy' }]);
    const links = ['copy/link', 'copy/lost', 'other'].map((name) =>
      readlinkSync(inside(`to/${name}`)),
    );
    expect(links).toEqual(['inner/a', 'nowhere', 'copy']);
    for (const name of ['to/copy/inner/a', 'to/copy/inner', 'to/copy']) {
      expect(statSync(inside(name)).mtime).toEqual(date);
    }
  },
);

it.skipIf(process.platform === 'win32')(
  'on a drive without links, a copy holds what they lead to',
  async () => {
    symlinkSync('inner/a', inside('from/link'));
    symlinkSync('inner', inside('from/folder'));
    symlinkSync('nowhere', inside('from/lost'));
    await copyToDrive(`fs.symlinkSync = () => { throw new Error('refused'); };`);
    expect((await listFilesRecursive(tree.destination)).sort()).toEqual([
      'folder/a',
      'inner/a',
      'link',
    ]);
  },
);

it.skipIf(process.platform === 'win32')(
  'on Windows, links to folders stay links, also if their drive is away',
  async () => {
    symlinkSync('inner/a', inside('from/file'));
    symlinkSync('inner', inside('from/folder'));
    symlinkSync('away', inside('from/saves'));
    // Only the copying process takes itself for Windows. There a missing target counts as a
    // folder, so `saves` stays a link while `file` is replaced by its content.
    await copyToDrive(`Object.defineProperty(process, 'platform', { value: 'win32' });`);
    expect(readFileSync(inside('to/copy/file'), 'utf8')).toBe('a');
    const isLink = (name: string) => lstatSync(inside(`to/copy/${name}`)).isSymbolicLink();
    expect(['file', 'folder', 'saves'].map(isLink)).toEqual([false, true, true]);
  },
);

it.runIf(process.platform === 'linux')(
  'files whose names differ only in case all reach a drive that ignores case',
  async () => {
    mkdirSync(inside('from/Inner'));
    writeFileSync(inside('from/Inner/a'), 'other');
    writeFileSync(inside('from/Inner/A'), 'third');
    // Names clash on two levels: `inner` with `Inner`, and in the latter `a` with `A`. Only the
    // part behind `to` is lowered, since the temporary folder's own name may have capitals.
    await copyToDrive(`
      const to = '${inside('to')}';
      const lower = (value) =>
        typeof value === 'string' && value.startsWith(to) ? to + value.slice(to.length).toLowerCase() : value;
      for (const name of ['mkdirSync', 'existsSync', 'copyFileSync', 'utimesSync']) {
        const original = fs[name];
        fs[name] = (...args) => original(...args.map(lower));
      }`);
    const files = await listFilesRecursive(tree.destination);
    const contents = files.map((name) => readFileSync(path.join(tree.destination, name), 'utf8'));
    expect(contents.sort()).toEqual(['a', 'other', 'third']);
  },
);

it.skipIf(process.platform === 'win32')(
  'a copy fails if the drive is away for a moment, and leaves out no file',
  async () => {
    // The source vanishes just before a file is copied and returns once the first check for
    // existence has its answer. That check must be for the parent folder: it finds nothing, and
    // the copy fails. Were the file checked first, the folder would be back for the second check
    // and the file silently skipped.
    const [from, away] = [inside('from'), inside('away')];
    await expect(
      copyToDrive(`
        const { copyFileSync, existsSync, statSync } = fs;
        const comeBack = () => existsSync('${away}') && fs.renameSync('${away}', '${from}');
        fs.copyFileSync = (...args) => {
          fs.renameSync('${from}', '${away}');
          copyFileSync(...args);
        };
        fs.existsSync = (file) => {
          const isThere = existsSync(file);
          comeBack();
          return isThere;
        };
        fs.statSync = (...args) => {
          comeBack();
          return statSync(...args);
        };`),
    ).rejects.toThrow('ENOENT');
  },
);

it('only a copy that follows links takes away the write protection of files', async () => {
  // 0o555 lacks the owner's write bit 0o200; when links are followed, the copy gets 0o555 | 0o200
  // = 0o755.
  chmodSync(inside('from/inner/a'), 0o555);
  await copyTrees([tree]);
  await copyTrees([{ ...tree, destination: inside('to/own') }], { followLinks: true });
  const isProtected = (name: string) => (statSync(inside(name)).mode & 0o200) === 0;
  expect(['from/inner/a', 'to/copy/inner/a', 'to/own/inner/a'].map(isProtected)).toEqual([
    true,
    true,
    false,
  ]);
});

it('a copy that fails gives the error code of the system', async () => {
  const missing = { source: inside('missing'), destination: inside('to/missing') };
  await expect(copyTrees([tree, missing])).rejects.toMatchObject({ code: 'ENOENT' });
  expect(await listFilesRecursive(tree.destination)).toEqual(['inner/a']);
});

it('a copy of a world that breaks off has no level.dat', async () => {
  for (const name of ['level.dat', 'level.dat_old']) writeFileSync(inside(`from/${name}`), '');
  mkdirSync(inside('from/region'));
  // In a folder that exists already, entries keep their names, so `region` runs into the file. The
  // level files are sorted last and never reached.
  mkdirSync(tree.destination);
  // This file is in the way of the folder "region".
  writeFileSync(inside('to/copy/region'), '');
  await expect(copyTrees([tree])).rejects.toMatchObject({ code: 'EEXIST' });
  expect((await listFilesRecursive(tree.destination)).sort()).toEqual(['inner/a', 'region']);
});

it('a copy can be cancelled', async () => {
  const stopping = new AbortController();
  const copying = copyTrees([tree], { signal: stopping.signal });
  // The copy added its listener before it returned its promise. The thread ends with its own error
  // "Cancelled", but the signal's reason takes precedence.
  stopping.abort(new Error('Enough'));
  await expect(copying).rejects.toThrow('Enough');
  expect(await listFilesRecursive(tree.destination)).toEqual([]);
});
