/*
 * Checks what loading does to stored instance records, from filling in lost fields to adding the
 * built-in instances. `load` writes a records file, starts a new manager on it and returns what
 * was saved afterwards, so the tests see the outcome of all repair steps together. Versions that a
 * record refers to must be stored with `storeVersion` before `load` runs. The services are shared
 * by the tests, while the data folder is removed before each one.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { startServices, type Services } from '../../../tests/services/all.ts';
import { systemClock } from '../../base/clock.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { DATA_DIR, INSTANCES_DIR, INSTANCES_FILE, VERSIONS_DIR } from '../../core/paths.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { isVersionManaged, markVersionManaged } from '../../gamefiles/versions/version-folders.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import {
  createInstanceManager,
  getInstanceManager,
  registerInstanceManager,
} from './instance-manager.ts';

let services: Services;
beforeAll(async () => {
  setPlatform(new RecordingPlatform());
  services = await startServices();
  replaceEndpoints(services.endpoints);
});
afterAll(() => services.stop());
beforeEach(() => rmSync(DATA_DIR, { recursive: true, force: true }));

type Stored = Partial<InstanceRecord> & { playTimeByDay?: Record<string, number> };

/** What becomes of stored records at a start, by id. */
async function load(...instances: Stored[]): Promise<Record<string, InstanceRecord>> {
  mkdirSync(DATA_DIR, { recursive: true });
  // The test's own fields come last and win over these defaults. One that is set to `undefined`
  // wins too, and `JSON.stringify` then drops it: that is how a test stores a record that lacks a
  // field.
  const records = instances.map((record) => ({
    name: record.id,
    type: 'custom',
    versionId: '1.20.4',
    gameType: 'vanilla',
    minecraftVersion: '1.20.4',
    directory: '/an/old/place',
    playTime: 0,
    ...record,
  }));
  writeFileSync(INSTANCES_FILE, JSON.stringify({ instances: records }));
  // A new manager has to read the file just written, instead of going on with the list of an
  // earlier load.
  registerInstanceManager(createInstanceManager);
  await getInstanceManager().initialize();
  const saved: InstanceRecord[] = JSON.parse(readFileSync(INSTANCES_FILE, 'utf8')).instances;
  // A correction made only in memory would be lost at the next start, so the file must agree with
  // the manager.
  expect(saved).toEqual(getInstanceManager().getInstances());
  return Object.fromEntries(saved.map((record) => [record.id, record]));
}

const loadOne = async (record: Stored) => (await load({ id: 'one', ...record })).one!;

/**
 * Writes only the description, under a folder and file name that both carry the id. No jar or
 * library is there.
 */
function storeVersion(id: string, version: Partial<VersionJson> = {}): void {
  mkdirSync(path.join(VERSIONS_DIR, id), { recursive: true });
  writeFileSync(path.join(VERSIONS_DIR, id, `${id}.json`), JSON.stringify({ id, ...version }));
}

it('brings records to where the data folder is now', async () => {
  expect(await loadOne({})).toMatchObject({ directory: path.join(INSTANCES_DIR, 'one') });
});

it('fills in the name and the versions that a record lacks', async () => {
  const lost = { name: undefined, minecraftVersion: undefined };
  expect(await loadOne(lost)).toMatchObject({ name: 'one', minecraftVersion: '1.20.4' });
  expect(await loadOne({ ...lost, versionId: undefined })).toMatchObject({ versionId: '' });
});

it('leaves out values that nobody could use', async () => {
  // The empty `modpackInfo` has no `projectId`, on which a later repair step calls `startsWith`,
  // so it must be gone by then. `memoryMax` shows that wrong fields don't take a usable one with
  // them.
  const wrong = { icon: 5, jvmArgs: '-Xmx2G', resolution: null, modpackInfo: {} };
  const record = await loadOne({ ...wrong, memoryMax: 2048 } as unknown as Stored);
  expect(record).toMatchObject({ memoryMax: 2048 });
  for (const field of Object.keys(wrong)) expect(record).not.toHaveProperty(field);
});

it.each([
  [-3, 0],
  ['5', 0],
  [5, 5],
])('reads a session count of %j as %i', async (sessionCount, expected) => {
  expect((await loadOne({ sessionCount: sessionCount as number })).sessionCount).toBe(expected);
});

it('takes over the play time of each day that earlier launchers stored', async () => {
  // The Swedish locale writes a local date as year-month-day, the form of the stored keys.
  const day = new Date().toLocaleDateString('sv');
  const records = await load(
    { id: 'one', playTimeByDay: { [day]: 60 } },
    { id: 'two', playTimeByDay: { [day]: 30 } },
  );
  expect(records.one).not.toHaveProperty('playTimeByDay');
  // Both records count towards the same day: 60 + 30 = 90 seconds.
  expect(getInstanceManager().getPlaytimeSummary().daily.at(-1)).toEqual({ day, seconds: 90 });
});

it('finds the loader versions that records lack', async () => {
  storeVersion('stored', { libraries: [{ name: 'net.fabricmc:fabric-loader:0.14.9' }] });
  // The first record gets its loader version from the library name in its stored description. The
  // version `gone` isn't stored, so the other two depend on the loader service, which has an
  // answer for 1.20.4 but none for `unknown`.
  const records = await load(
    { id: 'one', gameType: 'fabric', versionId: 'stored' },
    { id: 'two', gameType: 'quilt', versionId: 'gone' },
    { id: 'three', gameType: 'quilt', versionId: 'gone', minecraftVersion: 'unknown' },
  );
  expect(records.one?.loaderVersion).toBe('0.14.9');
  expect(records.two?.loaderVersion).toBe('0.15.3');
  expect(records.three).not.toHaveProperty('loaderVersion');
});

it('finds the game version behind a loader’s version with a name of its own', async () => {
  const libraries = [{ name: 'net.fabricmc:fabric-loader:0.14.9' }];
  storeVersion('mine', { inheritsFrom: 'base' });
  storeVersion('base', { inheritsFrom: '1.20.1', libraries });
  // Equal names are what sets off the search for the game version. It follows `mine` to `base` and
  // ends at 1.20.1, which `base` names as its parent.
  const own = { versionId: 'mine', minecraftVersion: 'mine' };
  expect(await loadOne({ ...own, gameType: 'fabric' })).toMatchObject({
    minecraftVersion: '1.20.1',
    loaderVersion: '0.14.9',
  });
  // A custom client keeps its own name as the game version, although it has the same parents.
  expect(await loadOne({ ...own, gameType: 'custom' })).toMatchObject(own);
});

it('gives Babric the Java that its mods want, unless the player has chosen one', async () => {
  const babric = { gameType: 'babric', loaderVersion: '0.15.3' } as const;
  const records = await load(
    { id: 'old', ...babric, javaComponent: 'jre-legacy' },
    { id: 'chosen', ...babric, javaComponent: 'java-runtime-delta' },
  );
  expect(records.old).not.toHaveProperty('javaComponent');
  expect(records.chosen?.javaComponent).toBe('java-runtime-delta');

  // The value that the load has just removed must survive once it is set through `updateInstance`.
  // The value alone therefore can't decide whether it is dropped.
  getInstanceManager().updateInstance('old', { javaComponent: 'jre-legacy' });
  registerInstanceManager(createInstanceManager);
  await getInstanceManager().initialize();
  expect(getInstanceManager().getInstance('old')?.javaComponent).toBe('jre-legacy');
});

it('tells the game’s own versions from the player’s clients', async () => {
  // Without a stored manifest, the set of the game's own versions is empty and neither 1.20.4 nor
  // 1.20.1 would get its marker.
  await getVersionCache().getVanillaManifest({ refresh: true });
  storeVersion('1.20.4');
  storeVersion('1.20.1');
  storeVersion('client');
  storeVersion('jar-mods', { jarMods: { base: { url: '', sha1: '' }, files: [] } });
  // The marker alone would let this version pass as the game's own. Its `jarMods` outweigh that:
  // the record becomes custom, and a later step takes the marker away.
  markVersionManaged('jar-mods');
  // `own-client` and `pack` play the same version, but records of type `modpack` are passed over,
  // so only the first becomes custom.
  const records = await load(
    { id: 'lost-marker', versionId: '1.20.4' },
    { id: 'restored', versionId: '1.20.1', gameType: 'custom' },
    { id: 'own-client', versionId: 'client' },
    { id: 'modified', versionId: 'jar-mods' },
    { id: 'pack', versionId: 'client', type: 'modpack' },
  );
  expect(records).toMatchObject({
    'lost-marker': { gameType: 'vanilla' },
    restored: { gameType: 'vanilla' },
    'own-client': { gameType: 'custom', minecraftVersion: 'client' },
    modified: { gameType: 'custom' },
    pack: { gameType: 'vanilla' },
  });
  expect(['1.20.4', '1.20.1', 'client', 'jar-mods'].map((id) => isVersionManaged(id))).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

it('takes a client in which OptiFine runs on Forge for one of Forge', async () => {
  const optifine = { name: 'optifine:OptiFine:1.12.2_HD_U_G5' };
  storeVersion('alone', { libraries: [optifine], inheritsFrom: '1.12.2' });
  storeVersion('on-forge', { libraries: [optifine], inheritsFrom: 'forge' });
  storeVersion('forge', { libraries: [{ name: 'net.minecraftforge:forge:1.12.2-14.23.5.2860' }] });
  // Library names are collected along the whole chain. For `on-forge` that yields OptiFine and
  // Forge, and Forge decides; for `alone` there is only OptiFine, as 1.12.2 isn't stored.
  const records = await load(
    { id: 'alone', versionId: 'alone', gameType: 'optifine' },
    { id: 'on-forge', versionId: 'on-forge', gameType: 'optifine' },
  );
  expect(records).toMatchObject({
    alone: { gameType: 'optifine' },
    'on-forge': { gameType: 'forge' },
  });
});

it('cuts the link to a pack that came from a file', async () => {
  const modpackInfo = {
    projectId: 'local:one',
    versionId: 'local:one',
    source: 'modrinth',
  } as const;
  // The `local:` prefix of the project id decides, whatever `source` says.
  expect(await loadOne({ modpackInfo })).not.toHaveProperty('modpackInfo');
});

it.each([
  [['one'], ['latest-release', 'latest-snapshot', 'one']],
  [
    ['one', 'latest-snapshot', 'two'],
    ['one', 'latest-snapshot', 'latest-release', 'two'],
  ],
  [
    ['latest-release', 'one'],
    ['latest-release', 'latest-snapshot', 'one'],
  ],
])('gives %j the built-in instances they lack', async (stored, expected) => {
  // A missing built-in instance goes right after the last one present, or to the front if there is
  // none. With `one, latest-snapshot, two`, the last is at index 1, so `latest-release` lands at
  // index 2.
  const records = await load(
    ...stored.map((id) => ({
      id,
      icon: 'Stone',
      ...(id.startsWith('latest') && { type: id as 'latest-release' }),
    })),
  );
  expect(Object.keys(records)).toEqual(expected);
  // In the last case the stored icon is `Stone`, so this also shows that built-in instances get
  // their icon back.
  expect(records['latest-release']?.icon).toBe('Grass');
  expect(existsSync(path.join(INSTANCES_DIR, 'latest-snapshot'))).toBe(true);
});

it('loads the records even while the drive of a built-in instance is away', async () => {
  mkdirSync(INSTANCES_DIR, { recursive: true });
  const folder = path.join(INSTANCES_DIR, 'latest-release');
  // The target is never created, so the link leads nowhere. The type `junction` matters only on
  // Windows, where such a link needs no special rights.
  symlinkSync(path.join(DATA_DIR, 'away'), folder, 'junction');
  expect(await loadOne({})).toMatchObject({ name: 'one' });
});

it('makes both built-in instances at one time, so that lists by age keep them in order', async () => {
  let time = 0;
  // Each reading of this clock is one higher than the last, so equal times prove that both
  // instances share a single reading.
  const clock = { ...systemClock, now: () => time++ };
  registerInstanceManager(() => createInstanceManager({ clock }));
  await getInstanceManager().initialize();
  // No records file exists here, so the list holds just the two built-in instances, the release
  // first.
  const [release, snapshot] = getInstanceManager().getInstances();
  expect(snapshot!.createdAt).toBe(release!.createdAt);
});
