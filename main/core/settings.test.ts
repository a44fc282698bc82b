/*
 * Tests the settings store on real files in a temporary folder, with a cipher that reverses text
 * and can be made to fail. Calling `load` again makes a new store on the same file, as a restart
 * would, so what it shows has been through the disk. The folder, the file and `canEncrypt` are
 * shared variables that are set anew before each test.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SettingsChange } from '../../bridge/records/settings.ts';
import { SettingsStore } from './settings-store.ts';

let folder: string;
let file: string;
let canEncrypt: boolean;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'settings-'));
  file = path.join(folder, 'settings.json');
  canEncrypt = true;
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Reverses texts, which is enough to see where a text went through it. */
function reverse(text: string): string {
  // Encrypting and decrypting both come through here, so both fail while the keyring is away.
  if (!canEncrypt) throw new Error('no keyring');
  return text.split('').toReversed().join('');
}

function load(stored?: unknown): SettingsStore {
  // Without an argument the file stays as it is. `load({})` differs from that: it writes a file
  // that exists but has no keys.
  if (stored !== undefined) writeFileSync(file, JSON.stringify(stored));
  return new SettingsStore({
    file,
    cipher: () => ({ encrypt: reverse, decrypt: reverse, describe: () => 'reversed' }),
    platform: 'linux',
  });
}

const onDisk = (name = file): string => readFileSync(name, 'utf8');

test('changes, unknown keys and the client id survive a restart', () => {
  const before = load({ fromTheFuture: [1], autoLaunch: true });
  // The first call makes the id and saves it at once.
  const id = before.getAnalyticsClientId();
  before.change({ minimizeToTray: false });
  const after = load();
  expect(after.values).toMatchObject({
    fromTheFuture: [1],
    autoLaunch: true,
    minimizeToTray: false,
  });
  expect(after.getAnalyticsClientId()).toBe(id);
  // An id that is already there wins over an adopted one.
  after.adoptAnalyticsClientId('another');
  expect(after.getAnalyticsClientId()).toBe(id);
  expect(after.values).not.toHaveProperty('clientId');
});

test('settings that could not be saved are saved later', () => {
  // The fake clock must be in place before the save fails, or the retry would wait on a real
  // timer.
  vi.useFakeTimers();
  const settings = load({});
  // Nothing can be written where a folder lies.
  mkdirSync(`${file}.tmp`);
  expect(settings.change({ minimizeToTray: false })).toBe(false);
  expect(settings.values.minimizeToTray).toBe(false);
  rmSync(`${file}.tmp`, { recursive: true });
  // This is the store's retry delay. The retry writes the values as they are by then.
  vi.advanceTimersByTime(10_000);
  expect(load().values.minimizeToTray).toBe(false);
  vi.useRealTimers();
});

test.each([
  ['no file', undefined, false],
  ['a file from before that setting', {}, true],
  ['a stored false', { welcomeCompleted: false }, false],
])('with %s the welcome counts as completed: $2', (_name, stored, completed) => {
  expect(load(stored).values.welcomeCompleted).toBe(completed);
});

// Only 17 stays: `auto` and `other` aren't known sources, and `x` isn't a number. The flag
// `exampleFlag` goes because `yes` isn't a boolean, `unknown` because no such flag exists, and
// null options count as empty.
test('drops stored overrides and flags that mean nothing', () => {
  const { values } = load({
    javaSourceOverrides: { 17: 'temurin', 21: 'auto', x: 'zulu', 8: 'other' },
    featureFlags: { exampleFlag: 'yes', unknown: true },
    defaultOptions: null,
  });
  expect(values).toMatchObject({
    javaSourceOverrides: { 17: 'temurin' },
    featureFlags: {},
    defaultOptions: {},
  });
});

test('a damaged file costs at most the last change', () => {
  const store = load();
  store.change({ autoLaunch: true });
  // The second save moves the state with true to the backup, so that is what comes back once the
  // live file is cut off.
  store.change({ autoLaunch: false });
  writeFileSync(file, '{"autoLau');
  expect(load().values.autoLaunch).toBe(true);
  rmSync(`${file}.bak`);
  // Loading from the backup didn't mend the live file, so without the backup just the defaults
  // remain. `welcomeCompleted: false` proves it: a readable file without that key would give true.
  expect(load().values).toMatchObject({ autoLaunch: false, welcomeCompleted: false });
});

test('options merge by field and flags by id', () => {
  const store = load({ defaultOptions: { envVars: 'A=1', wrapperCommand: 'nice' } });
  // The explicit undefined replaces `nice` in the merge, and JSON then leaves the key out, so a
  // field can be removed this way. `envVars` isn't mentioned and stays.
  store.change({ defaultOptions: { jvmArgs: ['-Xss1m'], wrapperCommand: undefined } });
  expect(load().values.defaultOptions).toEqual({ envVars: 'A=1', jvmArgs: ['-Xss1m'] });

  store.change({ featureFlags: { exampleFlag: true, unknown: true } });
  expect(load().values.featureFlags).toEqual({ exampleFlag: true });
  // Null isn't a boolean, so the stored flag is dropped and its default applies again.
  store.change({ featureFlags: { exampleFlag: null } });
  expect(load().values.featureFlags).toEqual({});
});

test('a failing listener does not keep the change from the next', () => {
  const store = load();
  const heard: SettingsChange[] = [];
  // Listeners run in the order they were added, so this one throws before the next gets its turn.
  store.onChange(() => {
    throw new Error('broken');
  });
  const stop = store.onChange((change) => heard.push(change));
  store.announce({ secureDns: false });
  stop();
  store.announce({ secureDns: true });
  expect(heard).toEqual([{ secureDns: false }]);
});

test('the CurseForge key is encrypted on disk and clear for readers', () => {
  load().change({ curseforgeApiKey: 'my-key' });
  expect(onDisk()).not.toContain('my-key');
  const store = load();
  // The spread goes through the getter that the store defines for the key; it must stay
  // enumerable, or copies would lack the key.
  expect({ ...store.values }.curseforgeApiKey).toBe('my-key');

  store.change({ curseforgeApiKey: '' });
  expect(load().values.curseforgeApiKey).toBe('');
});

test('a key that earlier versions stored in clear leaves both files', () => {
  const clear = { curseforgeApiKey: 'my-key' };
  // The backup holds the clear key as well, so rewriting the live file alone wouldn't be enough.
  writeFileSync(`${file}.bak`, JSON.stringify(clear));
  const store = load(clear);
  expect(store.values.curseforgeApiKey).toBe('my-key');
  store.removeClearSecrets();
  expect(onDisk() + onDisk(`${file}.bak`)).not.toContain('my-key');
  expect(load().values.curseforgeApiKey).toBe('my-key');
});

test('a keyring that is away now does not lose the key', () => {
  load().change({ curseforgeApiKey: 'my-key' });
  canEncrypt = false;
  const store = load();
  expect(store.values.curseforgeApiKey).toBe('');
  // This save happens while the key can't be decrypted. It must write the sealed text back
  // unchanged, not the empty string that readers see.
  store.change({ autoLaunch: true });
  canEncrypt = true;
  // The same store reads the key again once the keyring is back, so a failed decryption isn't
  // remembered as an empty key.
  expect(store.values.curseforgeApiKey).toBe('my-key');
  expect(load().values.curseforgeApiKey).toBe('my-key');
});

test('a key that cannot be encrypted is kept for this run only', () => {
  canEncrypt = false;
  const store = load();
  store.change({ curseforgeApiKey: 'my-key' });
  expect(store.values.curseforgeApiKey).toBe('my-key');
  // Without encryption the key stays in memory and is left out of the file, rather than written in
  // clear.
  expect(onDisk()).not.toContain('my-key');
});
