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
let file: string;
beforeEach(() => {
  setPlatform(new RecordingPlatform());
  folder = mkdtempSync(path.join(tmpdir(), 'instances-'));
  file = path.join(folder, 'instances.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

function openList(): InstanceList {
  const storage = new InstanceStorage({
    file,
    instancesDir: path.join(folder, 'instances'),
    manifestsDir: path.join(folder, 'manifests'),
  });
  return new InstanceList(storage, new IconStore(path.join(folder, 'icons')));
}

function loadedList(): InstanceList {
  const list = openList();
  list.load();
  return list;
}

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

const storedIds = (): string[] =>
  JSON.parse(readFileSync(file, 'utf8')).instances.map(({ id }: InstanceRecord) => id);

describe('ids', () => {
  it.each([
    ['Mój Świat!', 'moj-swiat'],
    ['  ...  ', ''],
    ['Привет', ''],
    ['NUL', 'nul-instance'],
    ['com7', 'com7-instance'],
    [`${'a'.repeat(49)} bcd`, 'a'.repeat(49)],
    ['../../etc', 'etc'],
  ])('%s becomes "%s"', (name, slug) => expect(slugifyInstanceName(name)).toBe(slug));

  it('are given to nobody twice, whether they name a record, a folder or a plan', () => {
    const list = loadedList();
    list.add(record('test'));
    mkdirSync(path.join(folder, 'instances', 'Test-2'), { recursive: true });
    expect(list.allocateId('Test')).toBe('test-3');
    expect(list.allocateId('Test')).toBe('test-4');
    list.releaseId('test-3');
    expect(list.allocateId('Test')).toBe('test-3');
    expect(list.allocateId('Latest Release')).toBe('latest-release-2');
    expect(list.allocateId(undefined)).toBe('instance');
  });
});

describe('the list', () => {
  it('is never written before it was read', () => {
    loadedList().add(record('one'));
    expect(() => openList().add(record('two'))).toThrow('has not been loaded');
    expect(storedIds()).toEqual(['one']);
  });

  it('falls back to the backup of a damaged file', () => {
    const list = loadedList();
    list.add(record('one'));
    list.add(record('two'));
    writeFileSync(file, '{"instances": [');
    expect(loadedList().records.map(({ id }) => id)).toEqual(['one']);
  });

  it('keeps files aside that nobody could read', () => {
    writeFileSync(file, '{"instances": [ {"id": "precious"');
    writeFileSync(`${file}.bak`, 'nothing');
    const list = loadedList();
    expect(list.records).toEqual([]);
    expect(readdirSync(folder)).toHaveLength(2);
    list.add(record('one'));
    list.add(record('two'));
    const aside = readdirSync(folder).filter((name) => name.endsWith('.damaged'));
    const texts = aside.map((name) => readFileSync(path.join(folder, name), 'utf8'));
    expect(texts.sort()).toEqual(['nothing', expect.stringContaining('precious')]);
    expect(storedIds()).toEqual(['one', 'two']);
  });

  it('takes no record whose id could lead to another folder, or to that of another record', () => {
    const ids = ['..', '', 'a/b', 'con', 'good', null, 'good'];
    writeFileSync(file, JSON.stringify({ instances: [...ids.map((id) => ({ id })), null] }));
    const list = loadedList();
    expect(list.records.map(({ id }) => id)).toEqual(['good']);
    list.add(record('one'));
    expect(readdirSync(folder).some((name) => name.endsWith('.damaged'))).toBe(true);
  });

  it('changes nothing when it cannot be saved', () => {
    const list = loadedList();
    list.add(record('one'));
    mkdirSync(`${file}.tmp`);
    expect(() => list.add(record('two'))).toThrow();
    expect(() => list.remove('one')).toThrow();
    expect(list.records.map(({ id }) => id)).toEqual(['one']);
    expect(storedIds()).toEqual(['one']);
  });

  it('stores pictures as files and leaves out fields without a value', () => {
    const icon = `data:image/png;base64,${Buffer.from('x').toString('base64')}`;
    const added = loadedList().add(record('one', { icon, memoryMax: undefined }));
    expect(added).not.toHaveProperty('memoryMax');
    expect(added.icon).toMatch(/^quenfall-icon:/);
    expect(existsSync(path.join(folder, 'icons', 'one'))).toBe(true);
    expect(readFileSync(file, 'utf8')).not.toContain('base64');
  });
});
