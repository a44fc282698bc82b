/*
 * Runs whole imports through the launcher's own interface, from folders of other launchers written
 * into a temporary directory. A test fills `root`, imports from it, and then checks the instance
 * records, the files, the content manifest or the reported progress. An import can return while
 * the game is still being installed, which is why tests wait for `ended` before they look at
 * installed files or finish. The services are started once and shared, whereas `root`, `progress`
 * and the installations are renewed before each test.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ImportProgress, ImportSourceId } from '../../../bridge/records/launcher-import.ts';
import { Installations } from '../../../tests/installations.ts';
import {
  gameFolder,
  hashesOf,
  writeCurseforgeApp,
  writeFiles,
  writeModrinthApp,
  writeOfficialLauncher,
  writePrismLauncher,
} from '../../../tests/other-launchers.ts';
import { fileRecord } from '../../../tests/services/archives.ts';
import { TINY_PICTURE_URL } from '../../../tests/tiny-picture.ts';
import { until } from '../../../tests/until.ts';
import { endedOrAborted } from '../../base/abort.ts';
import { listFilesRecursive } from '../../base/files/walk.ts';
import { isCopyBrokenOff } from '../../core/broken-off-copy.ts';
import { isWorkGoingOn } from '../../core/idle-checks.ts';
import { ASSETS_DIR, INSTANCES_DIR, LIBRARIES_DIR } from '../../core/paths.ts';
import { appSettings } from '../../core/settings.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import {
  clientJarPath,
  isVersionManaged,
  listLocalVersions,
} from '../../gamefiles/versions/version-folders.ts';
import { getContentManager } from '../manager/content-manager.ts';
import { loadContentManifest } from '../manager/content-manifest.ts';
import { buildImportVersionEntry } from './import-version.ts';
import { copyProfileAssets } from './official-versions.ts';
import { getRunningImports } from './running-imports.ts';

let installations: Installations;
let root: string;
let progress: ImportProgress[];

beforeAll(async () => {
  installations = await Installations.start();
  appSettings.curseforgeApiKey = installations.services.curseforge.apiKey;
  const { launcherImport } = installations.api.instances;
  // This one subscription serves all tests. The callback looks up `progress` anew at each call, so
  // it fills the array that `beforeEach` has assigned last.
  launcherImport.onProgress((each) => void progress.push(each));
});
afterAll(() => installations.services.stop());
beforeEach(async () => {
  progress = [];
  root = mkdtempSync(path.join(tmpdir(), 'launcher-'));
  await installations.reset();
});
afterEach(() => rmSync(root, { recursive: true }));

const list = (source: ImportSourceId, folder = root) =>
  installations.api.instances.launcherImport.list(source, folder);

/** Imports items under their own names, and checks that the source stays unchanged. */
async function run(source: ImportSourceId, ...ids: string[]) {
  const before = await hashesOf(root);
  const selections = ids.map((id) => ({ id, name: '' }));
  const running = installations.api.instances.launcherImport.run(source, root, selections);
  // Checked before the import is awaited: the launcher must count as busy from the moment that
  // `run` is called, or it could be taken for idle in the middle of an import.
  expect(isWorkGoingOn()).toBe(true);
  const results = await running;
  expect(await hashesOf(root)).toEqual(before);
  return results;
}

const record = (id: string) => installations.instances.getInstance(id);
/**
 * Sorted, so that the expected lists don't depend on the order in which folders are read. An empty
 * list is how the tests tell that a failed import left no files.
 */
const filesOf = async (id: string) =>
  (await listFilesRecursive(path.join(INSTANCES_DIR, id))).sort();

describe('the official launcher', () => {
  beforeEach(() => writeOfficialLauncher(root, installations.services));

  it('lists its profiles, and why some can’t be imported', async () => {
    const { items } = await list('official');
    // Importable profiles come first. `broken` has no reason here, although its import fails in a
    // later test: that its loader version doesn't exist turns out only when the version is
    // fetched.
    expect(items.map(({ id, reason }) => [id, reason])).toEqual([
      ['harbour', undefined],
      ['home', undefined],
      ['broken', undefined],
      ['plain', undefined],
      ['gone', 'version-not-found'],
      ['newest', 'rolling'],
    ]);
    const harbour = path.join(root, 'harbour');
    expect(items[0]).toMatchObject({
      name: 'Harbour',
      gameType: 'custom',
      minecraftVersion: '1.20.4',
      badges: [{ kind: 'own-folder' }],
      sharesGameDir: false,
      gameDir: harbour,
      gameDirKey: harbour,
    });
    // `home` has no folder of its own, so `gameDir` is null, and the player is told that it shares
    // its files with other profiles.
    expect(items[1]).toMatchObject({
      gameType: 'fabric',
      minecraftVersion: '1.20.4',
      icon: 'Furnace',
      sharesGameDir: true,
      gameDir: null,
      lastUsed: '2026-01-04T10:00:00.000Z',
    });
    expect(items.at(-1)).toMatchObject({
      name: 'latest-release',
      minecraftVersion: 'latest-release',
    });
  });

  const profile = (name: string, lastUsed?: string) => ({ profiles: { a: { name, lastUsed } } });
  // The profiles made by `profile` have the id `a`, so if both files hold it, the later `lastUsed`
  // decides: 2026 beats 2019. With the ids `b` and `a`, both are listed. A file that can't be
  // parsed is passed over if the other one has profiles. If that one is empty, the JSON error is
  // reported instead of an empty list.
  it.each<[string, object | string | undefined, object | string | undefined, string[] | RegExp]>([
    ['only the Store’s exists', undefined, profile('Store'), ['Store']],
    ['the Store’s is newer', profile('Old', '2019'), profile('Store', '2026'), ['Store']],
    ['the other is newer', profile('Mine', '2026'), profile('Store', '2019'), ['Mine']],
    ['they differ', { profiles: { b: { name: 'Mine' } } }, profile('Store'), ['Mine', 'Store']],
    ['only the Store’s can be read', '{', profile('Store'), ['Store']],
    ['the Store’s is damaged', profile('Mine'), '{', ['Mine']],
    ['the Store’s is damaged and the other empty', {}, '{', /JSON/],
  ])('reads its two files of profiles when %s', async (_, own, store, expected) => {
    rmSync(path.join(root, 'launcher_profiles.json'));
    if (own) writeFiles(root, { 'launcher_profiles.json': own });
    if (store) writeFiles(root, { 'launcher_profiles_microsoft_store.json': store });
    const { items, error } = await list('official');
    if (expected instanceof RegExp) expect(error).toMatch(expected);
    else expect(items.map(({ name }) => name)).toEqual(expected);
  });

  it('hands over profiles with their versions, and goes on after one that fails', async () => {
    const results = await run('official', 'home', 'broken', 'harbour');
    expect(results).toEqual([
      { id: 'home', success: true, instanceId: 'lantern-home' },
      {
        id: 'broken',
        success: false,
        error: 'Loader version 0.0.1 not found for 1.20.1',
        code: 'VERSION_NOT_FOUND',
      },
      { id: 'harbour', success: true, instanceId: 'harbour' },
    ]);
    expect(record('lantern-home')).toMatchObject({
      gameType: 'fabric',
      loaderVersion: '0.15.3',
      memoryMax: 3072,
      jvmArgs: ['-XX:+UseG1GC'],
      resolution: { width: 1280, height: 720 },
      icon: 'Furnace',
    });
    // Its Java is gone.
    expect(record('lantern-home')).not.toHaveProperty('javaPath');
    await installations.ended('lantern-home');
    expect(await filesOf('lantern-home')).toEqual([
      'logs/latest.log',
      'mods/lanterns-everywhere-2.0.0.jar',
      'options.txt',
      'saves/Home/level.dat',
    ]);
    // The mod is known by its platform although the other launcher's folder says nothing about it
    // but the file itself.
    expect(loadContentManifest('lantern-home').content).toMatchObject([{ source: 'modrinth' }]);
    expect(record('harbour')).toMatchObject({
      gameType: 'custom',
      versionId: 'Harbour Client',
      javaPath: process.execPath,
    });
    expect(await filesOf('harbour')).toEqual(['saves/Harbour/level.dat']);
    // Two instances are there after each reset; `home` and `harbour` make four. The failed
    // `broken` adds none.
    expect(installations.instances.getInstances()).toHaveLength(4);
    // Of what failed nothing stays.
    await expect(filesOf('old-forge')).resolves.toEqual([]);

    // The custom client was brought along from the other launcher, so this launcher doesn't manage
    // its version folder. The game version 1.20.4 it does manage.
    expect(['Harbour Client', '1.20.4'].map((id) => isVersionManaged(id))).toEqual([false, true]);
    // `gamedata` is reported again for each copied entry. The set reduces that to one and keeps
    // the order of first appearance. The second item ends after `version`, since it fails before
    // there is an instance to copy into.
    const steps = progress.map(({ current, phase }) => `${current} ${phase}`);
    expect([...new Set(steps)]).toEqual([
      '1 version',
      '1 gamedata',
      '1 finalizing',
      '2 version',
      '3 version',
      '3 gamedata',
      '3 finalizing',
    ]);
    expect(progress.every(({ total, source }) => total === 3 && source === 'official')).toBe(true);
  });
});

describe('a stranger’s folder of the official launcher', () => {
  beforeEach(() => writeOfficialLauncher(root, installations.services));

  it('brings no picture that could keep a window busy', async () => {
    const drawing = `data:image/svg+xml;base64,${Buffer.from('<svg/>').toString('base64')}`;
    // In order: a built-in icon name, a proper picture, an SVG drawing, a PNG address with hardly
    // any data, and a value that isn't even text.
    const icons = ['Crafting_Table', TINY_PICTURE_URL, drawing, 'data:image/png;base64,iVBO', [[]]];
    const profiles = icons.map((icon, i) => ({ name: `${i}`, lastVersionId: '1.20.4', icon }));
    // Spreading an array into an object turns its indexes into keys, so the profiles get the ids
    // "0" to "4". The import below picks "1" and "2" by them.
    writeFiles(root, { 'launcher_profiles.json': { profiles: { ...profiles } } });
    const { items } = await list('official');
    // The spread of `Array(3)` gives three times undefined: the drawing, the cut-off picture and
    // the nested array are left out, while their profiles are still listed.
    expect(items.map(({ icon }) => icon)).toEqual([...icons.slice(0, 2), ...Array(3)]);
    await run('official', '1', '2');
    // Skips the two instances that are there after each reset.
    const stored = installations.instances.getInstances().slice(2);
    // The proper picture has been stored as a file whose name ends in ".png". The drawing is
    // dropped, but that doesn't make the import fail.
    expect(stored.map(({ icon }) => icon)).toEqual([expect.stringMatching(/\.png$/), undefined]);
  });

  it('brings no program that an installation runs', async () => {
    const file = path.join(root, 'versions/Harbour Client/Harbour Client.json');
    const client = JSON.parse(readFileSync(file, 'utf8'));
    // Processors are programs that the installer of a loader runs, with `data` filling in their
    // arguments. Here an imported version file asks for one that would write to a path outside the
    // launcher.
    const processors = [{ jar: 'a:b:1', classpath: [], args: ['{OUTPUT}'] }];
    const data = { OUTPUT: { client: '/anywhere', server: '' } };
    writeFileSync(file, JSON.stringify({ ...client, processors, data }));
    await run('official', 'harbour');
    const version = await installations.instances.resolveInstanceVersion('harbour');
    // The main class shows that the version is indeed the imported one, so the missing fields
    // below were taken out of it and aren't missing because another version was resolved.
    expect(version).toMatchObject({ mainClass: client.mainClass });
    for (const field of ['processors', 'data']) expect(version).not.toHaveProperty(field);
    await installations.ended('harbour');
    expect(installations.isComplete('harbour')).toBe(true);
  });
});

it('a game or loader that another launcher has changed is played only by instances from there', async () => {
  await writeOfficialLauncher(root, installations.services);
  const version = (id: string) => `versions/${id}/${id}`;
  const [game, fabric] = ['1.20.4', 'fabric-loader-0.15.3-1.20.4'];
  const library = mavenPath('net.fabricmc:fabric-loader:0.15.3');
  const config = fileRecord('https://nowhere.invalid/', Buffer.from('changed'));
  // Keeps the id of the version but alters its main class and log settings, as if the other
  // launcher had patched it. Names under `.invalid` never resolve, so the log configuration can
  // only come from the copy in the source's `assets`.
  const changed = (id: string) => ({
    ...JSON.parse(readFileSync(path.join(root, `${version(id)}.json`), 'utf8')),
    mainClass: 'changed.Main',
    logging: { client: { argument: '-Dlog=${path}', file: { id: 'client-1.12.xml', ...config } } },
  });
  writeFiles(root, {
    [`${version(game!)}.json`]: changed(game!),
    [`${version(game!)}.jar`]: 'changed',
    [`${version(fabric!)}.json`]: changed(fabric!),
    [`libraries/${library}`]: 'changed',
    'assets/log_configs/client-1.12.xml': 'changed',
  });
  await run('official', 'home', 'plain');
  const mainClassOf = async (id: string) =>
    (await installations.instances.resolveInstanceVersion(id))!.mainClass;
  // `home` was played with the changed loader and has to stay that way. `plain` gets a main class
  // from the unchanged game, although the source's files for 1.20.4 were changed as well.
  expect(await mainClassOf('lantern-home')).toBe('changed.Main');
  expect(await mainClassOf('plain')).toMatch(/^net\./);
  await installations.ended('lantern-home');
  await installations.ended('plain');
  expect(installations.isComplete('lantern-home')).toBe(true);

  const wanted = { gameType: 'fabric', mcVersion: game!, loaderVersion: '0.15.3' } as const;
  // An ordinary instance with the same game and loader comes after the import. If the changed
  // version had been stored under the usual id, this instance would pick it up.
  const clean = await installations.create('Clean', await buildImportVersionEntry(wanted));
  expect(await mainClassOf(clean)).toMatch(/^net\./);
  await installations.ended(clean);
  // These are the shared places that other instances read from, so they must hold the real files
  // even though the import met changed ones with the same names.
  for (const file of [path.join(LIBRARIES_DIR, library), clientJarPath(game!)]) {
    expect(readFileSync(file, 'utf8')).not.toBe('changed');
  }
});

it('custom clients with the same name don’t replace each other', async () => {
  await writeOfficialLauncher(root, installations.services);
  const file = 'versions/Harbour Client/Harbour Client';
  // Without `inheritsFrom` the client has no parent version, and without `downloads` its jar can't
  // be fetched, so it has to come from the source folder.
  const {
    downloads: _,
    inheritsFrom: __,
    ...client
  } = JSON.parse(readFileSync(path.join(root, `${file}.json`), 'utf8'));
  const bring = async (mods: string, changes: object = {}) => {
    writeFiles(root, {
      [`${file}.json`]: { ...client, ...changes },
      [`${file}.jar`]: mods,
    });
    const [result] = await run('official', 'harbour');
    if (!result?.success) throw new Error(result?.error);
    await installations.ended(result.instanceId);
    const { jar } = (await installations.instances.resolveInstanceVersion(result.instanceId))!;
    const { versionId, minecraftVersion } = record(result.instanceId)!;
    // No parent tells which game version the client is based on, so its own id takes that place.
    expect(minecraftVersion).toBe(versionId);
    return { versionId, mods: readFileSync(clientJarPath(jar), 'utf8') };
  };
  const first = { versionId: 'Harbour Client', mods: 'some mods' };
  const second = { versionId: 'Harbour Client-2', mods: 'other mods' };
  // The same content leads back to the version that is stored already, and different content gets
  // the next number. The last import has the jar of the second but another main class, and becomes
  // "-3": the description is compared as well as the jar.
  expect(await bring('some mods')).toEqual(first);
  expect(await bring('other mods')).toEqual(second);
  expect(await bring('some mods')).toEqual(first);
  expect(await bring('other mods')).toEqual(second);
  expect(await bring('other mods', { mainClass: 'own.Main' })).toEqual({
    ...second,
    versionId: 'Harbour Client-3',
  });
});

it('a version with OptiFine on Forge is imported as one of Forge, and keeps OptiFine', async () => {
  await writeOfficialLauncher(root, installations.services);
  const id = 'ForgeOptiFine 1.12.2';
  // Both OptiFine and Forge start through this main class, so it doesn't tell them apart. The
  // libraries name both, and Forge has to decide the game type. The instance keeps the original
  // version id, because an entry built for Forge alone would lack the OptiFine library.
  writeFiles(root, {
    [`versions/${id}/${id}.json`]: {
      id,
      inheritsFrom: '1.12.2',
      mainClass: 'net.minecraft.launchwrapper.Launch',
      libraries: [
        { name: 'optifine:OptiFine:1.12.2_HD_U_G5' },
        { name: 'net.minecraftforge:forge:1.12.2-14.23.5.2859' },
      ],
    },
    'launcher_profiles.json': { profiles: { both: { name: 'Both', lastVersionId: id } } },
  });
  expect(await run('official', 'both')).toMatchObject([{ success: true }]);
  expect(record('both')).toMatchObject({ gameType: 'forge', versionId: id });

  // A player who leaves it for another version can go back.
  await installations.ended('both');
  const versionEntry = (await getVersionCache().findVanillaVersion('1.12.2'))!;
  await installations.instances.changeInstanceVersion('both', { versionEntry });
  // The instance was the only one to play this version and has now left it, yet the version must
  // still be offered.
  expect((await listLocalVersions()).map((version) => version.id)).toContain(id);
});

it('an asset index that is here already stays, as other instances need it, and none leaves its folder', async () => {
  writeFiles(ASSETS_DIR, { 'indexes/5.json': 'ours' });
  // "5" is here already, "6" is new, and "../7" leads out of `indexes`. The source has a file for
  // each of them, so the absence of a third copy is due to the id and not to a missing file.
  for (const id of ['5', '6', '../7']) {
    writeFiles(root, {
      'versions/own/own.json': { id: 'own', assetIndex: { id } },
      [`assets/indexes/${id}.json`]: 'theirs',
    });
    await copyProfileAssets(root, 'own');
  }
  expect((await listFilesRecursive(ASSETS_DIR)).sort()).toEqual([
    'indexes/5.json',
    'indexes/6.json',
  ]);
  expect(readFileSync(path.join(ASSETS_DIR, 'indexes/5.json'), 'utf8')).toBe('ours');
});

it('imports instances of Prism Launcher, and recognises their mods', async () => {
  await writePrismLauncher(root);
  const { items } = await list('prism');
  // Importable instances come first, then each group by name: "Future" before "The", and "damaged"
  // before "Lite". `future` is listed without a reason because its game version isn't looked up
  // until it is imported.
  expect(items.map(({ id, name, reason }) => [id, name, reason])).toEqual([
    ['future', 'Future', undefined],
    ['Lanterns', 'The "Lantern" Pack', undefined],
    ['damaged', 'damaged', 'unreadable'],
    ['lite', 'Lite', 'unknown-loader'],
  ]);
  expect(items[1]).toMatchObject({
    icon: TINY_PICTURE_URL,
    gameType: 'fabric',
    badges: [{ kind: 'mods', count: 1 }],
  });

  // The third id leads out of the instances folder, to where the game files lie. It must fail like
  // an instance that can't be read, and must not keep the fourth from being tried.
  expect(await run('prism', 'Lanterns', 'future', '../games/Lanterns', 'lite')).toMatchObject([
    { instanceId: 'the-lantern-pack' },
    { error: 'Minecraft version 9.9.9 not found' },
    { error: 'Could not read the MMC instance files' },
    { error: 'The pack uses an unsupported modloader' },
  ]);
  expect(record('the-lantern-pack')).toMatchObject({
    versionId: 'fabric-loader-0.15.3-1.20.4',
    memoryMax: 2048,
    jvmArgs: ['-Dplace=My Files'],
    icon: expect.stringMatching(/^quenfall-icon:/),
  });
  // The mods are known already, although the game is still being installed.
  const { content } = loadContentManifest('the-lantern-pack');
  expect(content).toMatchObject([{ name: 'Lanterns Everywhere', source: 'modrinth' }]);
  await installations.ended('the-lantern-pack');
});

it('imports instances of the CurseForge app, with what the app knew of their content', async () => {
  await writeCurseforgeApp(root);
  expect((await list('curseforge')).items).toMatchObject([
    { id: 'Rails', gameType: 'forge', badges: [{ kind: 'mods', count: 2 }] },
    { id: 'Damaged', reason: 'unreadable' },
    { id: 'Odd', reason: 'unknown-loader' },
  ]);
  expect(await run('curseforge', 'Rails')).toMatchObject([{ instanceId: 'rails' }]);
  expect(record('rails')).toMatchObject({ loaderVersion: '47.2.0', memoryMax: 6144 });
  // Only game files are brought along: `minecraftinstance.json`, in which the app describes the
  // instance, is not among them. The disabled mod keeps its ending and so stays disabled.
  expect(await filesOf('rails')).toEqual([
    'mods/chainwork-3.1.1-forge.jar',
    'mods/railwright-4.7.1.jar.disabled',
  ]);
  const { content } = loadContentManifest('rails');
  // `Railwright` was part of the app's modpack and `Chainwork` was added by the player. The new
  // manifest keeps that difference in `origin`.
  expect(content).toMatchObject([
    {
      filePath: 'mods/railwright-4.7.1.jar.disabled',
      name: 'Railwright',
      source: 'curseforge',
      enabled: false,
      origin: 'modpack',
      releaseType: 'beta',
      fileHash: { sha1: expect.any(String) },
      gameVersions: ['1.20.1'],
      loaders: ['forge'],
      dependencies: [{ projectId: '7', type: 'required', installed: false }],
    },
    { name: 'Chainwork', origin: 'user' },
  ]);
  await installations.ended('rails');
});

it('an import waits only seconds for silent platforms, and their answers are fetched later', async () => {
  await writeCurseforgeApp(root);
  const { modrinth, curseforge } = installations.services;
  // The services take requests but don't answer, which is worse than an error: without a limit,
  // the import would wait with them.
  for (const platform of [modrinth, curseforge]) platform.trouble('/', 'hang');
  const running = run('curseforge', 'Rails');
  // The clock belongs to the test. It may be moved on only once the import has begun its wait of
  // `PATIENCE_MS`, because a wait that starts after the move would not end. The list also shows
  // that there is just one such wait.
  await until(() => expect(installations.clock.waits).toEqual([5000]));
  installations.clock.advance(5000);
  expect(await running).toMatchObject([{ instanceId: 'rails' }]);
  // For now the manifest holds just the mod that the CurseForge app had described. The other one
  // can be recognised only by asking a platform.
  expect(loadContentManifest('rails').content).toMatchObject([{ source: 'curseforge' }]);
  for (const platform of [modrinth, curseforge]) platform.recover();
  await installations.ended('rails');
  // With the platforms back, the known mod gets its icon and author, and the second one is found
  // on Modrinth.
  const { manifest } = await getContentManager().refreshAndReconcile('rails');
  expect(manifest.content).toMatchObject([
    { name: 'Railwright', iconUrl: expect.any(String), author: expect.any(String) },
    { name: 'Chainwork', source: 'modrinth' },
  ]);
});

it('imports an instance whose list of content in the CurseForge app makes no sense', async () => {
  // The null in `installedAddons` can't be read as an addon. Only that knowledge is lost: the mod
  // is still listed, by its file.
  writeFiles(root, {
    'Instances/Odd/minecraftinstance.json': {
      gameVersion: '1.20.4',
      baseModLoader: { name: 'fabric-0.15.3' },
      installedAddons: [null],
    },
    'Instances/Odd/mods/own.jar': 'a mod',
  });
  expect(await run('curseforge', 'Odd')).toMatchObject([{ success: true, instanceId: 'odd' }]);
  expect(loadContentManifest('odd').content).toMatchObject([{ filePath: 'mods/own.jar' }]);
  await installations.ended('odd');
});

it('imports profiles of the Modrinth App while the app runs', async () => {
  // `using` closes the database when the test ends, so it stays open during the import, as it
  // would be while the app runs.
  using _ = writeModrinthApp(path.join(root, 'ModrinthApp'), await gameFolder('World'));
  const { items } = await list('modrinth');
  expect(items.map(({ id, reason }) => [id, reason])).toEqual([
    ['lanterns', undefined],
    ['rails', undefined],
    ['empty', 'no-version'],
    ['half', 'not-installed'],
    ['ill', 'quarantined'],
    ['lite', 'unknown-loader'],
  ]);
  // `rails` needs a folder, even an empty one: a profile whose folder is missing is refused, as
  // the next test shows.
  mkdirSync(path.join(root, 'ModrinthApp/profiles/rails'));
  // The last id would match all rows if it were pasted into the text of the query. That no profile
  // is found shows that it is compared as a plain value.
  expect(await run('modrinth', 'lanterns', 'rails', "' OR 1=1 --")).toMatchObject([
    { instanceId: 'lanterns' },
    { instanceId: 'rails' },
    { error: 'Profile not found in the Modrinth database' },
  ]);
  expect(record('lanterns')).toMatchObject({ gameType: 'fabric', loaderVersion: '0.15.3' });
  expect(record('rails')).toMatchObject({ gameType: 'forge', loaderVersion: '47.2.0' });
  expect(loadContentManifest('lanterns').content).toHaveLength(1);
  await installations.ended('lanterns');
  await installations.ended('rails');
});

it('makes no instance of a profile of the Modrinth App whose files are away', async () => {
  // No game files are written, so the database lists profiles whose folders don't exist.
  using _ = writeModrinthApp(root, {});
  const before = installations.instances.getInstances();
  expect(await run('modrinth', 'lanterns')).toMatchObject([{ success: false, code: 'unreadable' }]);
  // The folder must be checked before the instance is created. Otherwise each attempt would leave
  // an empty instance behind.
  expect(installations.instances.getInstances()).toEqual(before);
});

describe('an import whose drive is away fails, and brings no other worlds', () => {
  // Closed at once, unlike in the tests above: here the app isn't running during the import.
  const writeModrinth = async () => writeModrinthApp(root, await gameFolder('World')).close();
  const writeOfficial = () => writeOfficialLauncher(root, installations.services);

  async function importLost(source: ImportSourceId, id: string): Promise<void> {
    const { run: runImport } = installations.api.instances.launcherImport;
    const [result] = await runImport(source, root, [{ id, name: 'Lost' }]);
    expect(result).toMatchObject({ success: false, code: 'ENOENT' });
    // The instance existed before the copy began, so its folder stays, with nothing but the marker
    // of an unfinished copy. More files would mean that another folder had been copied in place of
    // the lost one.
    expect(await filesOf('lost')).toEqual(['.copy-unfinished']);
    await installations.ended('lost');
  }

  it.each<[ImportSourceId, string, string, () => Promise<void>]>([
    ['official', 'harbour', 'harbour', writeOfficial],
    ['curseforge', 'Rails', 'Instances', () => writeCurseforgeApp(root)],
    ['modrinth', 'lanterns', 'profiles', writeModrinth],
    ['prism', 'Lanterns', 'games', () => writePrismLauncher(root)],
  ])('from "%s", when it goes away on the way', async (source, id, drive, write) => {
    await write();
    const { onProgress } = installations.api.instances.launcherImport;
    // `version` is reported after the game folder was looked up and before the copy starts, so the
    // folder disappears just in between. `force` lets the removal run again if the phase is
    // reported more than once.
    const unsubscribe = onProgress(({ phase }) => {
      if (phase === 'version') rmSync(path.join(root, drive), { recursive: true, force: true });
    });
    await importLost(source, id);
    unsubscribe();
  });

  it.each<[ImportSourceId, string, string, () => Promise<void>]>([
    ['official', 'harbour', 'harbour', writeOfficial],
    ['prism', 'Lanterns', 'games/Lanterns/.minecraft', () => writePrismLauncher(root)],
  ])('from "%s", when a link leads to it', async (source, id, folder, write) => {
    await write();
    rmSync(path.join(root, folder), { recursive: true });
    // The link exists, but what it points to doesn't. `existsSync` follows links and returns false
    // for it, so a lookup that relies on that alone would take the instance for one without game
    // files and report success. The type `junction` matters only on Windows, where it needs no
    // special rights.
    symlinkSync(path.join(root, 'away'), path.join(root, folder), 'junction');
    await importLost(source, id);
  });

  it('from "official", when it went away after the profiles were listed', async () => {
    await writeOfficial();
    await list('official');
    rmSync(path.join(root, 'harbour'), { recursive: true });
    // When the player tries again, they are listed anew.
    await list('official');
    // The profile still names `harbour` as its folder. Falling back to the shared folder because
    // that one is missing would bring worlds of other profiles.
    await importLost('official', 'harbour');
  });
});

it('tells how much each profile would import from a folder that they share', async () => {
  writeFiles(root, { 'worlds/a': 'x'.repeat(500), 'mods/b': 'x'.repeat(30), 'versions/c': 'x' });
  // An import also takes the files to which links lead.
  symlinkSync(path.join(root, 'worlds'), path.join(root, 'saves'), 'junction');
  // This link leads nowhere. It must count as nothing and not make the analysis fail.
  symlinkSync(path.join(root, 'gone'), path.join(root, 'screenshots'), 'junction');
  const { analyzeShared } = installations.api.instances.launcherImport;
  const items = [
    { id: 'plain', gameType: 'vanilla' as const },
    { id: 'modded', gameType: 'forge' as const },
  ];
  // Not awaited, so that the second analysis starts while this one is still running.
  const first = analyzeShared(root, items);
  // The vanilla profile would take only the saves, 500 bytes; the modded one also the mods, 500 +
  // 30 = 530. `versions` isn't part of the game files, and `worlds` counts only through the link
  // `saves`.
  expect(await analyzeShared(root, items)).toEqual({
    perItemBytes: { plain: 500, modded: 530 },
    categories: [
      { name: 'saves', bytes: 500 },
      { name: 'mods', bytes: 30 },
    ],
    freeBytes: expect.any(Number),
    canMove: true,
  });
  // The second analysis has ended the first one.
  expect((await first).categories).toEqual([]);
  expect(await hashesOf(root)).toHaveProperty('worlds/a');
});

it.each<[ImportSourceId, string, () => Promise<void>]>([
  ['curseforge', 'Instances/Rails', () => writeCurseforgeApp(root)],
  ['prism', 'games/Lanterns', () => writePrismLauncher(root)],
])(
  'finds the instances of "%s" when the folder of one is chosen',
  async (source, folder, write) => {
    await write();
    const { list: listItems } = installations.api.instances.launcherImport;
    const { items } = await listItems(source, path.join(root, folder));
    // Choosing one instance must give the full list, the same as choosing the launcher's folder,
    // and not just the chosen instance.
    expect(items).toEqual((await list(source)).items);
  },
);

it('moves the files of one profile, after the others have copied theirs', async () => {
  await writeOfficialLauncher(root, installations.services);
  const { run: runImport } = installations.api.instances.launcherImport;
  const both = ['home', 'plain'].map((id) => ({ id, name: '', move: true }));
  // Both profiles play in the same folder, so the first move would leave nothing for the second.
  // The whole call is rejected, not just one of the items.
  await expect(runImport('official', root, both)).rejects.toThrow('Only one selection may move');
  const [home, plain] = both;
  // The moving profile is deliberately first. If the items ran in this order, `plain` would find
  // the files gone, so the copy has to be made before the move. The results still come back in the
  // order of the selections.
  const results = await runImport('official', root, [home!, { ...plain!, move: false }]);
  expect(results).toMatchObject([
    { id: 'home', success: true },
    { id: 'plain', success: true },
  ]);
  for (const id of ['lantern-home', 'plain']) {
    expect(await filesOf(id)).toContain('saves/Home/level.dat');
    await installations.ended(id);
  }
  // The worlds have left the source, so `home` was really moved and not just copied like `plain`.
  expect(await hashesOf(path.join(root, 'saves'))).toEqual({});
});

it.skipIf(process.platform !== 'linux')(
  'offers to import the profiles of the previous major version once, if that is possible',
  async () => {
    // The default folders are derived from the home folder. Pointing it to `root` keeps launchers
    // that are installed on the machine out of the test.
    vi.stubEnv('HOME', root);
    vi.stubEnv('XDG_DATA_HOME', '');
    const folder = path.join(root, '.minecraft');
    const { launcherImport } = installations.api.instances;
    const { detectTarnwick3, getDefaultPath, run: runImport } = launcherImport;
    for (const [source, data] of [
      ['official', 'com.mojang.Minecraft/.minecraft'],
      ['modrinth', 'com.modrinth.ModrinthApp/data/ModrinthApp'],
      ['prism', 'org.prismlauncher.PrismLauncher/data/PrismLauncher'],
    ] as const) {
      // Null as long as no folder exists, and then the one that the Flathub edition uses. The
      // ordinary folder is still missing at this point.
      expect(await getDefaultPath(source)).toBeNull();
      const fromFlathub = path.join(root, '.var/app', data);
      mkdirSync(fromFlathub, { recursive: true });
      expect(await getDefaultPath(source)).toBe(fromFlathub);
    }
    const profiles = { newest: { lastVersionId: 'latest-release' } };
    writeFiles(folder, { 'launcher_profiles.json': { profiles }, 'tarnwick/tarnwick.json': {} });
    // The ordinary folder now exists next to the one from Flathub, and goes first.
    expect(await getDefaultPath('official')).toBe(folder);
    // The folder does belong to the previous major version, but its only profile follows the
    // latest release, which can't be imported. An offer would lead to an empty list.
    expect(await detectTarnwick3()).toEqual({ found: false, dir: null });

    await writeOfficialLauncher(folder, installations.services);
    appSettings.welcomeCompleted = false;
    expect(await detectTarnwick3()).toEqual({ found: true, dir: folder });
    const completed: boolean[] = [];
    // Notes the setting whenever an item is nearly done. It must still be false at both, and
    // become true only after the whole run: if it were set sooner, a launcher closed in between
    // would not make the offer again.
    launcherImport.onProgress(({ phase }) => {
      if (phase === 'finalizing') completed.push(appSettings.welcomeCompleted);
    });
    const selections = ['harbour', 'plain'].map((id) => ({ id, name: '' }));
    const importing = runImport('tarnwick3', folder, selections);
    // A window that opens during the import asks, too.
    await expect(detectTarnwick3()).rejects.toThrow('An import is under way');
    await importing;
    expect(completed).toEqual([false, false]);
    expect(appSettings.welcomeCompleted).toBe(true);
    await installations.ended('harbour');
    await installations.ended('plain');
    vi.unstubAllEnvs();
  },
);

it('moves no files when the import fails before there is an instance', async () => {
  await writeOfficialLauncher(root, installations.services);
  const before = await hashesOf(root);
  const { run: runImport } = installations.api.instances.launcherImport;
  // `broken` fails while its version is fetched. Files are moved only into an instance that
  // exists, so the source must be untouched even though `move` was asked for.
  const [result] = await runImport('official', root, [{ id: 'broken', name: '', move: true }]);
  expect(result).toMatchObject({ success: false });
  expect(await hashesOf(root)).toEqual(before);
  // Not even the marker of an unfinished copy is there, as copying has never begun.
  expect(await filesOf('old-forge')).toEqual([]);
});

it('brings moved files back when a move is broken off, and marks the instance as incomplete', async () => {
  await writeOfficialLauncher(root, installations.services);
  const before = await hashesOf(root);
  const { onProgress, run: runImport } = installations.api.instances.launcherImport;
  // Once the first entry is on its way.
  const unsubscribe = onProgress(({ phase, detail }) => {
    // `gamedata` is first reported without a `detail`, before the copy is registered, when there
    // would be nothing to cancel. The call isn't awaited, because it waits for the import from
    // which this callback is called.
    if (phase === 'gamedata' && detail) void getRunningImports().cancelAndWait('lantern-home');
  });
  const [result] = await runImport('official', root, [{ id: 'home', name: '', move: true }]);
  unsubscribe();
  expect(result).toMatchObject({ success: false });
  // The hashes cover contents as well as paths, so each moved file must be back in its old place
  // and unchanged.
  expect(await hashesOf(root)).toEqual(before);
  // Unlike after a failed version, the instance stays. The marker keeps it from passing for a
  // complete one.
  expect(isCopyBrokenOff(record('lantern-home')!.directory)).toBe(true);
  await installations.ended('lantern-home');
});

it('stops copying into an instance that is deleted, and may first bring moved files back', async () => {
  const version = await buildImportVersionEntry({ gameType: 'vanilla', mcVersion: '1.20.4' });
  const id = await installations.create('Short', version);
  const other = await installations.create('Other', version);
  // Otherwise the deletions would wait for the installations, one longer than the other.
  for (const each of [id, other]) await installations.installer.cancelAndWait(each);
  const { delete: deleteInstance } = installations.api.instances;
  let isFolderThere = false;
  // Takes the place of a copy that is still bringing files back after it was told to stop. The
  // inner promise never settles, so only the signal ends the wait.
  const copying = getRunningImports().copyInto(id, async (signal) => {
    await endedOrAborted(new Promise(() => {}), signal);
    // Had the deletion not waited, it would be done before this later one.
    expect(await deleteInstance(other)).toEqual({ success: true });
    // Looked up as late as possible, after the other deletion is done. The folder must still be
    // there, since moved files may have to be taken back out of it.
    isFolderThere = existsSync(path.join(INSTANCES_DIR, id));
    signal.throwIfAborted();
  });
  // The expectation is attached before the deletion starts. The copy is rejected while that
  // deletion is awaited, and without a handler it would count as an unhandled rejection.
  const ended = expect(copying).rejects.toThrow('The new instance was deleted');
  expect(await deleteInstance(id)).toEqual({ success: true });
  await ended;
  expect(isFolderThere).toBe(true);
});

// Plain objects inherit a property called `constructor`, so a simple lookup in a table of sources
// would find something for that name. It must be refused like other unknown names.
it.each<[ImportSourceId, string]>([
  ['official', 'No launcher_profiles.json found in the selected folder'],
  ['modrinth', 'Could not find a Modrinth App installation in this folder'],
  ['constructor' as ImportSourceId, 'Unknown import source: constructor'],
])('tells why there is nothing to import from "%s"', async (source, error) => {
  // The folder is empty. The reason comes back as part of the result and not as a rejection, so
  // the window can show it in place of the list.
  expect(await list(source)).toEqual({ items: [], error });
});
