/*
 * Runs the listing, copying, moving and deleting of worlds against real folders on disk and then
 * reads those folders back. A fake registry maps a few instance ids to folders under one root,
 * which is made before each test and deleted after it. Worlds are plain folders with short texts
 * as their files, unless a test needs a readable "level.dat". Races are staged by starting a
 * transfer without awaiting it, then waiting for a sign of it on disk before acting; the promise
 * is awaited last.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { writeLevelDat } from '../../../tests/nbt.ts';
import { openWorld } from '../../../tests/open-world.ts';
import { TINY_PICTURE, TINY_PICTURE_URL } from '../../../tests/tiny-picture.ts';
import { until } from '../../../tests/until.ts';
import { hiddenName, isHidden } from '../../base/files/whole-folders.ts';
import { platformInfo } from '../../base/platform-info.ts';
import {
  isAnyInstanceLocked,
  withArrivalsLock,
  withContentLock,
} from '../../core/instance-lock.ts';
import { INSTANCES_DIR } from '../../core/paths.ts';
import { provideInstances, type Instances } from '../../core/registry.ts';
import { loadContentManifest, saveContentManifest } from '../manager/content-manifest.ts';
import { copyWorld, deleteWorld, listWorlds, moveWorld } from './instance-worlds.ts';

const root = INSTANCES_DIR;

beforeEach(() => {
  mkdirSync(root, { recursive: true });
  // The cast hides that only three methods exist. Code under test that calls another method of the
  // registry fails here until the fake gets it too.
  const instances: Partial<Instances> = {
    getInstance: (id) => {
      // Ids outside this list count as unknown instances even if they have a folder, which the
      // tests use for "none" and "elsewhere".
      if (!['one', 'two', 'three', 'renamed'].includes(id)) return null;
      // An instance that was played but has no folder is reported as missing its folder. Without
      // this time, "renamed" would look just like "two" before its first world.
      const lastPlayed = id === 'renamed' ? '2026-01-01T00:00:00.000Z' : undefined;
      return { id, directory: path.join(root, id), lastPlayed } as InstanceRecord;
    },
    // Manifests lie beside the instance folders, so the cleanup after each test removes them too.
    getManifestPath: (id) => path.join(root, `${id}.json`),
    ensureManifestsDirectory: () => root,
  };
  provideInstances(() => instances as Instances);
});
afterEach(() => rmSync(root, { recursive: true }));

const savesOf = (id: string) => path.join(root, id, 'saves');

/** Bytes of "level.dat" and other files. */
function addWorld(id: string, name: string, files: Record<string, string | Buffer>): void {
  // The name may contain a slash, which makes nested folders. Adding a world that exists
  // overwrites the given files and keeps the rest.
  const folder = path.join(savesOf(id), name);
  mkdirSync(folder, { recursive: true });
  for (const [file, content] of Object.entries(files))
    writeFileSync(path.join(folder, file), content);
}

/**
 * Makes 301 files with "level.dat", enough that a copy is still under way when the next step of a
 * test runs.
 */
const LARGE_WORLD = {
  'level.dat': 'mine',
  ...Object.fromEntries(Array.from({ length: 300 }, (_, n) => [`${n}.mca`, 'built'])),
};

test('worlds are listed with what the game knows of them, the last played first', async () => {
  const played = writeLevelDat({
    LevelName: 'Déjà vu 🌍',
    LastPlayed: 1_700_000_000_000n,
    GameType: 3,
    hardcore: true,
  });
  addWorld('one', 'Played', { 'level.dat': played, 'icon.png': TINY_PICTURE });
  addWorld('one', 'Damaged', { 'level.dat': 'damaged' });
  // Since 26.1, the game keeps "hardcore" one level deeper.
  const odd = { GameType: 7, LastPlayed: 2n ** 62n, difficulty_settings: { hardcore: true } };
  addWorld('one', 'Odd', { 'level.dat': writeLevelDat(odd) });
  // Set after the files are written, since adding a file renews the folder's time. In seconds,
  // 1,800,000,000 is later than the 1,700,000,000,000 ms of "Played", and 1000 is far earlier,
  // hence the order Damaged, Played, Odd.
  utimesSync(path.join(savesOf('one'), 'Damaged'), 0, 1_800_000_000);
  utimesSync(path.join(savesOf('one'), 'Odd'), 0, 1000);
  // Neither this empty folder nor the plain file below may show up in the list.
  mkdirSync(path.join(savesOf('one'), 'no world'));
  writeFileSync(path.join(savesOf('one'), 'file'), '');
  const world = { contentType: 'world', filename: 'Odd', projectId: '42', filePath: 'saves/Odd' };
  saveContentManifest('one', {
    schemaVersion: 1,
    content: [{ ...world, fileHash: {} } as ContentItem],
  });

  // What is reported when "level.dat" can't be read. "Odd" shares all of it but "hardcore".
  const unknown = { levelName: '', lastPlayedMs: 0, gameMode: 'survival', hardcore: false };
  expect(await listWorlds('one')).toEqual([
    {
      ...unknown,
      folderName: 'Damaged',
      sizeBytes: 7,
      modifiedAt: '2027-01-15T08:00:00.000Z',
      locked: false,
      fromCurseforge: false,
    },
    expect.objectContaining({
      folderName: 'Played',
      levelName: 'Déjà vu 🌍',
      lastPlayedMs: 1_700_000_000_000,
      gameMode: 'spectator',
      hardcore: true,
      iconDataUrl: TINY_PICTURE_URL,
      sizeBytes: played.length + TINY_PICTURE.length,
    }),
    expect.objectContaining({
      ...unknown,
      folderName: 'Odd',
      hardcore: true,
      fromCurseforge: true,
      projectId: '42',
    }),
  ]);
  // "two" is known but has no saves folder yet, while "none" is no instance at all. Both give an
  // empty list rather than an error.
  expect(await listWorlds('two')).toEqual([]);
  expect(await listWorlds('none')).toEqual([]);

  // A world can be deleted while content is downloaded.
  await withArrivalsLock('one', async () =>
    expect(await deleteWorld('one', 'Odd')).toEqual({ success: true }),
  );
  // Deleting the world also took its entry out of the manifest, where it was the only one.
  expect(loadContentManifest('one').content).toEqual([]);
});

test('a world whose last save broke off is listed with what the save before it says', async () => {
  const saved = writeLevelDat({ LevelName: 'Harbour', LastPlayed: 1000n });
  addWorld('one', 'Broken off', { 'level.dat_old': saved });
  addWorld('one', 'Damaged', { 'level.dat': 'damaged', 'level.dat_old': saved });
  const known = { levelName: 'Harbour', lastPlayedMs: 1000 };
  expect(await listWorlds('one')).toMatchObject([known, known]);
});

test('copies and moves never touch a world that is there', async () => {
  addWorld('one', 'World', { 'level.dat': 'mine', 'session.lock': '' });
  // With these two names taken, the copy becomes "World (3)" and the later move "World (4)".
  for (const name of ['World', 'World (2)']) addWorld('two', name, { 'level.dat': 'theirs' });

  const copied = { success: true, newFolderName: 'World (3)' };
  expect(await copyWorld('one', 'World', 'two')).toEqual(copied);
  // "session.lock" belongs to the game's hold on the original, and is left out of the copy.
  expect(readdirSync(path.join(savesOf('two'), 'World (3)'))).toEqual(['level.dat']);
  expect(await copyWorld('one', 'World', 'one')).toMatchObject({ newFolderName: 'World (2)' });

  // A move within one instance ends early and keeps the name. Otherwise the world would find its
  // own name taken and be renumbered.
  expect(await moveWorld('one', 'World', 'one')).toEqual({ success: true, newFolderName: 'World' });
  expect(await moveWorld('one', 'World', 'two')).toMatchObject({ newFolderName: 'World (4)' });
  expect(readdirSync(savesOf('one'))).toEqual(['World (2)']);
  const contents = readdirSync(savesOf('two')).map((name) =>
    readFileSync(path.join(savesOf('two'), name, 'level.dat'), 'utf8'),
  );
  expect(contents).toEqual(['theirs', 'theirs', 'mine', 'mine']);
});

test.runIf(platformInfo.isLinux)('an open world is neither moved nor deleted', async () => {
  addWorld('one', 'World', { 'level.dat': 'mine', 'session.lock': '' });
  const close = await openWorld(path.join(savesOf('one'), 'World'));
  try {
    const refusal = { success: false, error: expect.stringContaining('open in Minecraft') };
    expect(await moveWorld('one', 'World', 'two')).toMatchObject(refusal);
    expect(await deleteWorld('one', 'World')).toMatchObject(refusal);
    // Both files are still there, so neither refusal came after a part had been removed.
    expect(readdirSync(path.join(savesOf('one'), 'World'))).toHaveLength(2);
  } finally {
    await close();
  }
});

test('a copy of a world is complete although the original is deleted meanwhile', async () => {
  addWorld('one', 'World', LARGE_WORLD);
  const copying = copyWorld('one', 'World', 'two');
  await withContentLock('one', () => expect(isAnyInstanceLocked()).toBe(true));
  // The copy has started but isn't visible under its final name, which it gets only when complete.
  expect(existsSync(path.join(savesOf('two'), 'World'))).toBe(false);
  expect(await deleteWorld('one', 'World')).toEqual({ success: true });
  expect(await copying).toEqual({ success: true, newFolderName: 'World' });
  expect(readdirSync(path.join(savesOf('two'), 'World'))).toHaveLength(301);
  expect(readdirSync(savesOf('one'))).toEqual([]);
});

describe('instances that share worlds by a link', () => {
  const link = (target: string, place: string): void => {
    mkdirSync(path.dirname(place), { recursive: true });
    // "junction" matters only on Windows, where such links to folders need no special rights.
    // Other systems ignore it.
    symlinkSync(target, place, 'junction');
  };

  test.each(['', 'World'])('saves/%s: the copy of a deleted world is complete', async (shared) => {
    addWorld('one', 'World', LARGE_WORLD);
    link(path.join(savesOf('one'), shared), path.join(savesOf('two'), shared));
    // The copy names "two" and "three" but the deletion names "one", although both reach the same
    // files. Locks taken for the named instances alone would not keep them apart.
    const copying = copyWorld('two', 'World', 'three');
    // The saves folder of "three" is made after the check that the world exists. Deleting before
    // that could make the copy answer "World not found".
    await until(() => expect(existsSync(savesOf('three'))).toBe(true));
    expect(await deleteWorld('one', 'World')).toEqual({ success: true });
    expect(await copying).toEqual({ success: true, newFolderName: 'World' });
    expect(readdirSync(path.join(savesOf('three'), 'World'))).toHaveLength(301);
  });

  test('all worlds: moving them from one to the other loses none, even both ways at once', async () => {
    for (const name of ['World', 'Other']) addWorld('one', name, { 'level.dat': name });
    link(savesOf('one'), savesOf('two'));
    // Both moves find that source and target are the same real folder and leave the world alone.
    // Renaming instead would give "World (2)".
    const moves = [moveWorld('one', 'World', 'two'), moveWorld('two', 'Other', 'one')];
    expect(await Promise.all(moves)).toEqual([
      { success: true, newFolderName: 'World' },
      { success: true, newFolderName: 'Other' },
    ]);
    expect(readdirSync(savesOf('one')).sort()).toEqual(['Other', 'World']);
  });

  test('all worlds: one that is still being copied is not listed', async () => {
    addWorld('three', 'World', LARGE_WORLD);
    mkdirSync(savesOf('one'), { recursive: true });
    link(savesOf('one'), savesOf('two'));
    const copying = copyWorld('three', 'World', 'one');
    // The one entry is the hidden folder that the copy is being built in.
    await until(() => expect(readdirSync(savesOf('one'))).toHaveLength(1));
    // Seeing a hidden folder, the listing also starts to clear leftovers. The running copy must
    // survive that, as the next lines check.
    expect(await listWorlds('two')).toEqual([]);
    expect(await copying).toEqual({ success: true, newFolderName: 'World' });
    expect(readdirSync(path.join(savesOf('two'), 'World'))).toHaveLength(301);
  });
});

test('a linked world is listed, moved and deleted without touching the folder behind the link', async () => {
  addWorld('elsewhere', 'World', { 'level.dat': 'mine' });
  mkdirSync(savesOf('one'), { recursive: true });
  symlinkSync('../../elsewhere/saves/World', path.join(savesOf('one'), 'Linked'), 'junction');
  // Lies deeper than the worlds of the first instance, so the text of the link would lead nowhere.
  mkdirSync(path.join(root, 'shared/worlds/two'), { recursive: true });
  mkdirSync(path.join(root, 'two'));
  symlinkSync(path.join(root, 'shared/worlds/two'), savesOf('two'), 'junction');
  expect(await listWorlds('one')).toMatchObject([{ folderName: 'Linked', sizeBytes: 4 }]);
  // Moved as it is, the relative link would be resolved from "shared/worlds/two" and point into
  // "shared/elsewhere", which doesn't exist. The world is therefore copied as a folder, and only
  // the link is removed.
  expect(await moveWorld('one', 'Linked', 'two')).toMatchObject({ success: true });
  expect(await listWorlds('one')).toEqual([]);
  expect(await listWorlds('two')).toMatchObject([{ folderName: 'Linked', sizeBytes: 4 }]);
  expect(await deleteWorld('two', 'Linked')).toEqual({ success: true });
  expect(await listWorlds('two')).toEqual([]);
  expect(readdirSync(path.join(savesOf('elsewhere'), 'World'))).toEqual(['level.dat']);
});

test('a copy shares nothing with its original, whatever links that has', async () => {
  addWorld('one', 'World', { 'level.dat': 'mine' });
  mkdirSync(path.join(root, 'elsewhere'));
  writeFileSync(path.join(root, 'elsewhere/r.mca'), 'mine');
  // The target is absolute, so a link copied as a link would still work, and the write to the copy
  // below would change the original.
  symlinkSync(path.join(root, 'elsewhere'), path.join(savesOf('one'), 'World/region'), 'junction');
  await copyWorld('one', 'World', 'two');
  writeFileSync(path.join(savesOf('two'), 'World/region/r.mca'), 'changed');
  expect(readFileSync(path.join(root, 'elsewhere/r.mca'), 'utf8')).toBe('mine');
});

test('what a killed program left of a world is cleared, and never listed', async () => {
  addWorld('one', `${hiddenName('', 'unfinished')}/new`, { 'level.dat': 'half' });
  addWorld('one', hiddenName('', 'deleted'), { 'level.dat': 'half' });
  // These names only resemble the hidden ones and belong to the player, so they must be listed and
  // kept. They are already in sorted order for the comparisons.
  const own = ['.deleted-scenes', '.unfinished-business', 'World'];
  for (const name of own) addWorld('one', name, { 'level.dat': 'mine' });
  const listed = (await listWorlds('one')).map(({ folderName }) => folderName);
  expect(listed.sort()).toEqual(own);
  // The listing doesn't wait for the clearing it starts, so the result has to be polled.
  await until(() => expect(readdirSync(savesOf('one')).sort()).toEqual(own));
});

test('a copy of a world that was opened meanwhile stays, but the player is told', async () => {
  // The timer started next reads this folder at once and would throw if it were missing.
  mkdirSync(savesOf('two'), { recursive: true });
  playDuringTransfer('World', 'two');
  expect(await copyWorld('one', 'World', 'two')).toEqual({
    success: false,
    error: expect.any(String),
    code: 'WORLD_PLAYED',
    newFolderName: 'World',
  });
  expect(readdirSync(path.join(savesOf('two'), 'World'))).toEqual(['level.dat']);
});

test.runIf(platformInfo.isLinux)('an open world is copied without a word', async () => {
  mkdirSync(savesOf('two'), { recursive: true });
  // Has to come before the world is opened, because it creates the world. A world already open at
  // the start is exempt from the comparison of opening times, so this second opening brings no
  // warning.
  playDuringTransfer('World', 'two');
  const close = await openWorld(path.join(savesOf('one'), 'World'));
  try {
    expect(await copyWorld('one', 'World', 'two')).toMatchObject({ success: true });
  } finally {
    await close();
  }
});

/** Adds a world that the game opens and closes before its copy in the other instance is complete. */
function playDuringTransfer(name: string, toId: string): void {
  addWorld('one', name, { 'level.dat': 'old', 'session.lock': '' });
  // Drives count time in steps: without this, both openings of the world could get the same time.
  utimesSync(path.join(savesOf('one'), name, 'session.lock'), 0, 0);
  // A hidden entry in the target shows that the copy has begun. Rewriting "session.lock" then
  // gives it a new time, as an opening by the game would.
  const playing = setInterval(() => {
    if (!readdirSync(savesOf(toId)).some(isHidden)) return;
    clearInterval(playing);
    addWorld('one', name, { 'level.dat': 'new', 'session.lock': '' });
  }, 1);
  // Stops the timer even if no copy ever showed up, so that it can't write into a later test.
  onTestFinished(() => clearInterval(playing));
}

/** Another file system, with the worlds of instance "two". */
function makeVolume(): string {
  // "/dev/shm" is a file system in memory, so renaming a world into it from a disk fails with
  // EXDEV and the move must copy and delete instead.
  const volume = mkdtempSync('/dev/shm/worlds-');
  // "force" is needed because one test removes the volume itself.
  onTestFinished(() => rmSync(volume, { recursive: true, force: true }));
  mkdirSync(path.join(root, 'two'));
  symlinkSync(volume, savesOf('two'));
  return volume;
}

test.runIf(existsSync('/dev/shm'))('a world moves to another volume unless played', async () => {
  const volume = makeVolume();
  addWorld('one', 'World', { 'level.dat': 'mine' });
  expect(await moveWorld('one', 'World', 'two')).toMatchObject({ success: true });
  expect(readFileSync(path.join(volume, 'World/level.dat'), 'utf8')).toBe('mine');
  expect(readdirSync(savesOf('one'))).toEqual([]);

  playDuringTransfer('Played', 'two');
  const moved = await moveWorld('one', 'Played', 'two');
  expect(moved).toMatchObject({
    newFolderName: 'Played',
    error: expect.stringContaining('played meanwhile'),
  });
  // The source stays with what was played last, while the target keeps a copy that may be older.
  expect(readFileSync(path.join(savesOf('one'), 'Played/level.dat'), 'utf8')).toBe('new');
});

test.runIf(existsSync('/dev/shm'))(
  'a world stays if one of its files can’t be copied',
  async () => {
    const volume = makeVolume();
    addWorld('one', 'World', { 'level.dat': 'mine' });
    // No UTF-8, as old archives on Linux have it.
    writeFileSync(Buffer.from(path.join(savesOf('one'), 'World/M\u00fasica'), 'latin1'), 'mine');
    expect(await moveWorld('one', 'World', 'two')).toMatchObject({
      success: false,
      error: expect.stringContaining('World/M\ufffdsica'),
    });
    // The refusal comes before anything is copied, so the volume is empty, without even a hidden
    // folder.
    expect([readdirSync(savesOf('one')), readdirSync(volume)]).toEqual([['World'], []]);
  },
);

test.runIf(existsSync('/dev/shm'))('a world stays if the drive it moves to is lost', async () => {
  const volume = makeVolume();
  addWorld('one', 'World', { 'level.dat': 'mine' });
  const unplugging = setInterval(() => {
    // The world gets this name only once its copy is complete, so the drive vanishes after the
    // copying but before the source may be deleted.
    if (existsSync(path.join(volume, 'World'))) rmSync(volume, { recursive: true });
  }, 1);
  const moved = await moveWorld('one', 'World', 'two');
  clearInterval(unplugging);
  expect(moved).toMatchObject({ success: false });
  expect(readFileSync(path.join(savesOf('one'), 'World/level.dat'), 'utf8')).toBe('mine');
});

test.each([
  ['one', '../one', 'two', 'Invalid world folder name'],
  ['one', 'World', 'none', 'Instance not found'],
  ['one', 'World', 'two', 'World not found'],
  ['one', 'World', 'renamed', expect.stringContaining('gone'), 'INSTANCE_FOLDER_MISSING'],
])('transfers from %s, "%s" to %s fail: %s', async (from, name, to, error, code?: string) => {
  // Only "one" gets a folder, and no worlds. "two" thus passes as an instance never played and
  // fails on the missing world, while "renamed" fails earlier.
  mkdirSync(path.join(root, 'one'));
  for (const change of [copyWorld, moveWorld]) {
    // Rows without a code pass undefined, which toEqual treats like an absent property.
    expect(await change(from, name, to)).toEqual({ success: false, error, code });
  }
});
