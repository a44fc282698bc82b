/*
 * Tests how world folders get their names, how a downloaded archive becomes a world, and how a
 * world is deleted or kept while it is open. The tests work on real files: before each one, a new
 * temporary folder is made and the shared paths of the saves folder and the archive are set.
 * Archives are built from lists of file names, installed, and judged by what is then on the disk.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { openWorld } from '../../../tests/open-world.ts';
import { zip } from '../../../tests/services/archives.ts';
import { listFilesRecursive } from '../../base/files/walk.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { installWorldArchive } from './world-archive.ts';
import { deleteWorldFolder, isWorldLocked } from './world-folders.ts';
import {
  freeWorldFolderName,
  isInvalidWorldFolderName,
  sanitizeWorldFolderName,
  uniqueWorldFolderName,
} from './world-names.ts';

let saves: string;
let archive: string;

// Neither path exists yet. Installing creates the saves folder itself, and tests that need worlds
// there create it with them.
beforeEach(() => {
  const folder = mkdtempSync(path.join(tmpdir(), 'worlds-'));
  saves = path.join(folder, 'saves');
  archive = path.join(folder, 'world.zip');
});
afterEach(() => rmSync(path.dirname(saves), { recursive: true }));

describe('names', () => {
  // The order of the steps shows in the results. The tab is taken out before the spaces around it
  // are joined. The last name has 241 characters and is cut to 240, which end in a space, so 239
  // remain.
  test.each([
    ['My: World?', 'My World'],
    ['  a \t b  ', 'a b'],
    ['con.old', '_con.old'],
    ['St. Petersburg...', 'St. Petersburg'],
    ['世界 🌍', '世界 🌍'],
    ['..', ''],
    ['<|>', ''],
    [`${'x'.repeat(239)} y`, 'x'.repeat(239)],
  ])('%s becomes "%s"', (name, expected) => {
    expect(sanitizeWorldFolderName(name)).toBe(expected);
  });

  test.each(['', '.', '..', 'a/b', '..\\b', 'a\0'])('%j is no folder of a world', (name) => {
    expect(isInvalidWorldFolderName(name)).toBe(true);
    expect(isInvalidWorldFolderName('New world...')).toBe(false);
  });

  test('that are taken get a number', () => {
    for (const name of ['World', 'World (2)'])
      mkdirSync(path.join(saves, name), { recursive: true });
    expect(uniqueWorldFolderName(saves, 'World')).toBe('World (3)');
    expect(freeWorldFolderName(saves, 'Other')).toBe('Other');
  });
});

describe('an archive', () => {
  // Each file holds five bytes, which the expected size below counts on. A name with a slash at
  // its end becomes an empty entry.
  const install = async (names: string[], projectName = 'sky-block') => {
    const contents = names.map((name) => [name, name.endsWith('/') ? '' : 'five!']);
    writeFileSync(archive, await zip(Object.fromEntries(contents)));
    return installWorldArchive(archive, saves, projectName);
  };

  // Only level files decide: the note and the "__MACOSX" folder hold none, so they don't count as
  // further worlds. Two level files in one folder count once, and of worlds at depths 1 and 2 the
  // upper one is taken.
  test.each([
    ['its one folder', ['My World.../level.dat', 'My World.../region/r.mca'], 'My World'],
    ['the project, without a folder', ['level.dat', 'region/r.mca', 'data/x.dat'], 'sky-block'],
    ['its folder beside a note', ['A/level.dat', 'A/level.dat_old', 'Read me.txt'], 'A'],
    ['its folder, packed on a Mac', ['My World/level.dat', '__MACOSX/My World/._x'], 'My World'],
    ['a folder further down', ['Map v1.2/My World/level.dat', 'Map v1.2/Read me'], 'My World'],
    ['the topmost world', ['My World/level.dat', 'My World/backup/level.dat'], 'My World'],
    ['its folder, when the last save broke off', ['My World/level.dat_old'], 'My World'],
    ['the project, when its folder has no usable name', ['.../level.dat'], 'sky-block'],
  ])('is named after %s', async (_what, names, folderName) => {
    expect(await install(names)).toMatchObject({ folderName });
    expect(readdirSync(saves)).toEqual([folderName]);
    expect(readdirSync(path.join(saves, folderName))).toContain(path.posix.basename(names[0]!));
    expect(existsSync(archive)).toBe(false);
  });

  test('leaves a world of that name alone', async () => {
    mkdirSync(path.join(saves, 'World'), { recursive: true });
    expect(await install(['World/level.dat'])).toEqual({ folderName: 'World (2)', totalSize: 5 });
    expect(readdirSync(path.join(saves, 'World'))).toEqual([]);
    // Neither the folder "..." nor the project "?" leaves a usable name, so the last resort is
    // taken.
    expect(await install(['.../level.dat'], '?')).toMatchObject({ folderName: 'world' });
  });

  test.each([
    [[], 'World archive is empty'],
    [['a/region/r.mca', 'b'], 'World archive holds no world'],
    [['a/level.dat', 'b/level.dat', 'c'], 'World archive has multiple top-level directories: a, b'],
  ])('with %j is refused', async (names, message) => {
    await expect(install(names)).rejects.toThrow(message);
    // The folder can be listed because it is created before the archive is looked at.
    expect(readdirSync(saves)).toEqual([]);
  });

  test('that is damaged leaves nothing', async () => {
    const bytes = await zip({ 'World/level.dat': 'fine', 'World/region': 'x'.repeat(9999) });
    // Overwrites everything from behind the 12 characters of the entry's name up to the central
    // directory. The entries can still be listed, so the failure comes only while unpacking.
    bytes.fill(0xff, bytes.indexOf('World/region') + 12, bytes.indexOf('PK\x01\x02'));
    writeFileSync(archive, bytes);
    await expect(installWorldArchive(archive, saves, '')).rejects.toThrow();
    expect(readdirSync(saves)).toEqual([]);
    expect(existsSync(archive)).toBe(true);
  });
});

describe('a world', () => {
  const world = () => path.join(saves, 'World');
  beforeEach(() => {
    mkdirSync(path.join(world(), 'region'), { recursive: true });
    for (const name of ['session.lock', 'region/r.mca'])
      writeFileSync(path.join(world(), name), '');
  });

  test('is deleted as a whole', async () => {
    expect(await isWorldLocked(world())).toBe(false);
    await deleteWorldFolder(world());
    // The second call finds no folder and must still succeed: a missing lock file counts as not
    // locked.
    await deleteWorldFolder(world());
    expect(readdirSync(saves)).toEqual([]);
  });

  // Root may write to every file.
  test.skipIf(process.getuid?.() === 0)('can be deleted though it is write-protected', async () => {
    // The lock file can now only be read. If it were opened for writing, the refusal would look
    // like the game's lock.
    chmodSync(path.join(world(), 'session.lock'), 0o400);
    await deleteWorldFolder(world());
    expect(readdirSync(saves)).toEqual([]);
  });

  test.runIf(platformInfo.isLinux)('stays whole while the game has it open', async () => {
    const close = await openWorld(world());
    try {
      expect(await isWorldLocked(world())).toBe(true);
      await expect(deleteWorldFolder(world())).rejects.toThrow('currently open in Minecraft');
      // Both files are still there, so the refusal came before anything was removed.
      expect(await listFilesRecursive(world())).toHaveLength(2);
    } finally {
      await close();
    }
    expect(await isWorldLocked(world())).toBe(false);
  });
});
