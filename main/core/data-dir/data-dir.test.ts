/*
 * Tests moving the launcher's data folder, on real folders that are made for each test and deleted
 * afterwards. The parts follow the path of a move: its single steps, then the start that carries
 * out or resumes what the boot record says, and last the request that queues a change. The record
 * in `bootFile` ties the latter two together, as `changeDataDir` writes it and `DataDirStartup`
 * acts on it. Failures are provoked through the file system, with files in the way, renamed
 * folders and failing writes. Tests that need a second volume or a full disk depend on what the
 * system offers.
 */
import { execFileSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { DataDirMigrationStatus } from '../../../bridge/records/storage.ts';
import { whenFlushFails } from '../../../tests/failing-flush.ts';
import { openPage } from '../../../tests/page.ts';
import { until } from '../../../tests/until.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { isAnyInstanceLocked } from '../instance-lock.ts';
import { readBootConfig, writeBootConfig } from './boot-config.ts';
import { changeDataDir } from './change.ts';
import { isLibrary } from './data-folder.ts';
import { leaveSource, moveDataDirEntries } from './move-entries.ts';
import { mendLinks } from './moved-links.ts';
import { isReadableName } from './readable-name.ts';
import { DataDirStartup } from './startup.ts';

/** A folder in memory is another volume than one on the disk. */
const MEMORY = '/dev/shm';
/**
 * The temporary folder may itself lie in memory. Only different device numbers prove that there
 * are two volumes.
 */
const hasOtherVolume = existsSync(MEMORY) && statSync(MEMORY).dev !== statSync(tmpdir()).dev;

let home: string;
/**
 * The same folder as `home` where there is no second volume. The clean-up then deletes it twice,
 * which `force` permits.
 */
let otherVolume: string;
let bootFile: string;
let old: string;
beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'data-dir-'));
  otherVolume = hasOtherVolume ? mkdtempSync(path.join(MEMORY, 'data-dir-')) : home;
  bootFile = path.join(home, 'boot.json');
  old = path.join(home, 'old');
  fill(old, { 'instances.json': 'list', 'instances/a/world': 'mine', 'note.txt': 'stays' });
  mkdirSync(path.join(old, 'instances/empty'));
  // The text counts from the link's own folder, so it leads to `instances/a` wherever `instances`
  // lies.
  symlinkSync('a', path.join(old, 'instances/link'));
  setPlatform(new RecordingPlatform());
});
afterEach(() => {
  for (const folder of [home, otherVolume]) rmSync(folder, { recursive: true, force: true });
});

/**
 * Names are paths relative to `folder`. Missing parents are made, and files that exist are
 * overwritten.
 */
function fill(folder: string, files: Record<string, string>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
}

/**
 * Writing to this device fails with `ENOSPC`, the error of a full disk.
 */
const hasFullDisk = existsSync('/dev/full');
/** Makes the next attempt to write the record fail. */
const fillDisk = (): void => symlinkSync('/dev/full', `${bootFile}.tmp`);

const read = (...parts: string[]): string => readFileSync(path.join(...parts), 'utf8');
/**
 * Sorted, because the order of a listing depends on the file system. Names with a leading dot come
 * before letters, so `.tarnwick` stands first in the lists below.
 */
const list = (folder: string): string[] => readdirSync(folder).sort();

/**
 * Functions, because this table is built before `beforeEach` has set `home`.
 */
const targets: [string, () => string][] = [['on one volume', () => path.join(home, 'new/data')]];
if (hasOtherVolume) targets.push(['to another volume', () => path.join(otherVolume, 'new')]);

describe.each(targets)('a move %s', (_name, chooseTarget) => {
  let target: string;
  // Runs the three steps of a move in their order: entries, links, old folder. If the first one
  // rejects, the others don't run, and nothing is cleared. By default everything but `note.txt`
  // counts as data.
  const move = async (
    isMoved = (name: string) => name !== 'note.txt',
    noteArrival = async () => {},
  ) => {
    const folders = { source: old, target, isMoved };
    await moveDataDirEntries({ ...folders, onProgress: () => {}, noteArrival });
    await mendLinks(target, folders);
    await leaveSource(folders);
  };

  beforeEach(() => {
    target = chooseTarget();
    mkdirSync(target, { recursive: true });
  });

  test('takes the data along and leaves the rest', async () => {
    await move();
    expect(list(old)).toEqual(['note.txt']);
    expect(list(target)).toEqual(['instances', 'instances.json']);
    expect(list(path.join(target, 'instances'))).toEqual(['a', 'empty', 'link']);
    // Reads through the link, so this also shows that it leads to the moved `a`.
    expect(read(target, 'instances/link/world')).toBe('mine');
  });

  test('keeps links leading where they led, also when it goes on after it was killed', async () => {
    const own = path.join(old, 'instances/a');
    fill(home, { 'shared/pack': 'shared' });
    fill(old, { 'instances/b/mods/mod': 'mod' });
    // By name of the link: its text, and what is read through it. Relative texts count from
    // `old/instances/a`, so `../../../shared` is `shared` in `home`. `around` leaves the old
    // folder and enters it again by name, so its text would be wrong after the move. `staying`
    // must still lead to the old folder, since `note.txt` isn't moved, while `top` must lead to
    // the new one.
    const links: Record<string, [text: string, file: string]> = {
      absolute: [path.join(old, 'instances/b/mods'), 'mod'],
      relative: ['../b/mods', 'mod'],
      around: ['../../../old/instances/b/mods', 'mod'],
      leading: ['absolute', 'mod'],
      outside: ['../../../shared', 'pack'],
      'outside-absolute': [path.join(home, 'shared'), 'pack'],
      staying: ['../../note.txt', ''],
      top: ['../..', 'instances/b/mods/mod'],
    };
    for (const [name, [text]] of Object.entries(links)) symlinkSync(text, path.join(own, name));
    const readAll = (folder: string) =>
      Object.entries(links).map(([name, [, file]]) => read(folder, name, file));
    const before = readAll(own);
    const isOneVolume = statSync(target).dev === statSync(old).dev;
    // This is the state after a kill between two entries: `instances` has moved with its links
    // unmended, and `instances.json` hasn't. Between volumes a rename is impossible, so there the
    // move begins from nothing.
    if (isOneVolume) renameSync(path.join(old, 'instances'), path.join(target, 'instances'));
    await move();
    const moved = path.join(target, 'instances/a');
    expect(readAll(moved)).toEqual(before);
    // Link and goal have moved together, so this text was right all along and must not become an
    // absolute one.
    expect(readlinkSync(path.join(moved, 'relative'))).toBe('../b/mods');
  });

  test('replaces what stands in the way, but never worlds', async () => {
    fill(target, { 'instances.json': 'other', 'instances/b/world': 'other', 'note.txt': 'there' });
    await move(() => true);
    expect(list(old)).toEqual([]);
    expect(read(target, 'note.txt')).toBe('stays');
    // Only the start of the folder's name is known here.
    const [aside = ''] = list(target).filter((name) => name.startsWith('replaced-'));
    // The list is complete: the target's own `note.txt` isn't put aside but replaced.
    expect(list(path.join(target, aside))).toEqual(['instances', 'instances.json']);
    expect(read(target, aside, 'instances/b/world')).toBe('other');
  });

  test('that fails leaves both folders as they were', async () => {
    fill(target, { 'instances.json': 'other' });
    // The file disappears after the listing, just before it is moved.
    const isMoved = (name: string): boolean => {
      // The filter serves as a hook. It deletes the file and still says that it is to be moved, so
      // the move fails on it.
      if (name === 'note.txt') rmSync(path.join(old, name));
      return true;
    };
    await expect(move(isMoved)).rejects.toThrow('note.txt');
    // The exact list also shows that no `replaced-` folder and no moved entry is left behind.
    expect(list(target)).toEqual(['instances.json']);
    expect(read(target, 'instances.json')).toBe('other');
    expect(list(old)).toEqual(['instances', 'instances.json']);
    expect(read(old, 'instances/a/world')).toBe('mine');
  });

  test('that can’t be noted is taken back', async () => {
    const before = list(old);
    fill(target, { 'instances.json': 'other' });
    const noteArrival = async (): Promise<void> => {
      // The arrival is noted only when the data is in its place. The error below must therefore
      // undo a finished move, and bring back the `other` that was replaced.
      expect(read(target, 'instances.json')).toBe('list');
      throw new Error('The disk is full');
    };
    await expect(move(undefined, noteArrival)).rejects.toThrow('The disk is full');
    expect([list(old), list(target)]).toEqual([before, ['instances.json']]);
    const libraries = [old, target].map((folder) => read(folder, 'instances.json'));
    expect(libraries).toEqual(['list', 'other']);
    expect(read(old, 'instances/a/world')).toBe('mine');
  });
});

test('on a Mac, a link into the data may write "é" otherwise than the drive does', async () => {
  const { isLinux, isMacOS } = platformInfo;
  // `platformInfo` is shared, so this makes the code under test take the Mac's way on whatever
  // system runs it. The real values are put back at the end for the tests that follow.
  Object.assign(platformInfo, { isLinux: false, isMacOS: true });
  // The source writes the letter as an `e` with a combining accent, the link below as one
  // character. They look alike but are different strings, so a plain comparison would not see that
  // the link leads into the source.
  const [source, target] = [path.join(home, 'Jose\u0301'), path.join(home, 'new')];
  mkdirSync(target);
  symlinkSync(path.join(home, 'Jos\u00e9/instances/a'), path.join(target, 'link'));
  await mendLinks(target, { source, target, isMoved: () => true });
  expect(readlinkSync(path.join(target, 'link'))).toBe(path.join(target, 'instances/a'));
  Object.assign(platformInfo, { isLinux, isMacOS });
});

test.runIf(hasOtherVolume)('copies anew what a power cut has left half copied', async () => {
  const target = path.join(otherVolume, 'new');
  // Copies lie in `.arriving` until they are complete. This one was cut off after two of the four
  // letters of `list`, so it must not pass for a finished copy.
  fill(target, { '.arriving/instances.json': 'li' });
  await moveDataDirEntries({
    source: old,
    target,
    isMoved: (name) => name === 'instances.json',
    onProgress: () => {},
    noteArrival: async () => {},
  });
  // The copy was made again in full, and `.arriving` is gone.
  expect([list(target), read(target, 'instances.json')]).toEqual([['instances.json'], 'list']);
});

test.runIf(hasOtherVolume)(
  'leaves out no file whose name isn’t UTF-8, but fails and names it',
  async () => {
    const target = path.join(otherVolume, 'new');
    mkdirSync(target);
    // In Latin-1 the `ú` is a single byte that is not valid UTF-8. The path has to be a buffer,
    // since a string would be encoded as UTF-8.
    writeFileSync(Buffer.from(path.join(old, 'instances/a/M\u00fasica'), 'latin1'), 'mine');
    // A name that was spoiled long ago is UTF-8 all the same.
    fill(old, { 'instances/a/Caf\ufffd': 'mine' });
    const moving = moveDataDirEntries({
      source: old,
      target,
      isMoved: () => true,
      onProgress: () => {},
      noteArrival: async () => {},
    });
    // The replacement character stands for the byte that can't be decoded. The other file has this
    // character in its real name and is not what the move complains about.
    await expect(moving).rejects.toThrow('instances/a/M\ufffdsica');
    expect(list(target)).toEqual([]);
  },
);

test('a record counts as written, even if its backup can’t be renewed', () => {
  // This makes a folder with a file in it at the backup's place, so the backup can't be written
  // there.
  fill(`${bootFile}.bak`, { 'in-the-way': '' });
  writeBootConfig(bootFile, { prevDataDir: old, hasArrived: true });
  // `toEqual` passes over the fields that `readBootConfig` returns as undefined.
  expect(readBootConfig(bootFile)).toEqual({ prevDataDir: old, hasArrived: true });
});

describe('the start', () => {
  // Thrown in place of a real restart. `run` then rejects with this very object, which tells a
  // restart from another failure.
  const relaunched = new Error('relaunched');
  // Read through a function at the time of the question. A test that sets it must reset it,
  // because it outlives the test.
  let isGameRunning = false;
  // Each call stands for one start of the program. A second one knows of the first only what the
  // record and the folders tell.
  const startWith = (dataDir: string): DataDirStartup =>
    new DataDirStartup({
      bootFile,
      dataDir,
      defaultDataDir: path.join(home, 'default'),
      isAnyGameRunning: () => isGameRunning,
      onTrouble: () => {},
      makeRoom: async () => {},
      relaunch: () => {
        throw relaunched;
      },
    });
  // Waits for the error to appear in the status. `run` stays pending meanwhile, until the test
  // calls `recover`.
  const hasError = (startup: DataDirStartup, error: DataDirMigrationStatus['error']) =>
    until(() => expect(startup.status.error).toMatchObject(error!));

  test('finishes a pending move', async () => {
    const target = path.join(home, 'new');
    mkdirSync(target);
    // An absolute link into the old folder, which would lead nowhere once that is cleared.
    symlinkSync(path.join(old, 'instances/a'), path.join(old, 'instances/b'));
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old });
    const startup = startWith(target);
    const locked: boolean[] = [];
    // Looks at the lock whenever a status arrives, since it is held only during the move.
    openPage(new RecordingPlatform()).migration.onStatus(() => locked.push(isAnyInstanceLocked()));
    await startup.run();
    await startup.waiting;
    expect(startup.status).toEqual({ phase: 'complete', percent: 100 });
    // Without `prevDataDir` the next start has nothing left to move.
    expect(readBootConfig(bootFile)).toEqual({ dataDir: target, isMarked: true });
    expect(list(target)).toEqual(['.tarnwick', 'instances', 'instances.json']);
    expect(read(target, 'instances/b/world')).toBe('mine');
    // The lock keeps the program from ending when the player closes the window meanwhile.
    expect([locked.includes(true), isAnyInstanceLocked()]).toEqual([true, false]);
  });

  test.runIf(hasOtherVolume)(
    'notes that all has arrived, with its links mended, before it clears the old folder',
    async () => {
      const target = path.join(otherVolume, 'new');
      mkdirSync(target);
      symlinkSync(path.join(old, 'instances/a'), path.join(old, 'instances/b'));
      writeBootConfig(bootFile, { dataDir: target, prevDataDir: old });
      let atArrival: unknown;
      openPage(new RecordingPlatform()).migration.onStatus(({ phase, percent }) => {
        // The first running status at 100 percent marks the arrival. `??=` keeps what was seen
        // then, as the old folder may be gone at a later status.
        if (phase !== 'running' || percent < 100) return;
        atArrival ??= [
          readBootConfig(bootFile).hasArrived,
          readlinkSync(path.join(target, 'instances/b')),
          existsSync(path.join(old, 'instances')),
        ];
      });
      await startWith(target).run();
      // If the old folder were cleared before the record and the links were on the disk, a power
      // cut in between could lose data.
      expect(atArrival).toEqual([true, path.join(target, 'instances/a'), true]);
    },
  );

  test.skipIf(platformInfo.isWindows)('wakes a drive that sleeps, and waits for it', async () => {
    const library = path.join(old, 'instances.json');
    rmSync(library);
    // Reading a named pipe blocks until somebody writes to it, much as a read waits for a drive to
    // spin up.
    execFileSync('mkfifo', [library]);
    writeBootConfig(bootFile, { dataDir: old });
    let hasEnded = false;
    const starting = startWith(old)
      .run()
      .then(() => (hasEnded = true));
    // Opening a pipe for writing waits for a reader, so the pause also gives the start time to
    // open it.
    await sleep(50);
    // No `.tarnwick` yet: the folder is marked only after its library could be read.
    expect([hasEnded, list(old)]).toEqual([false, ['instances', 'instances.json', 'note.txt']]);
    writeFileSync(library, 'awake');
    // Whoever reads the pipe once more would wait for another writer.
    rmSync(library);
    await starting;
    expect(list(old)).toContain('.tarnwick');
  });

  test('leaves the data where a game still saves', async () => {
    const target = path.join(home, 'new');
    mkdirSync(target);
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old });
    isGameRunning = true;
    onTestFinished(() => void (isGameRunning = false));
    // The move is given up, not postponed: the record names `old` again, without a `prevDataDir`,
    // and the program restarts with it.
    await expect(startWith(target).run()).rejects.toBe(relaunched);
    expect(readBootConfig(bootFile)).toEqual({ dataDir: old, isMarked: true });
    expect(read(old, 'instances/a/world')).toBe('mine');
  });

  test.runIf(hasFullDisk)('asks if a full disk keeps it from using the former folder', async () => {
    const target = path.join(home, 'new');
    mkdirSync(target);
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old });
    isGameRunning = true;
    onTestFinished(() => void (isGameRunning = false));
    // The start can't write the former folder into the record now, so it has to show an error
    // instead of restarting.
    fillDisk();
    const startup = startWith(target);
    const running = startup.run();
    await hasError(startup, { kind: 'move-failed', path: target, reason: expect.any(String) });
    // Only one write was made to fail, so this one succeeds and does what the start couldn't do by
    // itself.
    startup.recover('fallback');
    await expect(running).rejects.toBe(relaunched);
    expect(readBootConfig(bootFile)).toEqual({ dataDir: old, isMarked: true });
  });

  test('finishes a move that was killed while it cleared the old folder', async () => {
    const target = path.join(home, 'new');
    // The target has everything that belongs to the data, as after a complete arrival.
    cpSync(old, target, { recursive: true, filter: (name) => !name.endsWith('note.txt') });
    // The old folder is half cleared: its `instances/a` is still there, but without the world.
    rmSync(path.join(old, 'instances/a/world'));
    // `hasArrived` is what keeps the start from moving the emptied `instances/a` over the complete
    // one.
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old, hasArrived: true });
    await startWith(target).run();
    expect(list(target)).toEqual(['.tarnwick', 'instances', 'instances.json']);
    expect(read(target, 'instances/a/world')).toBe('mine');
    expect(list(old)).toEqual(['note.txt']);
  });

  // Each row names what is being flushed, the number of flushes before the one that fails, and
  // whether the start stops to ask the player.
  test.runIf(hasOtherVolume).each([
    ['the copies', 0, true],
    ['their places', 1, true],
    ['the links', 2, false],
    ['the record', 3, false],
  ])('loses nothing if the drive fails to flush %s', async (_, earlier, isAsked) => {
    const target = path.join(otherVolume, 'new');
    mkdirSync(target);
    // Windows knows only absolute links to folders.
    symlinkSync(path.join(old, 'instances/a'), path.join(old, 'instances/b'));
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old });
    const run = async (): Promise<void> => {
      const startup = startWith(target);
      const running = startup.run();
      const error = { kind: 'move-failed', path: target, reason: 'EIO' } as const;
      // A failure with the copies or their places leaves the start waiting with an error. With the
      // links or the record, `run` ends by itself.
      await (isAsked ? hasError(startup, error) : running);
      // Whichever flush failed, the old folder must not have been cleared on the strength of it.
      expect(read(old, 'instances/a/world')).toBe('mine');
      startup.recover('retry');
      await running;
    };
    expect(await whenFlushFails('EIO', run, { earlier })).toBeUndefined();
    // The player goes on between the two starts and saves something through the link `b`. The next
    // start has to finish clearing the old folder without losing this newer file.
    fill(target, { 'instances/b/played': 'later' });
    await startWith(target).run();
    expect(list(old)).toEqual(['note.txt']);
    expect(read(target, 'instances/a/played')).toBe('later');
  });

  // The record says that all data has arrived, but the target is an empty folder or a mere file.
  // Clearing the old folder on the record's word alone would delete the only data within reach.
  test.each([
    ['leaves an empty folder', 'new', (target: string) => mkdirSync(target)],
    ['gives no answer', 'new', (target: string) => writeFileSync(target, '')],
    ['leaves the default folder empty', 'default', (target: string) => mkdirSync(target)],
  ])('keeps the old folder while the drive with the copies %s', async (_, name, lose) => {
    const target = path.join(home, name);
    // Holds the drive's real content under another name until it is plugged in again below.
    cpSync(old, `${target}-unplugged`, { recursive: true });
    lose(target);
    writeBootConfig(bootFile, {
      dataDir: name === 'default' ? undefined : target,
      prevDataDir: old,
      hasArrived: true,
    });
    const startup = startWith(target);
    const running = startup.run();
    // The old folder may be half cleared already, so the player isn't asked whether to keep it.
    await hasError(startup, { kind: 'unavailable', path: target, reason: expect.any(String) });
    expect(list(old)).toEqual(['instances', 'instances.json', 'note.txt']);
    rmSync(target, { recursive: true });
    renameSync(`${target}-unplugged`, target);
    startup.recover('retry');
    await running;
    // Clearing goes on only after the retry has found the copies.
    expect(list(old)).toEqual(['note.txt']);
  });

  test('clears the old folder at the next start if it can’t be read now', async () => {
    const target = path.join(home, 'new');
    cpSync(old, target, { recursive: true });
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old, hasArrived: true });
    renameSync(old, `${old}-hidden`);
    // A file in the folder's place can't be listed, so clearing fails.
    writeFileSync(old, 'in the way');
    const startup = startWith(target);
    await startup.run();
    // Leftovers in the old folder are no reason to keep the player from starting.
    expect(startup.status.phase).toBe('complete');
    rmSync(old);
    renameSync(`${old}-hidden`, old);
    // This works only if the first start has left `prevDataDir` in the record.
    await startWith(target).run();
    expect(list(old)).toEqual(['note.txt']);
  });

  test('keeps the data if the player has put a link to it in the place of the old folder', async () => {
    const target = path.join(home, 'new');
    renameSync(old, target);
    // The old path now leads to the moved data itself, so clearing it by its path would delete
    // that data. The type matters only on Windows, where a junction needs no special rights.
    symlinkSync(target, old, 'junction');
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old, hasArrived: true });
    await startWith(target).run();
    expect(read(target, 'instances/a/world')).toBe('mine');
  });

  test('finds a data folder without its mark, also when the record of its place is damaged', async () => {
    writeBootConfig(bootFile, { dataDir: old, isMarked: true });
    // The record breaks off in the middle, so the folder has to come from the backup that
    // `writeBootConfig` renewed.
    writeFileSync(bootFile, '{"dataD');
    expect(readBootConfig(bootFile).dataDir).toBe(old);
    const startup = startWith(old);
    await startup.run();
    expect(startup.status.phase).toBe('idle');
    // The record says that the folder is marked, but the mark is missing. The library in it is
    // proof enough, and the mark is made anew.
    expect(list(old)).toContain('.tarnwick');
  });

  test('waits for a library that can’t be read, unless its backup can', async () => {
    // A folder can't be read as a file, like what lies in a cloud whose program doesn't run yet.
    rmSync(path.join(old, 'instances.json'));
    mkdirSync(path.join(old, 'instances.json'));
    writeBootConfig(bootFile, { dataDir: old, isMarked: true });
    const startup = startWith(old);
    const running = startup.run();
    // Node's error code for reading a folder as if it were a file.
    const reason = expect.stringContaining('EISDIR');
    await hasError(startup, { kind: 'unavailable', path: old, reason });
    expect(list(old)).not.toContain('.tarnwick');
    // The backup now answers for the library, so the next attempt gets as far as `instances`,
    // where a file can't be listed.
    fill(old, { 'instances.json.bak': 'list' });
    // Nor can the instances be read that another user has moved here.
    renameSync(path.join(old, 'instances'), path.join(old, 'closed'));
    writeFileSync(path.join(old, 'instances'), '');
    startup.recover('retry');
    const closed = expect.stringContaining('ENOTDIR');
    await hasError(startup, { kind: 'unavailable', path: old, reason: closed });
    // Having no `instances` folder is acceptable. One that exists but can't be read is not.
    rmSync(path.join(old, 'instances'));
    startup.recover('retry');
    await running;
    expect(list(old)).toContain('.tarnwick');
  });

  test('forgets a move whose source is gone', async () => {
    // The target has a library of its own, so a missing source means that nothing is left to move.
    // Were the target empty, the start would wait for the source instead.
    writeBootConfig(bootFile, { dataDir: old, prevDataDir: path.join(home, 'gone') });
    const startup = startWith(old);
    await startup.run();
    expect(startup.status.phase).toBe('idle');
    expect(readBootConfig(bootFile)).toEqual({ dataDir: old, isMarked: true });
  });

  // Neither a missing source nor an empty one proves that the data has moved. An unused library in
  // the default folder doesn't either, and the data later replaces it.
  test.each([
    ['nothing', false, 'new'],
    ['an empty folder', true, 'new'],
    ['a library that was never used', false, 'default'],
  ])('waits for the drive that holds the data, though it finds %s', async (_, isFolder, name) => {
    const target = path.join(home, name);
    mkdirSync(target);
    if (name === 'default') fill(target, { 'instances.json': 'unused' });
    writeBootConfig(bootFile, {
      dataDir: name === 'default' ? undefined : target,
      prevDataDir: old,
    });
    renameSync(old, `${old}-unplugged`);
    if (isFolder) mkdirSync(old);
    const startup = startWith(target);
    const running = startup.run();
    await hasError(startup, { kind: 'move-failed', path: target, reason: expect.any(String) });
    if (isFolder) rmdirSync(old);
    renameSync(`${old}-unplugged`, old);
    startup.recover('retry');
    await running;
    expect(read(target, 'instances/a/world')).toBe('mine');
  });

  test('waits for a lost drive, and never makes its folder anew', async () => {
    const target = path.join(home, 'drive/data');
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: old });
    const startup = startWith(target);
    const running = startup.run();
    await hasError(startup, { kind: 'move-failed', path: target, reason: expect.any(String) });
    // The error after a failed retry equals the one before. A new status object is the only sign
    // that the retry has begun, so the test waits for that first.
    const before = startup.status;
    startup.recover('retry');
    await until(() => expect(startup.status).not.toBe(before));
    await hasError(startup, { kind: 'move-failed', path: target, reason: expect.any(String) });
    // A folder made here would lie on another drive than the lost one, and the data would go to
    // the wrong place.
    expect(existsSync(target)).toBe(false);
    mkdirSync(target, { recursive: true });
    startup.recover('retry');
    await running;
    expect(read(target, 'instances/a/world')).toBe('mine');
  });

  test.each([
    ['while it works', false],
    ['at the next start', true],
  ])('%s it notices that the drive is gone, whatever stands in its place', async (_, isNext) => {
    let startup = startWith(old);
    // The first start marks the folder, which lets the launcher recognize its loss later.
    await startup.run();
    renameSync(old, `${old}-unplugged`);
    // An empty folder stands where the drive was, so the mere existence of the path proves
    // nothing.
    mkdirSync(old);
    if (isNext) startup = startWith(old);
    const waiting = isNext ? startup.run() : startup.waiting;
    // The caller gets an exception, while the player learns of the loss through the status.
    if (!isNext) expect(() => startup.assertNotLost()).toThrow('is gone');
    await hasError(startup, { kind: 'unavailable', path: old, reason: expect.any(String) });
    const before = startup.status;
    startup.recover('retry');
    await until(() => expect(startup.status).not.toBe(before));
    rmSync(old, { recursive: true });
    renameSync(`${old}-unplugged`, old);
    startup.recover('retry');
    await waiting;
    // Unlike a start without trouble, which stays `idle`, one that has recovered ends as
    // `complete`.
    expect(startup.status.phase).toBe('complete');
    startup.assertNotLost();
  });

  test.each([
    ['the former folder after a failed move', true],
    ['the default folder when the data folder is missing', false],
  ])('begins again with %s, if the player chooses that', async (_name, isMoving) => {
    const target = path.join(home, 'drive');
    // `drive` is never made. With a former folder in the record this is a failed move, without one
    // a missing data folder.
    writeBootConfig(bootFile, { dataDir: target, prevDataDir: isMoving ? old : undefined });
    const startup = startWith(target);
    const running = startup.run();
    await until(() => expect(startup.status.phase).toBe('error'));
    if (hasFullDisk) {
      fillDisk();
      // The record is written within the call, so its failure reaches the caller directly. The
      // start keeps waiting, and the same choice can be made again.
      expect(() => startup.recover('fallback')).toThrow('ENOSPC');
    }
    startup.recover('fallback');
    await expect(running).rejects.toBe(relaunched);
    // An empty record means the default folder.
    expect(readBootConfig(bootFile)).toEqual(isMoving ? { dataDir: old, isMarked: true } : {});
  });
});

describe('a change of the folder', () => {
  let restarts: number;
  let hasMadeRoom = false;
  // Keeps the question that a waiting restart would ask, so that a test can ask it later.
  let isRestartWanted: () => boolean;
  beforeEach(() => (restarts = 0));
  const change = (folder: unknown, isInstalling = false) =>
    changeDataDir(folder, {
      bootFile,
      dataDir: old,
      defaultDataDir: path.join(home, 'program/default'),
      programDir: path.join(home, 'program'),
      isInstalling: () => isInstalling,
      makeRoom: async () => void (hasMadeRoom = true),
      // Stands in for the real check, which has a test of its own below.
      isReadableName: async (folder) => !folder.includes('Łódź'),
      restart(isWanted) {
        restarts++;
        isRestartWanted = isWanted;
      },
    });

  test.each([
    ['no text', () => 5, 'invalid'],
    ['a blank', () => '  ', 'invalid'],
    ['the same folder', () => path.join(old, '../old/'), 'same'],
    ['one inside it', () => path.join(old, 'deeper'), 'nested'],
    ['one around it', () => home, 'nested'],
    ['one with strange files', () => path.join(home, 'full'), 'not-empty'],
    ['one that Java can not name', () => path.join(home, 'Łódź'), 'unreadable-name'],
    ['a file', () => path.join(home, 'full/file'), 'write-failed'],
  ])('to %s is refused', async (_name, choose, error) => {
    fill(path.join(home, 'full'), { file: '' });
    writeBootConfig(bootFile, { dataDir: old });
    expect(await change(choose())).toEqual({ success: false, error });
    // A refusal neither restarts nor touches the record. For the same folder no change was queued,
    // so `withdrawChange` has nothing to write either.
    expect([restarts, readBootConfig(bootFile)]).toEqual([0, { dataDir: old }]);
  });

  test('to a whole drive, which Windows refuses to make, asks for a folder', async () => {
    const drive = path.join(home, 'drive');
    // A file in the target's place makes the checks fail, as `mkdir` would on a drive's root.
    fill(home, { drive: 'in the way' });
    const { dirname } = path;
    // A root is its own parent, and by that `changeDataDir` recognizes it. Here `drive` passes for
    // one; other paths go to the real function, which was saved before.
    const parents = vi
      .spyOn(path, 'dirname')
      .mockImplementation((place) => (place === drive ? drive : dirname(place)));
    onTestFinished(() => parents.mockRestore());
    expect(await change(drive)).toEqual({ success: false, error: 'not-empty' });
  });

  // A `!` does harm only before a slash. `games!` gets one as soon as a file in it is named, while
  // in `My games!+` the plus stands between. The delimiter would split the folder's name in two on
  // Java's class path.
  test.each([
    ['My games!+', true],
    [`games${path.delimiter}more`, false],
    ['wow!/games', false],
    ['games!', false],
    ['🎮 games', false],
  ])('to "%s" leaves the game’s files where Java finds them: %s', async (name, isReadable) => {
    expect(await isReadableName(path.join(home, name))).toBe(isReadable);
  });

  test.each([
    ['the program’s own folder', 'program'],
    ['it through a link', 'link'],
  ])('into %s is refused, and makes nothing', async (_, name) => {
    const program = path.join(home, 'program');
    mkdirSync(program);
    // By its text, `link/new` doesn't lie in the program's folder. Only the resolved path shows
    // that it does.
    symlinkSync(program, path.join(home, 'link'), 'junction');
    const answer = await change(path.join(home, name, 'new'));
    expect(answer).toEqual({ success: false, error: 'invalid' });
    // The refusal has to come before `mkdir`, or `new` would be left here.
    expect(list(program)).toEqual([]);
  });

  test('is refused while something is installed', async () => {
    // The folder itself would be accepted, so the answer comes from the installation alone.
    expect(await change(path.join(home, 'new'), true)).toEqual({ success: false, error: 'busy' });
  });

  test('has the next start move the data, to the default folder also over files', async () => {
    const target = path.join(home, 'new/data');
    expect(await change(target)).toEqual({ success: true });
    expect(readBootConfig(bootFile)).toEqual({ dataDir: target, prevDataDir: old });
    // Files in the default folder don't block the change, because the check for an empty folder is
    // only for new places.
    fill(path.join(home, 'program/default'), { 'instances.json': '', '.tarnwick': '' });
    expect(await change(path.join(home, 'program/default'))).toEqual({ success: true });
    // No start has run since the first change, so the data still lies in `old`. The default folder
    // is recorded by leaving `dataDir` out.
    expect(readBootConfig(bootFile)).toEqual({ prevDataDir: old });
    // With its mark, the next start would take the folder for one that the data has reached.
    expect(list(path.join(home, 'program/default'))).toEqual(['instances.json']);
    expect(restarts).toBe(2);
  });

  test.runIf(hasFullDisk)('makes room first when the disk is full', async () => {
    // The first write of the record fails with `ENOSPC`. `writeWithRoom` then calls `makeRoom` and
    // writes once more.
    fillDisk();
    expect(await change(path.join(home, 'new'))).toEqual({ success: true });
    expect(hasMadeRoom).toBe(true);
    expect(readBootConfig(bootFile).prevDataDir).toBe(old);
  });

  test('is withdrawn by choosing the present folder again', async () => {
    writeBootConfig(bootFile, { dataDir: old });
    expect(await change(path.join(home, 'new'))).toEqual({ success: true });
    expect(isRestartWanted()).toBe(true);
    // The answer is an error, but the call has an effect: it takes back the queued change, and the
    // waiting restart is no longer wanted.
    expect(await change(old)).toEqual({ success: false, error: 'same' });
    expect(isRestartWanted()).toBe(false);
    expect(readBootConfig(bootFile)).toEqual({ dataDir: old, isMarked: true });
  });

  // Elsewhere an `instances.json` is enough to make a folder a library. The default folder has to
  // show signs of use: an instance of the player's, or options saved by a game. The `.shown` file
  // alone is no such sign.
  test.each([
    ['a folder that holds a library', 'drive', 'instances.json', true],
    ['one in the program’s folder', 'program/games', 'instances.json', true],
    ['the default one with an instance', 'program/default', 'instances/a/.empty', true],
    ['the played default one', 'program/default', 'instances/latest-release/options.txt', true],
    ['the never used default one', 'program/default', 'instances/latest-release/.shown', false],
  ])('to %s opens the library there: $3', async (_, name, file, isOpened) => {
    const folder = path.join(home, name);
    fill(folder, { 'instances.json': 'earlier', [file]: '' });
    expect(await isLibrary(folder, path.join(home, 'program/default'))).toBe(isOpened);
    expect(await change(folder)).toEqual({ success: true });
    // An opened library has no `prevDataDir`, so nothing is moved over it. For the default folder
    // `dataDir` is missing too, which leaves the record empty.
    expect(readBootConfig(bootFile)).toEqual({
      ...(name !== 'program/default' && { dataDir: folder }),
      ...(!isOpened && { prevDataDir: old }),
    });
  });
});
