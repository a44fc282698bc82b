/*
 * Checks the storage requests from the page's side: most tests call them through `api`, then
 * compare the answer with what is left on disk. Before each test the data folder is wiped and
 * filled with a few five-byte files, so sizes can be predicted exactly. Tests that depend on
 * instances load them first and may then mark some as running. The last test leaves the requests
 * aside and drives `SizeComputation` with results that it hands out itself.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type { StorageItemSize } from '../../../bridge/records/storage.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { openPage } from '../../../tests/page.ts';
import {
  CACHE_DIR,
  DATA_DIR,
  INSTALLERS_DIR,
  INSTANCES_FILE,
  LIBRARIES_DIR,
  RUNTIME_DIR,
} from '../../core/paths.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
// Hands the installation manager to the registry.
import '../install/installation-manager.ts';
import { registerGameRunner } from '../launch/game-runner.ts';
import {
  createInstanceManager,
  getInstanceManager,
  registerInstanceManager,
} from '../records/instance-manager.ts';
import { registerStorageRequests } from './requests.ts';
import { SizeComputation } from './size-computation.ts';

let api: Api;
let running: string[];

beforeEach(() => {
  rmSync(DATA_DIR, { recursive: true, force: true });
  for (const folder of [CACHE_DIR, LIBRARIES_DIR, RUNTIME_DIR]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, 'file'), '12345');
  }
  running = [];
  // The runner gets a function, not the list, so a test can still assign `running` after this
  // registration.
  registerGameRunner(() => gamesThatRun(() => running));
  api = openPage(new RecordingPlatform());
  registerStorageRequests();
});

/**
 * The file has to be written before `initialize`. Registering a new manager each time keeps
 * instances of an earlier test out.
 */
async function loadInstances(...ids: string[]): Promise<void> {
  const instances = ids.map((id) => ({ id, name: id, type: 'custom' }));
  writeFileSync(INSTANCES_FILE, JSON.stringify({ instances }));
  registerInstanceManager(() => createInstanceManager());
  await getInstanceManager().initialize();
}

test('what lies in the data folder is listed and measured', async () => {
  await loadInstances('mine');
  const summary = await api.storage.getSummary();
  expect(summary.instances.map(({ id }) => id)).toContain('mine');
  expect(summary.totalBytes).toBeGreaterThan(summary.freeBytes);
  const sizes: StorageItemSize[] = [];
  api.storage.onItemSize((size) => sizes.push(size));
  await api.storage.computeSizes();
  // The 4 are the shared folders: libraries, assets, versions and runtime. A folder that fails to
  // be measured still counts, since it is told with size 0.
  expect(sizes).toHaveLength(summary.instances.length + 4);
  expect(sizes).toContainEqual({ kind: 'shared', id: 'libraries', sizeBytes: 5 });
});

test.each([
  ['an unknown folder', [], [], 'saves', 'Unknown shared folder: saves'],
  ['libraries in use', ['mine'], [], 'libraries', 'Shared folder not removable: libraries'],
  ['runtimes while a game runs', ['mine'], ['mine'], 'runtime', 'Instance is running: mine'],
  ['runtimes', ['mine'], [], 'runtime', undefined],
  ['libraries not in use', [], [], 'libraries', undefined],
])('clearing %s (error: $4)', async (_name, instances, playing, folder, error) => {
  await loadInstances(...instances);
  running = playing;
  const result = await api.storage.clearShared(folder);
  expect(result).toEqual(error ? { success: false, error } : { success: true });
  // Both folders start with one file each, so a refusal must leave 2 and a success 1.
  const left = [LIBRARIES_DIR, RUNTIME_DIR].flatMap((each) => readdirSync(each));
  expect(left).toHaveLength(error ? 2 : 1);
});

test('clearing a folder that is a link leaves another launcher’s files alone', async () => {
  await loadInstances();
  const theirs = mkdtempSync(path.join(tmpdir(), 'other-launcher-'));
  onTestFinished(() => rmSync(theirs, { recursive: true }));
  writeFileSync(path.join(theirs, 'own.jar'), '');
  // The real folder has to go first, because a link can't be created where something exists. The
  // type `junction` matters only on Windows, where such a link needs no special rights.
  rmSync(LIBRARIES_DIR, { recursive: true });
  symlinkSync(theirs, LIBRARIES_DIR, 'junction');
  expect(await api.storage.clearShared('libraries')).toEqual({ success: true });
  expect([theirs, LIBRARIES_DIR].map((folder) => readdirSync(folder))).toEqual([['own.jar'], []]);
});

test('the caches are emptied, and their size is told', async () => {
  const installerOf = (loader: string) => path.join(INSTALLERS_DIR, loader, 'installer.jar');
  for (const loader of ['forge', 'optifine']) {
    mkdirSync(path.dirname(installerOf(loader)), { recursive: true });
    writeFileSync(installerOf(loader), '12');
  }
  // The file in the cache gives 5 bytes and forge's installer 2. The 2 bytes of optifine's
  // installer stay, so they don't count.
  expect(await api.storage.clearCache()).toEqual({ success: true, freedBytes: 7 });
  expect(existsSync(path.join(CACHE_DIR, 'file'))).toBe(false);
  expect(existsSync(installerOf('forge'))).toBe(false);
  // The player has brought it, and nobody could fetch it again.
  expect(existsSync(installerOf('optifine'))).toBe(true);
});

test('a new measurement of sizes ends the one before', async () => {
  const first = Promise.withResolvers<number>();
  const sizes = [first.promise, Promise.resolve(2), Promise.resolve(3)];
  // Ignores the abort signal, so only the checks in `run` itself can silence the first run.
  const computation = new SizeComputation(() => sizes.shift()!);
  const told: string[] = [];
  const run = (name: string) =>
    computation.run(
      ['a', 'b'].map((id) => ({ kind: 'instance', id, path: id })),
      ({ id, sizeBytes }) => told.push(`${name} ${id} ${sizeBytes}`),
    );
  const before = run('first');
  const after = run('second');
  // By now the first run waits for its size of `a`, and the second has aborted it and taken the 2.
  // The 1 arrives too late: the first run returns without telling it and never asks for `b`, which
  // leaves the 3 to the second.
  first.resolve(1);
  await Promise.all([before, after]);
  expect(told).toEqual(['second a 2', 'second b 3']);
});
