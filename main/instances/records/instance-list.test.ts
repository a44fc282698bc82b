/*
 * Tests the instance list on real files in a temporary folder that is made anew for each test.
 * Several lists opened on the same `instances.json` play the part of other programs or computers,
 * and what one of them saves is met by the next one that loads, saves or takes over changes. The
 * tests compare the records in memory with the text on the disk, since the two can differ. Failed
 * writes are brought about by a folder that stands where a file has to be written.
 */
import { randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { IconStore } from '../../content/icons/icon-store.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { slugifyInstanceName } from './instance-ids.ts';
import { InstanceList } from './instance-list.ts';
import { InstanceStorage } from './instance-storage.ts';

let folder: string;
/**
 * A test may point this to another file, and lists opened afterwards then use that one.
 */
let file: string;
beforeEach(() => {
  setPlatform(new RecordingPlatform());
  folder = mkdtempSync(path.join(tmpdir(), 'instances-'));
  file = path.join(folder, 'instances.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Each computer has a folder of its own. Without a name, it is a new one. */
function openList(computer: string = randomUUID()): InstanceList {
  // All computers share the list, the instances and the manifests, as in a synchronized folder.
  // Only the note of the last save belongs to one computer, so a new computer remembers no earlier
  // save.
  const storage = new InstanceStorage({
    file,
    instancesDir: path.join(folder, 'instances'),
    manifestsDir: path.join(folder, 'manifests'),
    lastSaveFile: path.join(folder, computer, 'saved.json'),
  });
  return new InstanceList(storage, new IconStore(path.join(folder, 'icons')));
}

function loadedList(computer?: string): InstanceList {
  const list = openList(computer);
  list.load();
  return list;
}

/**
 * `more` comes last and so replaces defaults, even with undefined. The folder must be set up
 * already, so this can be called only while a test runs.
 */
const record = (id: string, more: Partial<InstanceRecord> = {}): InstanceRecord => ({
  id,
  name: id,
  type: 'custom',
  versionId: '1.20.4',
  gameType: 'vanilla',
  minecraftVersion: '1.20.4',
  directory: path.join(folder, 'instances', id),
  createdAt: '2026-01-01T00:00:00.000Z',
  playTime: 0,
  ...more,
});

/**
 * Reads the file and not a list, and so shows what was really saved, in its stored order.
 */
const storedIds = (): string[] =>
  JSON.parse(readFileSync(file, 'utf8')).instances.map(({ id }: InstanceRecord) => id);

describe('ids', () => {
  // In the long name, the space becomes a hyphen in place 50. The cut after 50 characters leaves
  // that hyphen at the end, and it is then removed, so 49 letters remain. Names without Latin
  // letters or digits shrink to nothing.
  it.each([
    ['Mój Świat!', 'moj-swiat'],
    ['  ...  ', ''],
    ['Привет', ''],
    ['NUL', 'nul-instance'],
    ['com7', 'com7-instance'],
    [`${'a'.repeat(49)} bcd`, 'a'.repeat(49)],
    ['../../etc', 'etc'],
  ])('%s becomes "%s"', (name, slug) => expect(slugifyInstanceName(name)).toBe(slug));

  it('are never given twice, whether a record, a folder or a planned instance has them', () => {
    const list = loadedList();
    list.add(record('test'));
    // This folder has no record, and its capital letter shows that "Test-2" and "test-2" count as
    // the same id.
    mkdirSync(path.join(folder, 'instances', 'Test-2'), { recursive: true });
    expect(list.allocateId('Test')).toBe('test-3');
    // "test-3" has neither a record nor a folder yet, but stays taken from its allocation until it
    // is released.
    expect(list.allocateId('Test')).toBe('test-4');
    list.releaseId('test-3');
    expect(list.allocateId('Test')).toBe('test-3');
    // The list holds no such record here: the ids of built-in instances are taken from the start.
    expect(list.allocateId('Latest Release')).toBe('latest-release-2');
    expect(list.allocateId(undefined)).toBe('instance');
  });

  it('are free again only when a deleted instance is gone completely', async () => {
    const list = loadedList();
    const { directory } = list.add(record('Test'));
    await list.whileUnusable('Test', async () => {
      rmSync(directory, { recursive: true });
      list.remove('Test');
      // The folder and the record are both gone by now, but the id stays taken until
      // `whileUnusable` ends.
      expect(list.allocateId('Test')).toBe('test-2');
    });
    expect(list.allocateId('Test')).toBe('test');
  });
});

describe('the list', () => {
  it('is never written before it was read', () => {
    loadedList().add(record('one'));
    // This list is opened but not loaded. If it could save, it would overwrite "one", which it has
    // never seen.
    expect(() => openList().add(record('two'))).toThrow('has not been loaded');
    expect(storedIds()).toEqual(['one']);
  });

  it('falls back to the backup of a damaged file', () => {
    const list = loadedList();
    list.add(record('one'));
    list.add(record('two'));
    writeFileSync(file, '{"instances": [');
    // The backup holds the list as it was before the last save, so "two" is missing.
    expect(loadedList().records.map(({ id }) => id)).toEqual(['one']);
  });

  it('keeps copies of unreadable files', () => {
    writeFileSync(file, '{"instances": [ {"id": "precious"');
    writeFileSync(`${file}.bak`, 'nothing');
    const list = loadedList();
    expect(list.records).toEqual([]);
    // Loading alone puts nothing aside: there are still just the list and its backup. The copies
    // are made when the list is first saved.
    expect(readdirSync(folder)).toHaveLength(2);
    list.add(record('one'));
    list.add(record('two'));
    const aside = readdirSync(folder).filter((name) => name.endsWith('.damaged'));
    const texts = aside.map((name) => readFileSync(path.join(folder, name), 'utf8'));
    // Both damaged files have copies of their own, and the second save has not replaced them. "n"
    // sorts before "{", hence this order.
    expect(texts.sort()).toEqual(['nothing', expect.stringContaining('precious')]);
    expect(storedIds()).toEqual(['one', 'two']);
  });

  it('stays as it is when it can be neither read nor put aside', () => {
    const text = '[{"id": "precious"}]';
    writeFileSync(file, text);
    const list = loadedList();
    // With a folder in the place of the copy, the old file can't be put aside. Saving must then
    // fail too, or the only text would be lost.
    mkdirSync(`${file}.damaged`);
    expect(() => list.add(record('one'))).toThrow();
    expect(readFileSync(file, 'utf8')).toBe(text);
  });

  it('takes no record whose id could lead to another folder, or to that of another record', () => {
    // These would lead upwards, nowhere, into a subfolder or to a reserved Windows name. The
    // second "good" would share a folder with the first, and the null added below isn't a record
    // at all.
    const ids = ['..', '', 'a/b', 'con', 'good', null, 'good'];
    writeFileSync(file, JSON.stringify({ instances: [...ids.map((id) => ({ id })), null] }));
    const list = loadedList();
    expect(list.records.map(({ id }) => id)).toEqual(['good']);
    // The first save keeps the original file as a copy, so the records that were left out aren't
    // lost.
    list.add(record('one'));
    expect(readdirSync(folder).some((name) => name.endsWith('.damaged'))).toBe(true);
  });

  it('changes nothing when it cannot be saved', () => {
    const list = loadedList();
    list.add(record('one'));
    // A folder with the name of the temporary file makes each save fail. The records in memory
    // must then go back to what is stored.
    mkdirSync(`${file}.tmp`);
    expect(() => list.add(record('two'))).toThrow();
    expect(() => list.remove('one')).toThrow();
    expect(list.records.map(({ id }) => id)).toEqual(['one']);
    expect(storedIds()).toEqual(['one']);
  });

  it('stores pictures as files and leaves out fields without a value', () => {
    const icon = `data:image/png;base64,${Buffer.from('x').toString('base64')}`;
    const added = loadedList().add(record('one', { icon, memoryMax: undefined }));
    // `toEqual` would overlook a key whose value is undefined, so the key itself is looked for.
    expect(added).not.toHaveProperty('memoryMax');
    expect(added.icon).toMatch(/^quenfall-icon:/);
    expect(existsSync(path.join(folder, 'icons', 'one'))).toBe(true);
    expect(readFileSync(file, 'utf8')).not.toContain('base64');
  });
});

describe('a record that is added or changed', () => {
  const nested = [[[]]];

  it('loses what no page could show, wherever it comes from', () => {
    const list = loadedList();
    // The cast lets values of the wrong type past the compiler, as if they came from a file or
    // another process.
    const odd = {
      memoryMax: nested,
      javaPath: nested,
      resolution: { width: nested },
      modpackInfo: { projectId: 'a', versionId: nested },
    } as object;
    const sound = list.add(record('one'));
    // The wrong fields are dropped, but the change itself isn't refused. One bad value inside
    // `resolution` or `modpackInfo` removes the whole object.
    expect(list.replace({ ...sound, ...odd })).toEqual(sound);
    expect(list.add(record('two', odd))).toEqual({ ...sound, ...record('two') });
    list.rewriteEach((each) => ({ ...each, ...odd }));
    expect(list.get('one')).toEqual(sound);
  });

  it('keeps all else, also what only a newer launcher knows', () => {
    // The same nested value is dropped from known fields, but kept under a name that the list
    // doesn't know.
    const newer = { newer: { settings: nested } };
    const full = record('one', {
      sessionCount: 2,
      installComplete: false,
      unfinishedImport: 'tarnpack',
      jvmArgs: [],
      resolution: { width: 800, fullscreen: false },
      modpackInfo: { projectId: 'a', versionId: 'b', source: 'modrinth' },
      pinned: false,
      ...newer,
    });
    const list = loadedList();
    expect(list.add(full)).toEqual(full);
    expect(list.replace({ ...full, name: 'New', memoryMax: undefined })).toEqual({
      ...full,
      name: 'New',
    });
    expect(loadedList().records).toEqual(list.records);
  });
});

describe('what others write into the file', () => {
  const read = (): { format?: number; instances: InstanceRecord[] } =>
    JSON.parse(readFileSync(file, 'utf8'));
  // Replaces the whole file, without the `saves` that a list notes in it. `JSON.stringify` leaves
  // out `format` if it is undefined.
  const write = (instances: unknown[], format?: number): void =>
    writeFileSync(file, JSON.stringify({ format, instances }));

  it('is merged with what was changed here', () => {
    const here = loadedList();
    here.add(record('shared', { memoryMax: 1024 }));
    const there = loadedList();
    const change = (list: InstanceList, more: Partial<InstanceRecord>) =>
      list.replace({ ...list.get('shared')!, ...more });
    change(there, { playTime: 60, name: 'Theirs', memoryMax: undefined });
    there.add(record('new'));
    // This list still has the old play time and memory. Only the fields changed here are written
    // over the file's: `pinned` is added, "Ours" wins as the later name, and the play time of 60
    // and the removed `memoryMax` stay.
    change(here, { pinned: true, name: 'Ours' });
    expect(here.get('shared')).toMatchObject({ playTime: 60, name: 'Ours', pinned: true });
    expect(here.get('shared')).not.toHaveProperty('memoryMax');
    expect(storedIds()).toEqual(['shared', 'new']);
    there.takeOverOthersChanges();
    expect(there.records).toEqual(here.records);
  });

  it('adds the instances of an older list that was put back, and keeps newer ones', () => {
    const list = loadedList();
    list.add(record('since'));
    // The file now lacks "since", but its folder still exists, so it is kept. The foreign path of
    // "old" is replaced by one in this instances folder.
    write([record('old', { directory: '/an/old/computer' })]);
    list.takeOverOthersChanges();
    expect(storedIds()).toEqual(['since', 'old']);
    expect(list.get('old')?.directory).toBe(path.join(folder, 'instances', 'old'));
  });

  it('gets back the newer instances that an older list lacks', () => {
    const list = loadedList();
    list.add(record('old'));
    list.add(record('since'));
    write([record('old')]);
    list.takeOverOthersChanges();
    expect(storedIds()).toEqual(['old', 'since']);
  });

  it('removes an instance only if its folder is gone too, and never a changed or built-in one', () => {
    const list = loadedList();
    const builtIn = record('latest-release', { type: 'latest-release' });
    for (const each of [record('gone'), record('kept'), record('changed'), builtIn]) list.add(each);
    write([]);
    for (const id of ['gone', 'changed', 'latest-release']) {
      // Adding a record has made its folder; without `force`, this would throw if there were none.
      rmSync(path.join(folder, 'instances', id), { recursive: true });
    }
    // This save merges the empty file with the list. Of those without a folder, "changed" is saved
    // by its change and "latest-release" by being built in, so just "gone" disappears.
    list.replace(record('changed', { pinned: true }));
    expect(storedIds()).toEqual(['kept', 'changed', 'latest-release']);
  });

  it('does not bring back what was deleted here', () => {
    loadedList().add(record('stored'));
    const list = loadedList();
    loadedList().add(record('two'));
    // The file still contains "stored" at this moment, but it must not be taken for an addition by
    // others. "two", which this list has not seen yet, must survive.
    list.remove('stored');
    list.add(record('one'));
    list.remove('one');
    expect(storedIds()).toEqual(['two']);
  });

  it.each(['', '{"instances": [', '[]'])('changes nothing when it is "%s"', (text) => {
    const list = loadedList();
    list.add(record('one'));
    list.add(record('two'));
    // The backup lacks this change.
    list.replace(record('one', { pinned: true }));
    const { records } = list;
    writeFileSync(file, text);
    // Falling back to the backup, as loading does, would lose `pinned` here. The records in memory
    // are newer and stay.
    list.takeOverOthersChanges();
    expect(list.records).toEqual(records);
    list.add(record('three'));
    expect(storedIds()).toEqual(['one', 'two', 'three']);
  });

  it('keeps the format of a newer launcher', () => {
    write([], 3);
    loadedList().add(record('one'));
    expect(read().format).toBe(3);
  });
});

describe('a cloud that keeps only one of two lists', () => {
  const ids = (list: InstanceList): string[] => list.records.map(({ id }) => id);

  it.each([0, 1])('loses no instance, whichever it keeps (%i)', (kept) => {
    loadedList('a').add(record('common'));
    loadedList('b').replace(record('common', { pinned: true }));
    const before = readFileSync(file);
    const lists = ['a', 'b'].map((computer) => {
      // Both computers start from the same file, so neither save knows of the other's new
      // instance.
      writeFileSync(file, before);
      loadedList(computer).add(record(`from-${computer}`));
      return readFileSync(file);
    });
    writeFileSync(file, lists[kept]!);
    // The computer whose list was dropped finds its own instance missing and puts it back into the
    // file.
    for (const computer of ['a', 'b']) loadedList(computer);
    expect(storedIds().sort()).toEqual(['common', 'from-a', 'from-b']);
    // Now that both know all of them, each can delete some and keep the files.
    loadedList('a').remove('from-b');
    loadedList('b').remove('from-a');
    // The folders of both deleted instances still exist, yet neither computer brings them back.
    expect(ids(loadedList('a'))).toEqual(['common']);
    // One entry for each computer, however often it has saved.
    expect(Object.keys(JSON.parse(readFileSync(file, 'utf8')).saves)).toHaveLength(2);
  });

  const inFolder = (...names: string[]): string => path.join(folder, ...names);

  // Each row has the ids that computer "b" should read and a change made between its last save and
  // its next start. The changes are functions because the folder doesn't exist yet when the table
  // is built.
  it.each<[string, string[], (earlier: string, list: InstanceList) => void]>([
    ['lacks this save', ['old', 'new'], (earlier) => writeFileSync(file, earlier)],
    [
      'lacks an instance without a folder',
      ['old'],
      (earlier) => {
        writeFileSync(file, earlier);
        // "new" is missing as in the first row, but without its folder there is nothing to bring
        // back.
        rmSync(inFolder('instances', 'new'), { recursive: true });
      },
    ],
    [
      'notes no saves',
      ['old'],
      (earlier) =>
        writeFileSync(file, JSON.stringify({ ...JSON.parse(earlier), saves: undefined })),
    ],
    [
      'belongs to another data folder',
      ['old'],
      (earlier) => {
        // The note of "b" was made for the first file, so it must add nothing to this one,
        // although the folder of "new" is there.
        file = inFolder('other.json');
        writeFileSync(file, earlier);
      },
    ],
    [
      'was saved when no copy could be written',
      ['old'],
      (_, list) => {
        // Blocks the note but not the list. The note still contains "new" after the removal, and
        // must not bring it back.
        mkdirSync(inFolder('b', 'saved.json.tmp'));
        list.remove('new');
      },
    ],
  ])('a list that %s is read as %j', (_, expected, change) => {
    loadedList('a').add(record('old'));
    // Taken before "b" saves, so it contains "old" alone.
    const earlier = readFileSync(file, 'utf8');
    const list = loadedList('b');
    list.add(record('new'));
    change(earlier, list);
    // A newly opened list has just the file and the note of "b" to go by.
    expect(ids(loadedList('b'))).toEqual(expected);
  });
});
