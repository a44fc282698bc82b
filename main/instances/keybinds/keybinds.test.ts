/*
 * Checks that the keybind tables agree with each other, then reads and saves an instance's keys
 * through the page's API and compares the bytes of a real "options.txt". The instance tests share
 * one record, its temporary folder, a game version and a list of running games, which are set anew
 * before each test. The manager and the game runner get functions that read these variables, so a
 * test can change them after the setup, but must do so before the request that depends on them.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { KeybindView } from '../../../bridge/records/keybinds.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { openPage } from '../../../tests/page.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { registerGameRunner } from '../launch/game-runner.ts';
import { registerInstanceManager, type InstanceManager } from '../records/instance-manager.ts';
import { matchKeybindProfile } from './keybind-profile.ts';
import { BINDINGS, CATEGORY_ORDERS, KEYS, VERSIONS } from './keybind-tables.ts';
import { registerKeybindRequests } from './requests.ts';

test('the tables of versions, keys and bindings fit together', () => {
  const keys = KEYS.map(([name]) => name);
  const categories = CATEGORY_ORDERS.flatMap(([, ...names]) => names);
  // The id is part of the compared array so that a failure tells which binding is wrong. A last
  // version that isn't in VERSIONS has index -1 and fails from <= to, so it needs no check of its
  // own.
  for (const [id, key, category, first, last] of BINDINGS) {
    const known = [keys.includes(key!), categories.includes(category!)];
    const [from, to] = [VERSIONS.indexOf(first!), VERSIONS.indexOf(last!)];
    expect([id, ...known, from >= 0 && from <= to]).toEqual([id, true, true, true]);
  }
  // Catches rows lost or added by accident. These counts change with the tables.
  expect([VERSIONS.length, KEYS.length, BINDINGS.length]).toEqual([128, 129, 84]);
  for (const column of [1, 2]) {
    // No number may stand twice in a column: the map from old numbers to names would keep only the
    // last key. Mouse buttons and keyboard keys are counted apart. Keys without an old number,
    // such as F20, are skipped, but the "0" of key.keyboard.unknown is a non-empty string and
    // stays.
    const codes = KEYS.flatMap(([name, ...rest]) => {
      const code = rest[column - 1];
      return code ? [`${name!.startsWith('key.mouse')} ${code}`] : [];
    });
    expect(new Set(codes).size).toBe(codes.length);
  }
});

// A listed version matches itself. The snapshot 23w51b came out eleven days after 1.20.4 and takes
// its bindings, and 99.1 falls back to the newest. A version without a date gives NaN, which no
// comparison accepts, and rd-132211 is older than the first listed version, so neither has a
// match.
test.each([
  ['1.12.2', '1.12.2'],
  ['23w51b', '1.20.4'],
  ['99.1', '26.2'],
  ['my-version', undefined],
  ['rd-132211', undefined],
])('%s has the bindings of %s', async (version, basedOn) => {
  // A few dates are enough: listed versions that are missing here also give NaN and are passed
  // over.
  const times = new Map([
    ['rd-132211', '2009-05-13T20:11:00+00:00'],
    ['b1.0', '2010-12-19T22:00:00+00:00'],
    ['1.20.4', '2023-12-07T12:56:20+00:00'],
    ['23w51b', '2023-12-18T12:53:32+00:00'],
    ['26.2', '2026-06-01T12:00:00+00:00'],
    ['99.1', '2099-01-01T00:00:00+00:00'],
  ]);
  expect((await matchKeybindProfile(version, async () => times))?.basedOn).toBe(basedOn);
});

describe('an instance', () => {
  let instance: InstanceRecord;
  let version: string;
  let running: string[];
  let api: Api['instances'];

  beforeEach(() => {
    const directory = mkdtempSync(path.join(tmpdir(), 'keybinds-'));
    instance = { id: 'one', directory } as InstanceRecord;
    version = '1.20.1';
    running = [];
    const manager: Partial<InstanceManager> = {
      getInstance: (id) => (id === 'one' ? instance : null),
      getGameVersion: async () => version,
    };
    registerInstanceManager(() => manager as InstanceManager);
    registerGameRunner(() => gamesThatRun(() => running));
    api = openPage(new RecordingPlatform()).instances;
    registerKeybindRequests();
  });
  // With force, this also succeeds after the test that removes the folder itself.
  afterEach(() => rmSync(instance.directory, { recursive: true, force: true }));

  // A function, because the folder is known only once beforeEach has run.
  const options = () => path.join(instance.directory, 'options.txt');
  const keyOf = ({ bindings }: KeybindView, id: string) =>
    bindings.find((binding) => binding.id === id)?.currentKey;

  test('of an old version keeps its keys as numbers, and every byte of the rest', async () => {
    version = '1.12.2';
    // These latin1 bytes aren't valid UTF-8, so reading and writing the file as UTF-8 would
    // replace them. The last line has a note after its number, which must stay behind the key's
    // name in the view.
    const rest = Buffer.from('lang:\xe4\r\nkey_\xcf\xf0:45\r\nkey_map:24:CONTROL\r\n', 'latin1');
    writeFileSync(options(), Buffer.concat([Buffer.from('key_key.forward:17\r\n'), rest]));
    const view = await api.getKeybinds('one');
    expect(view).toMatchObject({ supported: true, basedOn: '1.12.2' });
    // Of the 129 keys, ten have no old number and can't be chosen: F20 to F25, both Windows keys
    // and the two world keys.
    expect(view.keys).toHaveLength(119);
    expect(view.foreign).toEqual([
      { id: '\xcf\xf0', currentKey: 'key.keyboard.x' },
      { id: 'map', currentKey: 'key.keyboard.o:CONTROL' },
    ]);
    expect(keyOf(view, 'key.forward')).toBe('key.keyboard.w');

    // The first key could be stored as 200, but F20 has no old number, and one such key refuses
    // the whole set.
    const refused = { 'key.forward': 'key.keyboard.up', 'key.back': 'key.keyboard.f20' };
    expect(await api.saveKeybinds('one', refused)).toEqual({
      success: false,
      errorCode: 'unknown_key',
      error: 'key.keyboard.f20',
    });
    const changes = { 'key.forward': 'key.keyboard.up', 'key.attack': 'key.mouse.right' };
    expect(await api.saveKeybinds('one', changes)).toEqual({ success: true });
    // The file had no line for key.attack, so it comes last, with the file's own line end. The
    // line of key.forward changes where it stands.
    const added = Buffer.from('key_key.attack:-99\r\n');
    const expected = Buffer.concat([Buffer.from('key_key.forward:200\r\n'), rest, added]);
    expect(readFileSync(options()).equals(expected)).toBe(true);
  });

  test('of a new version keeps its keys by name, also those of mods', async () => {
    version = '1.21.11';
    expect(keyOf(await api.getKeybinds('one'), 'key.sneak')).toBe('key.keyboard.left.shift');
    const changes = { 'key.mod.open': 'key.keyboard.f20', 'key.debug.crash': 'key.keyboard.k' };
    expect(await api.saveKeybinds('one', changes)).toEqual({ success: true });
    // There was no file, so the format line is put first to mark the keys as names.
    const saved =
      'version:1519\nkey_key.mod.open:key.keyboard.f20\nkey_key.debug.crash:key.keyboard.k\n';
    expect(readFileSync(options(), 'utf8')).toBe(saved);
    const view = await api.getKeybinds('one');
    // The debug binding was saved too, but it is hidden, not foreign: only ids that the profile
    // doesn't know are listed.
    expect(view.foreign).toEqual([{ id: 'key.mod.open', currentKey: 'key.keyboard.f20' }]);
    for (const id of ['key.smoothCamera', 'key.spectatorOutlines']) {
      expect(keyOf(view, id)).toBe('key.keyboard.unknown');
    }
    expect(view.categories).not.toContain('key.categories.debug');
    expect(view.keys).toHaveLength(129);
  });

  // The instance has version 1.20.1, which knows names, yet the file decides. Format 1343 is below
  // 1444, the first with names; the other file has no format, but its line with a bare number
  // shows the old form. Neither may gain a name or a new format line.
  test.each([
    ['of 1.12', 'version:1343\nkey_key.forward:17\n'],
    ['of 1.8', 'key_key.forward:17\n'],
  ])('of a new version keeps the old format of a file %s', async (_, text) => {
    writeFileSync(options(), text);
    expect(keyOf(await api.getKeybinds('one'), 'key.forward')).toBe('key.keyboard.w');
    const save = (key: string) => api.saveKeybinds('one', { 'key.sneak': key });
    expect(await save('key.keyboard.f20')).toMatchObject({ errorCode: 'unknown_key' });
    expect(await save('key.keyboard.x')).toEqual({ success: true });
    expect(readFileSync(options(), 'utf8')).toBe(`${text}key_key.sneak:45\n`);
  });

  test('loses no option of a file with mixed line ends', async () => {
    writeFileSync(options(), 'version:3465\nkey_key.sneak:key.keyboard.x\nlang:de_de\r\nfov:0.5\n');
    expect(await api.saveKeybinds('one', { 'key.sneak': 'key.keyboard.k' })).toEqual({
      success: true,
    });
    // A single "\r\n" decides for the whole file, so all lines end that way after saving. The last
    // empty string comes from the final line end.
    expect(readFileSync(options(), 'utf8').split('\r\n')).toEqual([
      'version:3465',
      'key_key.sneak:key.keyboard.k',
      'lang:de_de',
      'fov:0.5',
      '',
    ]);
  });

  test('keeps the link to an "options.txt" that instances share', async () => {
    version = '1.21.11';
    const shared = path.join(instance.directory, 'shared.txt');
    writeFileSync(shared, 'version:3955\nlang:de_de\n');
    symlinkSync(shared, options());
    expect(await api.saveKeybinds('one', { 'key.sneak': 'key.keyboard.k' })).toEqual({
      success: true,
    });
    expect(readFileSync(shared, 'utf8')).toBe(
      'version:3955\nlang:de_de\nkey_key.sneak:key.keyboard.k\n',
    );
    // Putting a new file in the link's place would leave the shared file unchanged for the other
    // instances.
    expect(lstatSync(options()).isSymbolicLink()).toBe(true);
  });

  test('is left alone while its game runs, and with an unreadable file', async () => {
    running = ['one'];
    const save = () => api.saveKeybinds('one', { 'key.sneak': 'key.keyboard.k' });
    expect(await save()).toEqual({ success: false, errorCode: 'instance_running' });
    running = [];
    // A folder with the file's name makes reading fail. Saving reports that in its answer, while
    // getting the keys rejects.
    mkdirSync(options());
    expect(await save()).toEqual({ success: false, error: expect.stringContaining('EISDIR') });
    await expect(api.getKeybinds('one')).rejects.toThrow('EISDIR');
    expect(await api.getKeybinds('none')).toMatchObject({ supported: false, bindings: [] });
  });

  test('makes no new folder in place of one that was renamed', async () => {
    instance.lastPlayed = '2026-01-01T00:00:00.000Z';
    // The record still names the folder, so a save that created missing folders would bring it
    // back with nothing but the options in it.
    rmSync(instance.directory, { recursive: true });
    const answer = await api.saveKeybinds('one', { 'key.sneak': 'key.keyboard.k' });
    expect(answer).toMatchObject({ error: expect.stringContaining('folder') });
    expect(existsSync(instance.directory)).toBe(false);
  });
});
