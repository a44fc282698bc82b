/*
 * Tests the life of instances, from creating to deleting, by calling the page's `api` and checking
 * answers, events and the files on disk. The services, a fake installer and a fake game runner are
 * set up once; the fakes do no work and answer from the shared variables `installs`, `outcome`,
 * `installing` and `running`. Before each test the data folder is wiped, those variables are reset
 * and `start` makes a new manager, so that no test builds on the files of another. A test steers
 * the fakes by assigning the variables, and calls `start` again to see what was really saved.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import fsPromises from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ModdedVersionEntry, VersionEntry } from '../../../bridge/records/versions.ts';
import { spyInModules } from '../../../tests/builtin-spies.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import { startServices, type Services } from '../../../tests/services/all.ts';
import { until } from '../../../tests/until.ts';
import { hiddenName } from '../../base/files/whole-folders.ts';
import {
  loadContentManifest,
  saveContentManifest,
} from '../../content/manager/content-manifest.ts';
import { copyWorld } from '../../content/worlds/instance-worlds.ts';
import { runDataDirStartup } from '../../core/data-dir/startup.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { withArrivalsLock } from '../../core/instance-lock.ts';
import { DATA_DIR, INSTANCES_DIR, INSTANCES_FILE, VERSIONS_DIR } from '../../core/paths.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import {
  type InstallationManager,
  registerInstallationManager,
} from '../install/installation-manager.ts';
import { registerGameRunner } from '../launch/game-runner.ts';
import {
  createInstanceManager,
  getInstanceManager,
  type InstanceManager,
  registerInstanceManager,
} from './instance-manager.ts';
import { registerRecordRequests } from './requests.ts';

let services: Services;
let api: Api;
/**
 * Each call of the fake installer, in order, with the method it came through. A test reads it to
 * see what would have been installed.
 */
let installs: { kind: string; target: object }[];
/**
 * What the fake installer answers. An `Error` is thrown, a result is returned, so both ways to
 * fail can be played through.
 */
let outcome: InstallResult | Error;
/**
 * Ids that count as being installed. It is independent of `installs`: a call of the installer puts
 * no id in here, a test does.
 */
let installing: string[];
let running: string[];
const clock = new ManualClock();

beforeAll(async () => {
  services = await startServices();
  replaceEndpoints(services.endpoints);
  runDataDirStartup();
  // The runner gets a function, not the array, because tests assign a new array to `running`.
  // Handed the array itself, it would go on looking at the old one.
  registerGameRunner(() => gamesThatRun(() => running));
  // Makes one installer method per kind. `outcome` is read when the method is called, so a test
  // can set it right up to that moment.
  const install = (kind: string) => async (target: object) => {
    installs.push({ kind, target });
    if (outcome instanceof Error) throw outcome;
    return outcome;
  };
  // Has just the four methods that are needed here, hence the cast below. Code that calls another
  // method of the installer fails in these tests until it is added.
  const installer: Partial<InstallationManager> = {
    installVanilla: install('vanilla'),
    installModded: install('modded'),
    isInstalling: (id) => installing.includes(id),
    // Cancelling takes the id out of `installing`. Deletion tests rely on this: an id still in the
    // list shows that nothing was cancelled.
    cancelAndWait: async (id) => void (installing = installing.filter((each) => each !== id)),
  };
  registerInstallationManager(() => installer as InstallationManager);
});
afterAll(() => services.stop());

/** As at a start of the program, with what lies on disk. */
function start(): InstanceManager {
  // The version cache isn't part of the manager, so a new manager alone would still see what
  // earlier tests left in it.
  getVersionCache().clearCache();
  registerInstanceManager(() => createInstanceManager({ clock }));
  // `api` is replaced, so calls after a second `start` in a test go through the new page.
  // Listeners for a test must be added after the last `start` it wants to hear from.
  api = openPage(new RecordingPlatform());
  registerRecordRequests();
  return getInstanceManager();
}

/**
 * The manager that `beforeEach` started. A test that calls `start` again doesn't change this
 * variable, so it has to use `api` or the returned manager from then on.
 */
let instances: InstanceManager;
beforeEach(async () => {
  // Must come before `start`, which works with what lies on disk.
  rmSync(DATA_DIR, { recursive: true, force: true });
  // Ends the trouble that a test made for the service, such as the 404 for `/v1/packages`.
  services.mojang.recover();
  installs = [];
  installing = [];
  running = [];
  outcome = { success: true, instanceId: '', instanceDir: '' };
  instances = start();
  await api.instances.initialize();
});

/**
 * Takes the first entry in the manifest that fits the game version. Vanilla entries have that
 * version as their id, modded ones in `minecraft`: for Forge and 1.20.4 the id is
 * `1.20.4-forge-49.0.14`. A version that the manifest lacks gives undefined, in spite of the type.
 */
async function newest(gameType: 'vanilla' | 'fabric' | 'forge', gameVersion = '1.20.4') {
  if (gameType === 'vanilla') {
    const { versions } = await getVersionCache().getVanillaManifest();
    return versions.find(({ id }) => id === gameVersion)!;
  }
  const { versions } = await getVersionCache().getModdedManifest(gameType);
  return versions.find(({ minecraft }) => minecraft === gameVersion)!;
}

async function create(name: string): Promise<InstanceRecord> {
  const result = await api.instances.create({ name, versionEntry: await newest('vanilla') });
  if (!result.success) throw new Error(result.error);
  // The fake installer never finishes anything in the record, so the instance is marked as
  // complete here. Without that, copying it would be refused as still installing.
  return instances.updateInstance(result.instance.id, { installComplete: true });
}

/** Writes files into the folder of an instance, each with its own name as content. */
function fill(id: string, ...files: string[]): void {
  for (const file of files) {
    const target = path.join(INSTANCES_DIR, id, file);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, file);
  }
}

/**
 * Lists the files of an instance relative to its folder. Empty folders don't show up, but a link
 * does, even one to a folder, because an entry describes the link itself. The result is sorted, so
 * lists to compare with must be in the same order.
 */
function filesOf(id: string): string[] {
  return readdirSync(path.join(INSTANCES_DIR, id), { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) =>
      path.relative(path.join(INSTANCES_DIR, id), path.join(entry.parentPath, entry.name)),
    )
    .sort();
}

it('takes over an older list of instances that the player puts back, and goes on counting play time', async () => {
  const one = await create('One');
  const old = { ...one, id: 'old', name: 'Old', playTime: 10, playTimeByDay: {} };
  const rest = instances.getInstances().filter(({ id }) => id !== one.id);
  // This list has no `format`, unlike the one written further down, and gives One 5 seconds of
  // play time where memory has none. Old is known to the file alone.
  writeFileSync(
    INSTANCES_FILE,
    JSON.stringify({ instances: [...rest, old, { ...one, playTime: 5 }] }),
  );
  // Listens before the change is taken over, or the event could be missed. The list only queues a
  // callback for changes by others, so the event is awaited instead of read at once.
  const shown = new Promise<InstanceRecord[]>((resolve) =>
    api.instances.onStateChange(({ instances }) => resolve(instances)),
  );
  await instances.takeOverOthersChanges();
  expect((await shown).find(({ id }) => id === 'old')).toMatchObject({ name: 'Old', playTime: 10 });
  expect(instances.getInstance('old')).not.toHaveProperty('playTimeByDay');

  const again = instances.getInstances().map((each) => ({ ...each, playTime: 100 }));
  writeFileSync(INSTANCES_FILE, JSON.stringify({ format: 2, instances: again }));
  // Nobody takes over the second file explicitly: recording a session saves the list, and every
  // save first merges what the file has. So 7 is added to the 100 from the file, giving 107, and
  // not to the 10 in memory, which would give 17.
  instances.recordSession('old', new Date(clock.now()), 7);
  expect(instances.getInstance('old')?.playTime).toBe(107);
});

it('has the two built-in instances from the first start on', async () => {
  expect(await api.instances.list()).toMatchObject([
    { id: 'latest-release', name: 'Latest Release', icon: 'Grass', playTime: 0 },
    { id: 'latest-snapshot', name: 'Latest Snapshot', icon: 'Dirt' },
  ]);
  // The folders are there from the start, before anything is installed in them.
  expect(readdirSync(INSTANCES_DIR)).toEqual(['latest-release', 'latest-snapshot']);
  expect(await api.instances.getDefaultVersionId('latest-snapshot')).toBe('23w51b');
  expect(await instances.getGameVersion('latest-snapshot')).toBe('23w51b');
  expect(await api.instances.resolveVersion('latest-release')).toMatchObject({ id: '1.20.4' });
});

it('shows the version that a built-in instance plays, though a new one is out', async () => {
  // An older version than the newest release, 1.20.4, as if the instance had last been installed
  // before that came out.
  instances.updateInstance('latest-release', { installedVersion: '1.20.1' });
  expect(await api.instances.getDefaultVersionId('latest-release')).toBe('1.20.4');
  // The same record now gives another answer: while the game runs, what counts is the installed
  // 1.20.1 and not the 1.20.4 that the next start would use.
  running = ['latest-release'];
  expect(await api.instances.getDefaultVersionId('latest-release')).toBe('1.20.1');
  expect(await instances.getGameVersion('latest-release')).toBe('1.20.1');
});

describe('creating', () => {
  // The second column is the installer method that is expected. Fabric goes through the vanilla
  // one, although its version comes from a loader; of these three, just Forge needs the modded
  // one.
  it.each([
    ['vanilla', 'vanilla', { versionId: '1.20.4', javaComponent: 'java-runtime-gamma' }],
    ['fabric', 'vanilla', { versionId: 'fabric-loader-0.15.3-1.20.4', loaderVersion: '0.15.3' }],
    ['forge', 'modded', { versionId: '1.20.4-forge-49.0.14', loaderVersion: '49.0.14' }],
  ] as const)('adds a %s instance and begins to install it', async (gameType, kind, fields) => {
    const heard = vi.fn();
    api.instances.onStateChange(heard);
    const versionEntry = await newest(gameType);
    const result = await api.instances.create({ name: 'My Game', versionEntry, memoryMax: 4096 });
    const wanted = { id: 'my-game', gameType, minecraftVersion: '1.20.4', memoryMax: 4096 };
    const instance = { ...wanted, ...fields, installComplete: false };
    expect(result).toMatchObject({ success: true, instance });
    expect(installs).toMatchObject([{ kind, target: { instanceId: 'my-game' } }]);
    // The two built-in instances and the new one. The page must have been told by the time
    // `create` answers.
    expect(heard.mock.lastCall?.[0].instances).toHaveLength(3);
    // A second start reads the record from disk, which shows that the version fields and the
    // unfinished installation were saved, too.
    await start().initialize();
    expect(await api.instances.get('my-game')).toMatchObject(instance);
  });

  it('leaves no instance behind when its version cannot be had', async () => {
    // Fetched before the trouble begins, so that the manifest is known and it is the version's own
    // description that can't be had.
    const versionEntry = await newest('vanilla');
    services.mojang.trouble('/v1/packages', { status: 404 });
    expect(await api.instances.create({ name: 'Test', versionEntry })).toMatchObject({
      success: false,
      code: 'VERSION_JSON_FETCH_FAILED',
    });
    // Just the two built-in instances are left.
    expect(await api.instances.list()).toHaveLength(2);
    // A real entry with a loader version that the manifest doesn't have. This fails with a code of
    // its own, which tells it from a failed download.
    const build = { ...(await newest('forge')), loader: '1.2.3' };
    expect(await api.instances.create({ name: 'Test', versionEntry: build })).toEqual({
      success: false,
      code: 'VERSION_NOT_FOUND',
      error: 'Loader version 1.2.3 not found for 1.20.4',
    });
  });

  it.each([
    [{ success: false, instanceId: 'x', error: '' } as const, 'Installation failed'],
    [new Error('no space'), 'no space'],
  ])('tells of an installation that fails later', async (failure, error) => {
    const heard = vi.fn();
    api.instances.onInstallationError(heard);
    outcome = failure;
    // Creating succeeds even so, as it doesn't wait for the installation. The failure can reach
    // the page only as an event, which is why the test has to wait for it.
    await create('My Game');
    await until(() => expect(heard).toHaveBeenCalled());
    // Compares the whole list of calls, so a second event for the same failure would be noticed.
    expect(heard.mock.calls).toEqual([[{ instanceId: 'my-game', instanceName: 'My Game', error }]]);
  });

  /** A copy of a version that the player has put there under a name of his own. */
  async function bringVersion(original: VersionEntry): Promise<VersionEntry> {
    const version = await getVersionCache().getVersionJson(original);
    mkdirSync(path.join(VERSIONS_DIR, 'mine'));
    // Nothing but the id changes. What the version is based on must therefore be found in the rest
    // of the description, as the name `mine` tells nothing.
    const description = JSON.stringify({ ...version, id: 'mine' });
    writeFileSync(path.join(VERSIONS_DIR, 'mine', 'mine.json'), description);
    return { id: 'mine', type: 'custom', url: 'local:mine', time: '', releaseTime: '' };
  }

  it('finds the game version of a loader’s version that the player has put there himself', async () => {
    const original = await newest('fabric', '1.20.1');
    // An older game version than the default, so that simply taking the newest release would not
    // pass.
    const versionEntry = await bringVersion(original);
    const result = await api.instances.create({ name: 'Mine', versionEntry });
    expect(result).toMatchObject({
      instance: {
        versionId: 'mine',
        gameType: 'fabric',
        minecraftVersion: '1.20.1',
        loaderVersion: (original as ModdedVersionEntry).loader,
      },
    });
  });

  it('gives a client of the player’s own the game type "custom"', async () => {
    const versionEntry = await bringVersion(await newest('vanilla'));
    // Without a loader in the description, nothing says which game version this is, so the id of
    // the version itself stands in `minecraftVersion`.
    const fields = { gameType: 'custom', minecraftVersion: 'mine' };
    const result = await api.instances.create({ name: 'Mine', versionEntry });
    expect(result).toMatchObject({ instance: fields });
    const { id } = await create('Test');
    // Changing the version of an existing instance must come to the same fields as creating one
    // with it.
    const changed = await api.instances.changeVersion(id, { versionEntry });
    expect(changed).toMatchObject({ instance: fields });
    await start().initialize();
    expect(await api.instances.get('mine')).toMatchObject(fields);
  });
});

describe('changing', () => {
  it('sets and removes fields, but never the id, the folder or the type', async () => {
    const { id, directory } = await create('Test');
    // The first three fields must be ignored and the last two taken over. `type` and `directory`
    // are compared with what the instance had before.
    const patch = { id: 'other', directory: '/', type: 'modpack', memoryMax: 2048, dns: true };
    // An undefined value asks for a field to be removed. That works for `memoryMax` in the next
    // call, but a name can't be removed, so it stays `Test`.
    await api.instances.update(id, { ...patch, name: undefined });
    const changed = await api.instances.update(id, { memoryMax: undefined });
    expect(changed).toMatchObject({ id, directory, type: 'custom', name: 'Test', dns: true });
    expect(changed).not.toHaveProperty('memoryMax');
    await expect(api.instances.update('nobody', {})).rejects.toThrow('Instance not found: nobody');
  });

  it('keeps the name, icon and version of built-in instances', async () => {
    // Of these four fields, `pinned` alone may get through. The others are what makes the instance
    // a built-in one.
    const patch = { name: 'Mine', icon: 'Stone', versionId: '1.8', pinned: true } as const;
    expect(await api.instances.update('latest-release', patch)).toMatchObject({
      name: 'Latest Release',
      icon: 'Grass',
      versionId: 'latest-release',
      pinned: true,
    });
  });

  it('installs another version and keeps the player’s files', async () => {
    const { id } = await create('Test');
    fill(id, 'saves/World/level.dat');
    // `modLoaders` belongs to the version and must go with it, while `memoryMax` is the player's
    // setting and must stay.
    await api.instances.update(id, { modLoaders: ['forge'], memoryMax: 2048 });
    const versionEntry = await newest('fabric', '1.20.1');
    const answer = await api.instances.changeVersion(id, { versionEntry });
    expect(answer).toMatchObject({
      success: true,
      instance: {
        gameType: 'fabric',
        minecraftVersion: '1.20.1',
        installComplete: false,
        memoryMax: 2048,
      },
    });
    expect(answer).not.toHaveProperty('instance.modLoaders');
    // `force` makes the installer run for an instance that was already marked as complete.
    expect(installs.at(-1)).toMatchObject({ target: { instanceId: id, force: true } });
    expect(filesOf(id)).toEqual(['saves/World/level.dat']);
  });

  it('keeps the chosen Java for another build of the same loader only', async () => {
    const { id } = await create('Test');
    // Changes to a Forge version and gives the Java component that results. A refusal gives its
    // error text, so that it can't pass for a component that was removed.
    const javaAfter = async (gameVersion: string): Promise<string | undefined> => {
      const versionEntry = await newest('forge', gameVersion);
      const answer = await api.instances.changeVersion(id, { versionEntry });
      return answer.success ? answer.instance.javaComponent : answer.error;
    };
    // The instance was vanilla until now, so the component from that version is dropped. The one
    // chosen next survives a change within Forge for 1.20.4, and is dropped again for 1.20.1.
    expect(await javaAfter('1.20.4')).toBeUndefined();
    await api.instances.update(id, { javaComponent: 'java-runtime-delta' });
    expect(await javaAfter('1.20.4')).toBe('java-runtime-delta');
    expect(await javaAfter('1.20.1')).toBeUndefined();
  });

  it('refuses another version for built-in, busy and modpack instances, and for one without its folder', async () => {
    const { id } = await create('Test');
    const change = { versionEntry: await newest('vanilla', '1.20.1') };
    // The refusals are collected in order, and each state is undone before the next one, so that
    // every text below has one cause. The missing folder is the exception: it stays missing to the
    // end.
    const refusals = [await api.instances.changeVersion('latest-release', change)];
    installing = [id];
    refusals.push(await api.instances.changeVersion(id, change));
    installing = [];
    running = [id];
    refusals.push(await api.instances.changeVersion(id, change));
    running = [];
    // Its installation would make a new folder, in which all worlds seem to be lost.
    rmSync(path.join(INSTANCES_DIR, id), { recursive: true });
    // The record now says that the instance has been played, so its folder must have been there
    // once.
    await api.instances.update(id, { lastPlayed: '2020-01-01T00:00:00.000Z' });
    refusals.push(await api.instances.changeVersion(id, change));
    const modpackInfo = { projectId: 'p', versionId: 'v', source: 'modrinth' } as const;
    await api.instances.update(id, { modpackInfo });
    // The folder is still missing here, so this also shows that the link to a modpack is looked at
    // first.
    refusals.push(await api.instances.changeVersion(id, change));
    // A change that was accepted by mistake would appear in this list as `false`.
    expect(refusals.map((refusal) => !refusal.success && refusal.error)).toEqual([
      'Cannot modify default instances',
      'Instance is installing: test',
      'Instance is running: test',
      expect.stringContaining('folder of this instance is gone'),
      'Cannot change version on modpack-linked instances',
    ]);
    // None of the five attempts may have touched the record.
    expect(await api.instances.get(id)).toMatchObject({ versionId: '1.20.4' });
  });
});

describe('a copy', () => {
  // A content entry with no more than these tests need; the cast lets it pass for the full type.
  const item = (contentType: string, filePath: string) =>
    ({ contentType, filePath, fileHash: {} }) as never;
  const modpackInfo = { projectId: 'p', versionId: 'v', source: 'modrinth' } as const;
  // What a copy with `mods` must contain, in the sorted order of `filesOf`. The number of entries
  // is used in a test below, so a file added here must also be created in the source, which
  // `beforeEach` does by spreading this list.
  const filesOfMods = [
    'config/a/b.toml',
    'datapacks/d.zip',
    'figura/avatars/me.png',
    'global_packs/required_data/p.zip',
    'icon.txt',
    'journeymap/config/a.json',
    'kubejs/startup_scripts/blocks.js',
    'mods/a.jar',
    'tacz/guns.zip',
  ];

  beforeEach(async () => {
    await create('Source');
    await api.instances.update('source', { modpackInfo, dns: true });
    // Besides files for each choice there are some that no row below expects in a copy: the log,
    // and the lock of the world in both spellings.
    fill(
      'source',
      ...filesOfMods,
      'journeymap/data/sp/World/0,0.png',
      'local/ftbchunks/data/map.png',
      'saves/World/level.dat',
      'saves/World/session.lock',
      'saves/World/SESSION.LOCK',
      'schematics/house.litematic',
      'shaderpacks/s.zip',
      'screenshots/1.png',
      'options.txt',
      'servers.dat',
      'logs/latest.log',
    );
    // The files listed for the modpack cover awkward cases: a path with backslashes, a file that
    // is gone, one outside the instance, and two that belong to other choices. With `mods` alone,
    // `shaderpacks/s.zip` and `options.txt` must stay behind, though the pack brought them.
    saveContentManifest('source', {
      schemaVersion: 1,
      content: [
        item('mod', 'mods/a.jar'),
        item('shader', 'shaderpacks/s.zip'),
        item('world', 'saves/World'),
        item('datapack', 'datapacks/d.zip'),
        item('mod', 'global_packs/required_data/p.zip'),
      ],
      modpackLink: {
        overrideFiles: [
          'config/a/b.toml',
          'journeymap\\config\\a.json',
          'icon.txt',
          'gone.txt',
          '../latest-release/outside.txt',
          'shaderpacks/s.zip',
          'options.txt',
        ],
      } as never,
    });
  });

  // Each row has the choices, the files expected in the copy and the paths expected in its
  // manifest. JourneyMap's settings come along in two ways: with the worlds, as its whole folder
  // does, and with the mods, because the modpack lists them; its map data comes with the worlds
  // only.
  it.each([
    [{ options: true }, ['options.txt'], []],
    [
      { worlds: true, mods: false },
      [
        'journeymap/config/a.json',
        'journeymap/data/sp/World/0,0.png',
        'local/ftbchunks/data/map.png',
        'saves/World/level.dat',
        'schematics/house.litematic',
      ],
      ['saves/World'],
    ],
    [
      { mods: true },
      filesOfMods,
      ['mods/a.jar', 'datapacks/d.zip', 'global_packs/required_data/p.zip'],
    ],
    [
      { resourcepacks: true, screenshots: true, servers: true },
      ['screenshots/1.png', 'servers.dat', 'shaderpacks/s.zip'],
      ['shaderpacks/s.zip'],
    ],
    [{}, [], []],
  ])('takes along %j', async (include, files, content) => {
    const before = filesOf('source');
    const copy = await api.instances.duplicate('source', { name: 'Copy', include });
    expect(copy).toMatchObject({ id: 'copy', name: 'Copy', dns: true, playTime: 0 });
    expect(copy).not.toHaveProperty('lastPlayed');
    // The tie to the modpack goes along with the mods, since without them the copy isn't that pack
    // any more. The key is tested first because not every row has it; the worlds row has it as
    // `false`.
    expect(copy.modpackInfo).toEqual('mods' in include && include.mods ? modpackInfo : undefined);
    expect(filesOf('copy')).toEqual(files);
    expect(filesOf('source')).toEqual(before);
    const manifest = loadContentManifest('copy');
    expect(manifest.content.map(({ filePath }) => filePath)).toEqual(content);
    // A copy without content entries gets no manifest file at all, not an empty one.
    expect(existsSync(instances.getManifestPath('copy'))).toBe(content.length > 0);
    expect(Boolean(manifest.modpackLink)).toBe('mods' in include && include.mods);
  });

  it('is complete, though the source is deleted meanwhile', async () => {
    const include = { mods: true, worlds: true, resourcepacks: true, screenshots: true };
    // Not awaited, so that the deletion is asked for while the copy is being made.
    const copying = api.instances.duplicate('source', { name: 'Copy', include });
    expect(await api.instances.delete('source')).toMatchObject({ success: true });
    await copying;
    // The nine files of the mods and six more: the map data of JourneyMap and of FTB Chunks, the
    // world, the schematic, the shader pack and the screenshot. JourneyMap's settings already
    // count among the mods, which makes 15.
    expect(filesOf('copy')).toHaveLength(filesOfMods.length + 6);
  });

  it('waits for no download, and takes nothing of it', async () => {
    // Two names that unfinished downloads have. Both lie in `mods`, which is copied otherwise.
    fill('source', 'mods/b.jar.download', 'mods/c.jar.download.tmp');
    // The lock is held until the copy is done. If copying waited for the same lock, neither would
    // ever end and the test would time out.
    await withArrivalsLock('source', () =>
      api.instances.duplicate('source', { name: 'Copy', include: { mods: true } }),
    );
    expect(filesOf('copy')).toEqual(filesOfMods);
  });

  it('that fails leaves nothing, and the source as it was', async () => {
    const before = filesOf('source');
    // A folder in the place of the temporary file makes it impossible to save the copy's manifest.
    mkdirSync(`${instances.getManifestPath('copy')}.tmp`, { recursive: true });
    const copying = api.instances.duplicate('source', { name: 'Copy', include: { mods: true } });
    await expect(copying).rejects.toThrow();
    expect(existsSync(path.join(INSTANCES_DIR, 'copy'))).toBe(false);
    expect(await api.instances.get('copy')).toBeNull();
    expect(filesOf('source')).toEqual(before);
  });

  it('fails for an instance whose folder was renamed', async () => {
    instances.updateInstance('source', { lastPlayed: '2020-01-01T00:00:00.000Z' });
    // The record still says `source`, but no folder has that name. Without the error, the player
    // would get a copy that lacks his worlds.
    renameSync(path.join(INSTANCES_DIR, 'source'), path.join(INSTANCES_DIR, 'renamed'));
    const copying = api.instances.duplicate('source', { name: 'Copy', include: { worlds: true } });
    await expect(copying).rejects.toMatchObject({ code: 'INSTANCE_FOLDER_MISSING' });
  });

  it.skipIf(process.platform !== 'linux')('fails on a full disk with IO_ERROR', async () => {
    // Writing to `/dev/full` fails with "no space left". The link sits where the list is written
    // before it replaces the old one, so saving the list fails while other files can still be
    // written.
    const fillDisk = () => symlinkSync('/dev/full', `${INSTANCES_FILE}.tmp`);
    fillDisk();
    const copying = api.instances.duplicate('source', { name: 'Copy', include: {} });
    await expect(copying).rejects.toMatchObject({ code: 'IO_ERROR' });
    // Needed again, because the failed attempt to save has removed the link.
    fillDisk();
    const versionEntry = await newest('vanilla', '1.20.1');
    const created = await api.instances.create({ name: 'Another', versionEntry });
    expect(created).toMatchObject({ success: false, code: 'IO_ERROR' });
    // Neither the copy nor the new instance may leave a folder. For a new one this holds because
    // the list is saved before the folder is made.
    expect(readdirSync(INSTANCES_DIR)).toEqual(['latest-release', 'latest-snapshot', 'source']);
  });

  it('is made only of instances that are complete', async () => {
    const duplicate = (id: string) => api.instances.duplicate(id, { name: 'Copy', include: {} });
    await expect(duplicate('latest-release')).rejects.toThrow('Cannot duplicate default');
    await expect(duplicate('nobody')).rejects.toThrow('Instance not found: nobody');
    // Takes back what `create` has set, so that the source looks like an instance in the middle of
    // its installation.
    instances.updateInstance('source', { installComplete: false });
    await expect(duplicate('source')).rejects.toThrow('while it is installing');
  });
});

describe('deleting', () => {
  let outside: string;
  beforeEach(async () => {
    // Two instances with the same name get the ids `test` and `test-2`. The second shows whether a
    // deletion goes too far.
    await create('Test');
    await create('Test');
    fill('test', 'saves/World/level.dat');
    fill('test-2', 'saves/World/level.dat');
    // Lies outside the folder of instances and is reached by links from `test` and from
    // `latest-release`. Deleting may take the links, but never what is in here.
    outside = path.join(DATA_DIR, 'shared-worlds');
    mkdirSync(outside);
    writeFileSync(path.join(outside, 'level.dat'), 'x');
    symlinkSync(outside, path.join(INSTANCES_DIR, 'test', 'saves', 'Linked'));
    symlinkSync(outside, path.join(INSTANCES_DIR, 'latest-release', 'saves'));
    // With the manifest and the session below, there is something to clear away outside the
    // instance's folder, too.
    saveContentManifest('test', { schemaVersion: 1, content: [] });
    instances.recordSession('test', new Date(clock.now()), 60);
  });

  it('removes what belongs to the instance, and nothing else', async () => {
    const heard = vi.fn();
    api.playtime.onSummaryChanged(heard);
    expect(await api.instances.delete('test')).toEqual({ success: true });
    expect(existsSync(path.join(INSTANCES_DIR, 'test'))).toBe(false);
    expect(readdirSync(outside)).toEqual(['level.dat']);
    expect(filesOf('test-2')).toEqual(['saves/World/level.dat']);
    expect(existsSync(instances.getManifestPath('test'))).toBe(false);
    // The only session so far was one of `test`, so nothing remains in the summary.
    expect(heard.mock.lastCall?.[0]).toMatchObject({ sessionCount: 0 });
    expect((await api.instances.list()).map(({ id }) => id)).not.toContain('test');
  });

  it('removes all files or none, and leftovers of earlier runs at the next start', async () => {
    const files = filesOf('test');
    // The list can't be saved.
    mkdirSync(`${INSTANCES_FILE}.tmp`);
    expect(await api.instances.delete('test')).toMatchObject({ success: false });
    // The record couldn't be removed, so the files must be back in their place: an instance in the
    // list without its worlds would be the worst result.
    expect(filesOf('test')).toEqual(files);
    expect(await api.instances.get('test')).toMatchObject({ name: 'Test' });
    rmSync(`${INSTANCES_FILE}.tmp`, { recursive: true });

    // Taken before the leftovers are added, so that it is the state to which the next start must
    // return.
    const before = readdirSync(INSTANCES_DIR);
    fill(hiddenName('', 'deleted'), 'saves/World/level.dat');
    fill(hiddenName('', 'unfinished'), 'new/saves/World/level.dat');
    await start().initialize();
    // Has to wait, as the leftovers may still be there when `initialize` is done.
    await until(() => expect(readdirSync(INSTANCES_DIR)).toEqual(before));
    expect(filesOf('test')).toEqual(files);
  });

  it.runIf(existsSync('/dev/full'))('works on a full disk', async () => {
    // The disk seems full only once: the first attempt to save the list removes this link.
    symlinkSync('/dev/full', `${INSTANCES_FILE}.tmp`);
    // One failed save doesn't end the deletion. In the test before, the obstacle stays in place,
    // and the deletion gives up and restores everything.
    expect(await api.instances.delete('test')).toEqual({ success: true });
    expect(existsSync(path.join(INSTANCES_DIR, 'test'))).toBe(false);
    expect(await api.instances.get('test')).toBeNull();
  });

  it('can leave the files where they are', async () => {
    const files = filesOf('test');
    await api.instances.delete('test', false);
    expect(filesOf('test')).toEqual(files);
    expect(await api.instances.get('test')).toBeNull();
    // The folder `test` still exists, and names of folders count as taken just like ids of
    // instances. `test-2` is taken as well, so `test-3` is next. Handing out `test` would give the
    // old files to a new instance.
    expect(await api.instances.allocateId('Test')).toBe('test-3');
  });

  it('cancels an installation first, and hides the instance until all is deleted', async () => {
    installing = ['test'];
    const deletion = api.instances.delete('test');
    // The deletion is still on its way here, and the instance is already out of sight for everyone
    // else.
    await until(() => expect(instances.getInstance('test')).toBeNull());
    expect(installing).toEqual([]);
    // A second request finds no instance instead of deleting the same files twice at once.
    expect(await api.instances.delete('test')).toMatchObject({ code: 'INSTANCE_NOT_FOUND' });
    expect(await deletion).toEqual({ success: true });
  });

  // The id `..` is in the table because, joined to the folder of instances, it leads to the folder
  // above. An id must be found in the list before any path is made from it.
  it.each([
    ['test', 'GAME_RUNNING'],
    ['latest-release', 'INSTANCE_NOT_FOUND'],
    ['..', 'INSTANCE_NOT_FOUND'],
    ['', 'INSTANCE_NOT_FOUND'],
  ])('is refused for "%s": %s', async (id, code) => {
    const files = filesOf('test');
    running = ['test'];
    expect(await api.instances.delete(id)).toMatchObject({ success: false, code });
    expect(filesOf('test')).toEqual(files);
    // Two built-in instances and the two from `beforeEach`.
    expect(await api.instances.list()).toHaveLength(4);
  });

  describe('of files to which another instance has a link', () => {
    const inTest = (place = '') => path.join(INSTANCES_DIR, 'test', place);
    // For links that lie in `test-2/saves`: two steps up from there is the folder of instances.
    const relative = (place: string) => path.join('../../test', place);
    const inOther = (place = '') => path.join(INSTANCES_DIR, 'test-2', place);
    // Shortcuts of the player to his instances.
    beforeEach(() => {
      // With these, `mc/test/saves/World` and `test/saves/World` in the data folder are the same
      // place as the world in `test`. Comparing paths as text would miss that. The type `junction`
      // matters on Windows only; other systems ignore it.
      symlinkSync(INSTANCES_DIR, path.join(DATA_DIR, 'mc'), 'junction');
      symlinkSync(inTest(), path.join(DATA_DIR, 'test'), 'junction');
    });

    // Each row has the place of the link in `test-2`, its target and the instance whose files are
    // in danger. The targets name the same places in different ways: directly, with a slash at the
    // end, relative, and through either shortcut.
    it.each([
      ['mods', inTest('mods'), 'test'],
      ['saves/Shared', `${inTest('saves/World')}/`, 'test'],
      ['saves/Shared', relative('saves/World'), 'test'],
      ['saves/Shared', path.join(DATA_DIR, 'mc/test/saves/World'), 'test'],
      ['saves/Shared', path.join(DATA_DIR, 'test/saves/World'), 'test'],
      ['', inTest(), 'test'],
      ['mods', path.join(INSTANCES_DIR, 'latest-snapshot/mods'), 'latest-snapshot'],
    ])('is refused: "%s" -> %s', async (link, target, id) => {
      fill(id, 'mods/a.jar');
      const files = filesOf(id);
      // In this row the whole folder of `test-2` is a link, so the real one has to make room
      // first.
      if (link === '') rmSync(inOther(), { recursive: true });
      symlinkSync(target, inOther(link), 'junction');
      // The id and the name now differ, which shows that the refusal tells the player the name.
      await api.instances.update('test-2', { name: 'Other' });
      installing = ['test'];
      // A built-in instance can't be deleted, only emptied, and must be protected in the same way.
      const remove = id === 'test' ? api.instances.delete(id) : api.instances.purge(id);
      const refusal = { success: false, code: 'FILES_LINKED', linkedFrom: 'Other' };
      expect(await remove).toMatchObject(refusal);
      expect(filesOf(id)).toEqual(files);
      // The links are checked before anything is cancelled: a refused deletion must not stop an
      // installation.
      expect(installing).toEqual(['test']);

      // The one with the link goes, and then nobody needs the files.
      expect(await api.instances.delete('test-2')).toEqual({ success: true });
      // Deleting the instance with the link has removed the link and not followed it.
      expect(filesOf(id)).toEqual(files);
      expect(await api.instances.delete('test')).toEqual({ success: true });
    });

    it.each([
      [INSTANCES_DIR, inTest('saves/World')],
      [INSTANCES_DIR, relative('saves/World')],
      [INSTANCES_DIR, path.join(DATA_DIR, 'mc/test/saves/World')],
      [inTest(), inTest('saves/World')],
    ])('is refused, though the folder %s is itself a link: "%s"', async (folder, target) => {
      const files = filesOf('test');
      // Made before the folder is moved. The link keeps its target as text, so it goes on naming
      // the old path, which from then on leads through another link.
      symlinkSync(target, inOther('saves/Shared'), 'junction');
      // As if the player had moved the folder to another drive.
      const elsewhere = path.join(DATA_DIR, 'elsewhere');
      // The folder moves with everything in it, and a link takes its old place. Its files now have
      // a real path that differs from the one in the settings, so both sides must be resolved
      // before they are compared.
      renameSync(folder, elsewhere);
      symlinkSync(elsewhere, folder, 'junction');
      expect(await api.instances.delete('test')).toMatchObject({ code: 'FILES_LINKED' });
      expect(filesOf('test')).toEqual(files);
    });

    it('looks at no drive that only other links lead to: it may never answer', async () => {
      // The target doesn't exist, which stands for a drive that is not connected.
      symlinkSync(path.join(DATA_DIR, 'silent/World'), inOther('saves/Far'), 'junction');
      const asked = vi.spyOn(fsPromises, 'realpath');
      spyInModules(asked);
      expect(await api.instances.delete('test')).toEqual({ success: true });
      // Shows that the spy hears the calls at all. Without this, the next expectation would hold
      // even if it heard nothing.
      expect(asked).toHaveBeenCalledWith(INSTANCES_DIR);
      expect(asked).not.toHaveBeenCalledWith(expect.stringContaining('silent'));
    });

    it('removes only the link where the folder of a built-in instance is one', async () => {
      const files = filesOf('test');
      const snapshot = path.join(INSTANCES_DIR, 'latest-snapshot');
      rmSync(snapshot, { recursive: true });
      // The folder of the built-in instance now is the folder of `test`, so emptying it in the
      // usual way would delete the files of `test`.
      symlinkSync(inTest(), snapshot, 'junction');
      expect(await api.instances.purge('latest-snapshot')).toEqual({ success: true });
      expect(filesOf('test')).toEqual(files);
      // `lstatSync` doesn't follow links, so this is true only if a real folder has taken the
      // place of the link.
      expect(lstatSync(snapshot).isDirectory()).toBe(true);
      expect(readdirSync(snapshot)).toEqual([]);
    });
  });

  it('empties a built-in instance, but not what its links lead to', async () => {
    fill('latest-release', 'options.txt');
    await api.instances.update('latest-release', { pinned: true, memoryMax: 1 });
    // Taken before the session is recorded. The comparison at the end therefore also demands that
    // the 60 seconds are gone again.
    const before = await api.instances.get('latest-release');
    instances.recordSession('latest-release', new Date(clock.now()), 60);
    expect(await api.instances.purge('latest-release')).toEqual({ success: true });
    expect(readdirSync(path.join(INSTANCES_DIR, 'latest-release'))).toEqual([]);
    expect(readdirSync(outside)).toEqual(['level.dat']);
    // Settings such as `memoryMax` go back to the default when the instance is emptied, while
    // `pinned` stays.
    const { memoryMax: _, ...kept } = before!;
    expect(await api.instances.get('latest-release')).toEqual(kept);
  });

  it('empties a built-in instance only after a world was copied out of it', async () => {
    fill('latest-snapshot', 'saves/Other/level.dat');
    // Not awaited, so that the copy is under way when the emptying is asked for. Unless that
    // waits, the world would vanish halfway through.
    const copying = copyWorld('latest-snapshot', 'Other', 'test');
    expect(await api.instances.purge('latest-snapshot')).toEqual({ success: true });
    expect(await copying).toEqual({ success: true, newFolderName: 'Other' });
    expect(existsSync(path.join(INSTANCES_DIR, 'test/saves/Other/level.dat'))).toBe(true);
  });

  it.each([
    ['test', 'INSTANCE_NOT_FOUND'],
    ['latest-release', 'GAME_RUNNING'],
    ['latest-snapshot', 'INSTALL_IN_PROGRESS'],
  ])('does not empty %s: %s', async (id, code) => {
    running = ['latest-release'];
    installing = ['latest-snapshot'];
    // Something to lose: a refusal must come before the first file is deleted.
    fill('latest-snapshot', 'options.txt');
    expect(await api.instances.purge(id)).toMatchObject({ success: false, code });
    expect(filesOf('latest-snapshot')).toEqual(['options.txt']);
    // The link that `beforeEach` has made is still there itself; looking at its target would not
    // show that.
    expect(lstatSync(path.join(INSTANCES_DIR, 'latest-release', 'saves')).isSymbolicLink()).toBe(
      true,
    );
  });
});

it('counts play time correctly when the clock was set during a game', async () => {
  await create('Test');
  // An ordinary session: it began 90 seconds ago and lasted 90 seconds.
  instances.recordSession('test', new Date(clock.now() - 90_000), 90);
  // As if the clock had been set back during the game: the start lies in the future and the length
  // is negative. Added as it is, it would lower the play time to -410.
  instances.recordSession('test', new Date(clock.now() + 500_000), -500);
  // The clock stood at 2015 when the game began, and was set right while it ran.
  instances.recordSession('test', new Date('2015-01-01'), (clock.now() - Date.UTC(2015)) / 1000);
  // An unknown instance must cause no error, and its 5 seconds must not turn up in the summary.
  instances.recordSession('nobody', new Date(clock.now()), 5);
  // Two of the three sessions of `test` are counted, but the play time is that of the first alone.
  // The years since 2015 must not get in.
  expect(await api.instances.get('test')).toMatchObject({ playTime: 90, sessionCount: 2 });
  const { daily, longestSessionSeconds } = await api.playtime.getSummary();
  // The days must add up to the same 90 seconds as the record, as both are kept from the same
  // sessions.
  expect(daily.reduce((sum, { seconds }) => sum + seconds, 0)).toBe(90);
  expect(longestSessionSeconds).toBe(90);
});
