/*
 * Tests the migrations on real files: `leave` puts down what an earlier launcher would have
 * written, and `startAgain` loads the program's modules afresh and runs all migrations on it.
 * Calling `startAgain` twice in a test shows what a second start does with the results of the
 * first. Only the files in the home folder and the recording platform outlast such a start, as
 * disk and system would.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AppSettings } from '../../bridge/records/settings.ts';
import { RecordingPlatform } from '../platform/recording.ts';

/**
 * Deleted with all its content before each test, so the variable must name a throwaway folder.
 */
const home = process.env.TARNWICK_HOME!;
const platform = new RecordingPlatform();

beforeEach(() => {
  rmSync(home, { recursive: true, force: true });
  // The platform is shared by all tests, so a login item set in one would otherwise show up in the
  // next.
  platform.app.loginItem = { openAtLogin: false, args: [] };
});

function leave(file: string, content: unknown): void {
  const target = path.join(home, file);
  mkdirSync(path.dirname(target), { recursive: true });
  // A string is written as it is, which lets a test leave damaged JSON such as '{'.
  writeFileSync(target, typeof content === 'string' ? content : JSON.stringify(content));
}

/** Starts the program anew on what lies in its folder, and returns its settings and marked versions. */
async function startAgain(): Promise<{
  settings: AppSettings;
  clientId: string;
  marked: string[];
}> {
  mkdirSync(home, { recursive: true });
  // Makes the imports below load new copies of the modules, so that the settings are read from
  // disk again. With static imports, the second start would still hold the first one's settings in
  // memory.
  vi.resetModules();
  const { setPlatform } = await import('../platform/current.ts');
  const { runMigrations } = await import('./migrations.ts');
  const { appSettings, getAnalyticsClientId } = await import('./settings.ts');
  const marked: string[] = [];
  // Must precede the migrations, since `applyLoginItem` asks for the current platform.
  setPlatform(platform);
  await runMigrations({
    versionJsonPath: (id) => path.join(home, 'data/versions', id, `${id}.json`),
    isVersionManaged: (id) => existsSync(path.join(home, 'data/versions', id, 'managed')),
    // Only notes the id and leaves no mark on disk. `void` drops the number that `push` returns.
    markVersionManaged: (id) => void marked.push(id),
  });
  return { settings: appSettings, clientId: getAnalyticsClientId(), marked };
}

test('the analytics id moves into the settings', async () => {
  leave('analytics-id.json', { clientId: 'old-id' });
  expect((await startAgain()).clientId).toBe('old-id');
  expect(existsSync(path.join(home, 'analytics-id.json'))).toBe(false);

  // An id that the settings already hold wins over a file that turns up later.
  leave('analytics-id.json', { clientId: 'later-id' });
  expect((await startAgain()).clientId).toBe('old-id');
});

test('a damaged file of one migration stays and keeps none of the others from running', async () => {
  // Parsing throws before the file is removed, so it is still there for another try at the next
  // start. `runMigrations` catches the error and goes on with the next migration.
  leave('analytics-id.json', '{');
  leave('settings.json', { autoLaunch: true });
  expect((await startAgain()).settings.autoLaunchMinimized).toBe(true);
  expect(existsSync(path.join(home, 'analytics-id.json'))).toBe(true);
});

// Only the first case is migrated. In the second the file already holds a choice, and in the third
// the program doesn't start at login at all.
test.each([
  [{ autoLaunch: true }, true],
  [{ autoLaunch: true, autoLaunchMinimized: false }, false],
  [{ autoLaunch: false }, false],
])('with the old settings %j the program starts in the tray: %s', async (stored, minimized) => {
  // The id's migration saves all settings first.
  leave('analytics-id.json', { clientId: 'old-id' });
  leave('settings.json', stored);
  expect((await startAgain()).settings.autoLaunchMinimized).toBe(minimized);
  const item = { openAtLogin: true, args: ['--hidden'] };
  // The login item is only rewritten along with the setting; otherwise it keeps the state from
  // `beforeEach`.
  expect(platform.app.loginItem).toEqual(minimized ? item : { openAtLogin: false, args: [] });
  // By now the file holds the key, so a second start must not change the value.
  expect((await startAgain()).settings.autoLaunchMinimized).toBe(minimized);
});

test('versions of earlier launchers are marked once', async () => {
  leave('data/versions/1.20.1/1.20.1.json', {});
  // Neither this folder nor the next is marked: this name isn't accepted as a version's, and the
  // other folder lacks its JSON file.
  leave('data/versions/un$afe/un$afe.json', {});
  leave('data/versions/empty/other.txt', '');
  expect((await startAgain()).marked).toEqual(['1.20.1']);
  // The first start left a marker file, so a version added later counts as the player's own.
  leave('data/versions/mine/mine.json', {});
  expect((await startAgain()).marked).toEqual([]);
});

test('in a library from another computer the player’s own versions stay unmarked', async () => {
  leave('data/versions/1.20.1/1.20.1.json', {});
  // One managed version is enough to leave all others unmarked, although the marker file doesn't
  // exist yet.
  leave('data/versions/1.20.1/managed', '');
  leave('data/versions/mine/mine.json', {});
  expect((await startAgain()).marked).toEqual([]);
});

test.skipIf(process.platform !== 'linux')('Linux gets the dedicated GPU once', async () => {
  leave('settings.json', { preferDedicatedGpu: false });
  const { settings } = await startAgain();
  expect(settings.preferDedicatedGpu).toBe(true);
  // The spread keeps `dedicatedGpuLinuxDefaultApplied` from the first start, so the player's later
  // `false` stands.
  leave('settings.json', { ...settings, preferDedicatedGpu: false });
  expect((await startAgain()).settings.preferDedicatedGpu).toBe(false);
});

// Each row gives a name, a file with its content, and whether the welcome then counts as
// completed. Built-in instances prove nothing about earlier use, and a list that can't be parsed
// counts as having no own instances.
test.each([
  ['no files', undefined, undefined, false],
  ['accounts', 'accounts.json', {}, true],
  ['an own instance', 'data/instances.json', { instances: [{ type: 'custom' }] }, true],
  [
    'built-in instances',
    'data/instances.json',
    { instances: [{ type: 'latest-release' }, { type: 'latest-snapshot' }] },
    false,
  ],
  ['a damaged instance list', 'data/instances.json', '{', false],
])('with %s the welcome counts as completed: $3', async (_name, file, content, completed) => {
  if (file) leave(file, content);
  expect((await startAgain()).settings.welcomeCompleted).toBe(completed);
});

test('after an import that was broken off the welcome comes again', async () => {
  const instances = ['whole', 'half'].map((id) => ({ id, type: 'custom' }));
  leave('data/instances.json', { instances });
  // One unfinished copy outweighs the whole instance beside it, so the rest can still be imported.
  leave('data/instances/half/.copy-unfinished', '');
  expect((await startAgain()).settings.welcomeCompleted).toBe(false);
});

test('a CurseForge key in clear disappears from the disk', async () => {
  leave('settings.json', { curseforgeApiKey: 'my-key' });
  expect((await startAgain()).settings.curseforgeApiKey).toBe('my-key');
  // The backup is checked as well, since the key could survive there after the settings were
  // rewritten.
  for (const file of ['settings.json', 'settings.json.bak']) {
    expect(readFileSync(path.join(home, file), 'utf8')).not.toContain('my-key');
  }
  // The key must still be readable from what the first start stored, not merely be gone from the
  // files.
  expect((await startAgain()).settings.curseforgeApiKey).toBe('my-key');
});
