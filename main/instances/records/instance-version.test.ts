/*
 * Checks how an instance's version is repaired, how an instance of another launcher is taken over,
 * and how a loader or a Java architecture is read from raw data. Most tests go through a real
 * instance manager that talks to local services, which can be told to fail and to recover. Version
 * descriptions are real files under the data folder, so a test prepares a damaged state by writing
 * one. Installers are replaced by a recorder, and assertions look at its calls instead of at
 * installed files. The data folder, the version cache, the recorder and the manager are renewed
 * before each test, so no test depends on another.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { startServices, type Services } from '../../../tests/services/all.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { DATA_DIR, INSTANCES_DIR, VERSIONS_DIR } from '../../core/paths.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import {
  type InstallationManager,
  registerInstallationManager,
} from '../install/installation-manager.ts';
import { findInstalledLoader } from './import-instance.ts';
import {
  createInstanceManager,
  type InstanceManager,
  registerInstanceManager,
} from './instance-manager.ts';
import { machOArchitecture } from './java-architecture.ts';

let services: Services;
let instances: InstanceManager;
/**
 * The calls to the fake installer since the test began. `toMatchObject` also compares an array's
 * length, so an unexpected second install fails a test.
 */
let installs: object[];

beforeAll(async () => {
  setPlatform(new RecordingPlatform());
  services = await startServices();
  replaceEndpoints(services.endpoints);
  // Reports success but writes nothing. A passing repair of Forge or NeoForge therefore shows that
  // the right installer was asked for, not that a version is in place afterwards.
  const install = async (target: object, wanted?: object) => {
    installs.push({ target, wanted });
    return { success: true, instanceId: '', instanceDir: '' } as const;
  };
  // Holds just the two methods that these tests reach. Code that calls another method of the
  // manager fails here, because the cast hides that it is undefined.
  const installer: Partial<InstallationManager> = {
    installVanilla: install,
    installModded: install,
  };
  registerInstallationManager(() => installer as InstallationManager);
});
afterAll(() => services.stop());

beforeEach(async () => {
  // Has to come before the new manager, which would otherwise start with the records of the test
  // before. `force` makes a missing folder no error.
  rmSync(DATA_DIR, { recursive: true, force: true });
  // The object also holds members that can't recover, such as the `stop` function, so each one is
  // asked first.
  Object.values(services).forEach((service) => 'recover' in service && service.recover());
  // A list kept from an earlier test would answer in place of a service that is meant to fail.
  getVersionCache().clearCache();
  installs = [];
  instances = createInstanceManager();
  registerInstanceManager(() => instances);
  await instances.initialize();
});

/**
 * Registers a vanilla 1.20.4 instance, then changes the given fields. What a test leaves out keeps
 * its base value: `{ gameType: 'forge' }` still has version 1.20.4 and no loader version.
 */
const add = (fields: Partial<InstanceRecord>): InstanceRecord => {
  instances.registerModpackInstance({
    id: 'one',
    directory: path.join(INSTANCES_DIR, 'one'),
    name: 'One',
    versionId: '1.20.4',
    gameType: 'vanilla',
    minecraftVersion: '1.20.4',
    projectId: 'p',
    modpackVersionId: 'v',
    source: 'modrinth',
    linked: false,
  });
  return instances.updateInstance('one', fields);
};

const versionFile = (id: string): string => path.join(VERSIONS_DIR, id, `${id}.json`);

/**
 * Writes the description as given, replacing a stored one. With nothing but an `id` it is valid
 * JSON that can't be launched, which is how the tests make a damaged version.
 */
function storeVersion(version: Partial<VersionJson> & { id: string }): void {
  mkdirSync(path.dirname(versionFile(version.id)), { recursive: true });
  writeFileSync(versionFile(version.id), JSON.stringify(version));
}

describe('a repair of version data', () => {
  it('replaces a description that makes no sense, once there is a better one', async () => {
    add({});
    storeVersion({ id: '1.20.4' });
    await expect(instances.resolveInstanceVersion('one')).rejects.toThrow('has no asset index');
    // With the download failing, the repair has nothing better to offer, so the useless file has
    // to stay as it was.
    services.mojang.trouble('/v1/packages', { status: 404 });
    expect(await instances.repairVersionManifest('one')).toMatchObject({ repaired: false });
    expect(JSON.parse(readFileSync(versionFile('1.20.4'), 'utf8'))).toEqual({ id: '1.20.4' });
    services.mojang.recover();
    expect(await instances.repairVersionManifest('one')).toEqual({ repaired: true });
    expect(await instances.resolveInstanceVersion('one')).toMatchObject({ id: '1.20.4' });
  });

  it('takes the newest loader for one that is gone', async () => {
    const versionId = 'fabric-loader-0.1.0-1.20.4';
    add({ gameType: 'fabric', versionId, loaderVersion: '0.1.0' });
    services.fabricMeta.trouble('/fabric/v2/versions/loader/1.20.4/0.1.0', { status: 400 });
    expect(await instances.resolveInstanceVersion('one')).toBeNull();
    expect(await instances.repairVersionManifest('one')).toEqual({ repaired: true });
    // The loader changes to 0.15.3 but `versionId` stays, although its text still names 0.1.0. The
    // repaired description is stored under the old id.
    expect(instances.getInstance('one')).toMatchObject({ loaderVersion: '0.15.3', versionId });
    const version = await instances.resolveInstanceVersion('one');
    expect(version).toMatchObject({ id: versionId, gameType: 'fabric' });
  });

  it.each([
    ['one', 'fabric'],
    ['latest-release', 'vanilla'],
  ] as const)('mends the damaged game version that "%s" builds on', async (id, gameType) => {
    // The built-in instance is there without being added. The Fabric one has no description of its
    // own yet, so the repair has to supply that as well as the game's.
    if (id === 'one') add({ gameType, versionId: 'fabric', loaderVersion: '0.15.3' });
    storeVersion({ id: '1.20.4' });
    expect(await instances.repairVersionManifest(id)).toEqual({ repaired: true });
    expect(await instances.resolveInstanceVersion(id)).toMatchObject({ gameType });
  });

  it('keeps what the player has changed in a loader’s version', async () => {
    add({ gameType: 'fabric', versionId: 'mine', loaderVersion: '0.15.3' });
    // The chain is "mine", then "base", then "1.20.4", and just the last is damaged. The repair
    // must follow it to the end without rewriting the player's own file at the top.
    const mine = { id: 'mine', inheritsFrom: 'base', libraries: [{ name: 'my:patch:1' }] };
    storeVersion(mine);
    const libraries = [{ name: 'net.fabricmc:fabric-loader:0.15.3' }];
    storeVersion({ id: 'base', inheritsFrom: '1.20.4', libraries });
    storeVersion({ id: '1.20.4' });
    expect(await instances.repairVersionManifest('one')).toEqual({ repaired: true });
    expect(JSON.parse(readFileSync(versionFile('mine'), 'utf8'))).toEqual(mine);
    expect(await instances.resolveInstanceVersion('one')).toMatchObject({ gameType: 'fabric' });
  });

  it('runs the installer of a loader that has one', async () => {
    add({ gameType: 'forge', loaderVersion: '49.0.14' });
    expect(await instances.repairVersionManifest('one')).toEqual({ repaired: true });
    expect(installs).toMatchObject([
      {
        target: { instanceId: 'one', force: true },
        wanted: { rawLoaderVersion: '1.20.4-49.0.14' },
      },
    ]);
  });

  it('finds the installer without the network in the list of yesterday', async () => {
    add({ gameType: 'forge', loaderVersion: '49.0.14' });
    services.forge.trouble('/files', { status: 404 });
    // Nothing is cached yet, so the failing service leaves no list to search. The later call to
    // `getModdedManifest` fills the cache, and the same failure then no longer matters.
    expect(await instances.repairVersionManifest('one')).toEqual({
      repaired: false,
      reason: 'Failed to fetch forge version manifest',
    });
    services.forge.recover();
    await getVersionCache().getModdedManifest('forge');
    services.forge.trouble('/files', { status: 404 });
    expect(await instances.repairVersionManifest('one')).toEqual({ repaired: true });
    // One entry for two repairs: the first gave up before it reached the installer.
    expect(installs).toMatchObject([{ wanted: { rawLoaderVersion: '1.20.4-49.0.14' } }]);
  });

  it.each([
    ['1.20.4', '20.4.80-beta', 3, { repaired: true }, '20.4.80-beta'],
    ['1.20.1', '47.1.99', 0, { repaired: true }, '1.20.1-47.1.99'],
    // The repository doesn't have it either.
    ['1.20.4', '20.4.1', 1, { repaired: false }, undefined],
  ])('finds NeoForge for %s, %s, while the list lacks it', async (...each) => {
    const [game, loader, failures, result, raw] = each;
    add({ gameType: 'neoforge', minecraftVersion: game, loaderVersion: loader });
    const body = '<versions><version>20.4.237</version></versions>';
    // The list names a single version that no case asks for, and the older list is missing
    // altogether. The loader can then be found only by asking the repository for it.
    services.neoforge.trouble('/releases/neoforge/maven-metadata.xml', { body });
    services.neoforge.trouble('/releases/forge/maven-metadata.xml', { status: 404 });
    // The first case gets three failures before an answer, so a repair that gave up at the first
    // 503 would not pass. For 1.20.1 the installer's version carries the game's as a prefix:
    // 47.1.99 becomes 1.20.1-47.1.99.
    services.neoforge.trouble(`/releases/neoforge/${loader}`, { status: 503 }, failures);
    expect(await instances.repairVersionManifest('one')).toMatchObject(result);
    expect(installs).toMatchObject(raw ? [{ wanted: { rawLoaderVersion: raw } }] : []);
  });

  // Each row changes the base record just enough to reach one reason. Forge and Quilt both lack a
  // loader version here, but only Forge is refused for that; Quilt looks for one and fails because
  // of the unknown game.
  it.each<[Partial<InstanceRecord>, string]>([
    [{ versionId: '0.0.1' }, 'version 0.0.1 not in vanilla manifest'],
    [{ gameType: 'custom' }, 'unsupported game type: custom'],
    [{ gameType: 'forge' }, 'instance is missing loader version'],
    [{ gameType: 'neoforge', loaderVersion: '1' }, 'Loader version 1 not found for 1.20.4'],
    [{ gameType: 'quilt', minecraftVersion: '0.0.1' }, 'could not resolve a loader version'],
  ])('says why it fails for %j', async (fields, reason) => {
    add(fields);
    expect(await instances.repairVersionManifest('one')).toEqual({ repaired: false, reason });
  });

  it('does not download the stored description of a built-in instance again', async () => {
    expect(await instances.repairVersionManifest('latest-snapshot')).toEqual({ repaired: true });
    // The first repair may download, so its requests are dropped and only those of the second
    // count.
    services.mojang.requests.length = 0;
    expect(await instances.repairVersionManifest('latest-snapshot')).toEqual({ repaired: true });
    expect(services.mojang.requestsTo('/v1/packages')).toEqual([]);
    expect(await instances.repairVersionManifest('nobody')).toEqual({
      repaired: false,
      reason: 'instance not found',
    });
  });
});

describe('an instance of another launcher', () => {
  const imported = {
    id: 'moved',
    directory: path.join(INSTANCES_DIR, 'moved'),
    name: 'Moved',
    minecraftVersion: '1.20.1',
    versionId: 'theirs',
  };
  const world = path.join(imported.directory, 'saves', 'World', 'level.dat');
  // Runs after the outer `beforeEach`, which has just emptied the data folder.
  beforeEach(() => {
    mkdirSync(path.dirname(world), { recursive: true });
    writeFileSync(world, 'precious');
  });
  // The loader version is found only inside the library's name, after the game version:
  // `forge('47.2.0')` gives "1.20.1-47.2.0".
  const forge = (version: string): Partial<VersionJson> & { id: string } => ({
    id: 'theirs',
    inheritsFrom: '1.20.1',
    libraries: [{ name: `net.minecraftforge:forge:1.20.1-${version}` }],
  });

  it('gets the loader that it had', async () => {
    storeVersion(forge('47.2.0'));
    expect(await instances.importCustomInstance(imported)).toMatchObject({
      versionId: '1.20.1-forge-47.2.0',
      gameType: 'forge',
      loaderVersion: '47.2.0',
      installComplete: false,
    });
    expect(installs).toMatchObject([{ wanted: { rawLoaderVersion: '1.20.1-47.2.0' } }]);
  });

  it('gets the game that its Fabric version needs', async () => {
    const libraries = [{ name: 'net.fabricmc:fabric-loader:0.14.9' }];
    storeVersion({ id: 'theirs', inheritsFrom: '1.20.1', libraries });
    const record = await instances.importCustomInstance(imported);
    expect(record).toMatchObject({
      gameType: 'fabric',
      loaderVersion: '0.14.9',
      // Until the game is there too.
      installComplete: false,
    });
    expect(installs).toMatchObject([{ target: { instanceId: record.id } }]);
    // A Fabric import keeps the description it came with, whereas the Forge import above moves to
    // a new version id.
    expect(await instances.findVersionToInstall(record.id)).toMatchObject({ id: 'theirs' });
  });

  it.each([
    [undefined, 'Imported version JSON missing: theirs'],
    [forge('0.0.1'), 'Loader version 0.0.1 not found for 1.20.1'],
  ])('keeps its files when it cannot be taken over', async (version, reason) => {
    if (version) storeVersion(version);
    await expect(instances.importCustomInstance(imported)).rejects.toThrow(reason);
    expect(readFileSync(world, 'utf8')).toBe('precious');
    // A failed import must leave no record behind, and must not clean up by deleting the folder,
    // which holds the player's worlds.
    expect(instances.getInstance('moved')).toBeNull();
  });
});

// Arguments and library names are both sources. The same Forge flag means NeoForge once the group
// is `net.neoforged`. Game versions around the loader's are cut off, so "1.7.10-10.13-1.7.10"
// gives 10.13. A flag without a value counts as no loader.
it.each<[Partial<VersionJson>, string | undefined]>([
  [{ arguments: { game: ['--fml.forgeVersion', '47.1.0'] } }, 'forge 47.1.0'],
  [
    { arguments: { game: '--fml.forgeVersion 47.1.5 --fml.forgeGroup net.neoforged'.split(' ') } },
    'neoforge 47.1.5',
  ],
  [{ arguments: { game: ['--fml.neoForgeVersion', '20.4.1'] } }, 'neoforge 20.4.1'],
  [{ libraries: [{ name: 'net.neoforged:neoforge:20.4.80-beta' }] }, 'neoforge 20.4.80-beta'],
  [{ libraries: [{ name: 'net.neoforged:forge:1.20.1-47.1.5' }] }, 'neoforge 47.1.5'],
  [{ libraries: [{ name: 'net.minecraftforge:forge:1.7.10-10.13-1.7.10' }] }, 'forge 10.13'],
  [{ libraries: [{ name: 'net.minecraftforge:minecraftforge:9.11.1.1345' }] }, 'forge 9.11.1.1345'],
  [{ arguments: { game: ['--fml.forgeVersion'] }, libraries: [{ name: 'a:b:1' }] }, undefined],
])('reads the loader of %j', (version, expected) => {
  const loader = findInstalledLoader({ id: 'x', ...version });
  expect(loader && `${loader.gameType} ${loader.loaderVersion}`).toBe(expected);
});

// The first three headers are for one processor, with the number stored in little-endian order:
// `0c000001` reads as 0x0100000c, arm64. In the universal ones, entries are padded to 20 bytes (40
// digits) or 32 bytes (64 digits). Arm64 wins even when it comes second, and an unknown type is
// skipped. The header that claims nine entries but has 12 bytes yields its single readable one,
// and the last is shorter than the 8 bytes needed.
it.each([
  ['cffaedfe0c000001', 'arm64'],
  ['cffaedfe07000001', 'x64'],
  ['cffaedfe12000000', undefined],
  [`cafebabe00000002${'01000007'.padEnd(40, '0')}${'0100000c'.padEnd(40, '0')}`, 'arm64'],
  [`cafebabf00000002${'00000012'.padEnd(64, '0')}${'01000007'.padEnd(64, '0')}`, 'x64'],
  ['cafebabe0000000901000007', 'x64'],
  ['7f454c4602010100', undefined],
  ['cafebabe', undefined],
])('reads the architecture of %s', (header, expected) => {
  expect(machOArchitecture(Buffer.from(header, 'hex'))).toBe(expected);
});
