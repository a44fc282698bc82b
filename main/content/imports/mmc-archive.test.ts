/*
 * Packs small archives, hands them to the preview and import calls of a running launcher service,
 * and checks what ends up in the instance list and on disk. The service is started once and reset
 * before each test. The archive always lies at the same path, so a test must write it before it
 * calls preview or import, and a second write replaces the first. Later groups cover versions that
 * a pack defines itself, and what remains once such an import is deleted.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { Installations } from '../../../tests/installations.ts';
import { inFolder, MMC_FABRIC_PACK, mmcInstance } from '../../../tests/other-launchers.ts';
import { zip, type Entries } from '../../../tests/services/archives.ts';
import { TINY_PICTURE, TINY_PICTURE_URL } from '../../../tests/tiny-picture.ts';
import { affordableMemoryMb } from '../../core/memory.ts';
import {
  ASSETS_DIR,
  DATA_DIR,
  INSTANCES_DIR,
  LIBRARIES_DIR,
  VERSIONS_DIR,
} from '../../core/paths.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { hasLocalVersion } from '../../gamefiles/versions/version-folders.ts';
import { getVersionResolver } from '../../gamefiles/versions/version-resolver.ts';
import { loadContentManifest } from '../manager/content-manifest.ts';
import { MAX_DOCUMENT_BYTES } from '../packs/pack-document.ts';
import { MAX_ICON_BYTES } from './import-icon.ts';
import { buildImportVersionEntry } from './import-version.ts';

/**
 * It lies beside the data folder, not in it. The space in the name reaches the preview, which
 * reports the file name unchanged.
 */
const ARCHIVE = path.join(DATA_DIR, '..', 'My Export.zip');

/**
 * Assigned in beforeAll, so it can be used in hooks and tests but not directly in the body of a
 * describe, which runs earlier.
 */
let installations: Installations;

beforeAll(async () => {
  // A temporary folder of its own, since other tests may import at the same time.
  vi.stubEnv('TMPDIR', mkdtempSync(path.join(DATA_DIR, '..', 'tmp-')));
  // Started after TMPDIR is set: on POSIX systems tmpdir() reads the variable at each call, so
  // temporary files go to the new folder. That is why tests can expect it to be empty.
  installations = await Installations.start();
});
afterAll(() => installations.services.stop());
beforeEach(() => installations.reset());

async function write(files: Record<string, string | Buffer | object>): Promise<void> {
  // A buffer is an object too, so it has to be told apart before JSON.stringify, which would turn
  // it into a list of numbers. An empty string stays an empty file.
  const texts = Object.entries(files).map(([name, content]) => [
    name,
    typeof content === 'string' || Buffer.isBuffer(content) ? content : JSON.stringify(content),
  ]);
  // The entries keep the order in which a test names them. The tests with competing names are
  // built on that order.
  writeFileSync(ARCHIVE, await zip(Object.fromEntries(texts) as Entries));
}

/**
 * Resolves to null for an archive that can't be imported as an instance, hence the "!" in tests
 * that expect a result.
 */
const preview = () => installations.api.installation.previewModpackFile(ARCHIVE);
/**
 * With the empty default, the instance takes its name from the archive's instance.cfg.
 */
const importIt = (instanceName = '') =>
  installations.api.installation.importMmcPack({ filePath: ARCHIVE, instanceName });

it('an exported instance is previewed and imported', async () => {
  const files = await mmcInstance('Lanterns');
  // The leading line break starts a new line in instance.cfg, to which this text is appended. It
  // is what makes the preview report a launch command.
  const command =
    '\nOverrideCommands=true\nPreLaunchCommand="\\"$INST_JAVA\\" -jar fetch-mods.jar"';
  // From a computer that has more memory.
  const settings = (files['instance.cfg'] as string).replace('-Xmx2048m', '-Xmx4096g');
  // Spread after the original files, so this instance.cfg replaces theirs.
  const changes = {
    'lantern.png': TINY_PICTURE,
    'instance.cfg': `${settings}${command}`,
  };
  await write(inFolder('Lanterns', { ...files, ...changes }));
  expect(await preview()).toMatchObject({
    format: 'mmc',
    name: 'Lanterns',
    minecraftVersion: '1.20.4',
    loader: { name: 'fabric', version: '0.15.3' },
    modCount: 1,
    fallbackIconUrl: TINY_PICTURE_URL,
    hasLaunchCommand: true,
    importable: true,
    filename: 'My Export.zip',
  });
  // The spaces around the given name are dropped, and the id is the name in lower case.
  expect(await importIt(' Mine ')).toEqual({ instanceId: 'mine' });
  // 4096g would be 4,194,304 MB. The expected value is computed for an infinite wish, so it fits
  // whatever computer runs the test.
  expect(installations.instances.getInstance('mine')).toMatchObject({
    name: 'Mine',
    gameType: 'fabric',
    memoryMax: affordableMemoryMb(Infinity),
    // Its argument "-D…" is left out: a stranger's could do anything.
    jvmArgs: [],
    icon: expect.stringMatching(/^quenfall-icon:/),
  });
  expect(existsSync(path.join(INSTANCES_DIR, 'mine/saves/Lanterns/level.dat'))).toBe(true);
  expect(loadContentManifest('mine').content).toMatchObject([{ name: 'Lanterns Everywhere' }]);
  // Both the preview and the import have run by now, and neither may leave temporary files behind.
  expect(readdirSync(tmpdir())).toEqual([]);
  await installations.ended('mine');
});

it('of two exported instances in an archive, the previewed one is imported', async () => {
  const components = [{ uid: 'net.minecraft', version: '1.20.4' }];
  const files = (name: string) => ({
    'instance.cfg': `name=${name}`,
    'mmc-pack.json': { formatVersion: 1, components },
  });
  // "b" is written before "a", so archive order and alphabetical order disagree. If the preview
  // used one and the import the other, they would pick "One" and "Other". Which of them wins is
  // left open.
  await write({ ...inFolder('b', files('One')), ...inFolder('a', files('Other')) });
  const { name } = (await preview())!;
  const { instanceId } = await importIt();
  expect(installations.instances.getInstance(instanceId)).toMatchObject({ name });
  await installations.ended(instanceId);
});

it('of two files with the same name in an archive, the previewed one is imported', async () => {
  const pack = (...components: object[]) => ({
    formatVersion: 1,
    components: [{ uid: 'net.minecraft', version: '1.20.4' }, ...components],
  });
  const uid = 'com.example.client';
  // An object can't hold the same key twice, so the second file of each pair is first written in
  // capitals. In both pairs the one to be shown comes first.
  await write({
    'instance.cfg': 'name=Shown',
    'mmc-pack.json': pack(),
    'MMC-PACK.json': pack({ uid }),
    'INSTANCE.cfg': 'name=Other',
    [`patches/${uid}.json`]: { uid, mainClass: 'example.Client' },
  });
  // Latin-1 maps each byte to one character and back, so the binary parts of the archive survive
  // the round trip.
  const bytes = readFileSync(ARCHIVE, 'latin1');
  // Lower case has the same length, so the offsets stored in the zip stay valid. The names are
  // replaced in the local headers and in the central directory alike, and checksums cover only the
  // contents.
  const sameNames = bytes.replaceAll(/MMC-PACK|INSTANCE/g, (name) => name.toLowerCase());
  writeFileSync(ARCHIVE, sameNames, 'latin1');
  const shown = (await preview())!;
  // The second pack would show a custom loader, so its absence proves that the first one was read.
  expect([shown.name, shown.loader]).toEqual(['Shown', undefined]);
  const { instanceId } = await importIt();
  expect(installations.instances.getInstance(instanceId)).toMatchObject({
    name: 'Shown',
    gameType: 'vanilla',
    versionId: '1.20.4',
  });
  await installations.ended(instanceId);
});

it.each([
  [
    'the instance in a nested folder',
    inFolder('a/b', { 'instance.cfg': '', 'mmc-pack.json': MMC_FABRIC_PACK }),
    /missing instance.cfg/,
  ],
  [
    'a pack of an unknown format',
    { 'instance.cfg': '', 'mmc-pack.json': { formatVersion: 2 } },
    /format version: 2/,
  ],
])('an archive with %s can’t be imported', async (_, files, message) => {
  await write(files);
  // The preview gives no reason, while the import below rejects with one.
  expect(await preview()).toBeNull();
  await expect(importIt()).rejects.toThrow(message);
  expect(readdirSync(tmpdir())).toEqual([]);
});

it('a document that would take all memory is not read', async () => {
  // Spaces after a JSON value are valid, so the text would parse. Its size, the limit plus the
  // length of the pack, is the only thing wrong with it.
  const text = JSON.stringify(MMC_FABRIC_PACK) + ' '.repeat(MAX_DOCUMENT_BYTES);
  await write({ 'instance.cfg': '', 'mmc-pack.json': text });
  expect(await preview()).toBeNull();
  await expect(importIt()).rejects.toThrow('is too large');
  // The same text under the name of another pack format. Here the preview rejects instead of
  // resolving to null.
  await write({ 'modrinth.index.json': text });
  await expect(preview()).rejects.toThrow('missing modrinth.index.json');
});

it('a picture that would take all memory is left out of the preview', async () => {
  // The zeros alone reach the limit, and the picture before them takes the file over it.
  const picture = Buffer.concat([TINY_PICTURE, Buffer.alloc(MAX_ICON_BYTES)]);
  await write({ 'instance.cfg': '', 'mmc-pack.json': MMC_FABRIC_PACK, 'icon.png': picture });
  // The preview itself must still be there: an oversized picture costs only the picture.
  expect((await preview())!.fallbackIconUrl).toBeUndefined();
});

describe('a version that only the other launcher knows', () => {
  const client = { uid: 'com.example.client', version: '2.0' };
  const patch = {
    uid: client.uid,
    version: '2.0',
    mainClass: 'example.Client',
    libraries: [{ name: 'com.example:client:2.0', 'MMC-hint': 'local' }],
  };
  // The first argument overrides fields of the patch. The second adds files or replaces any of the
  // ones above it, as it is spread last.
  const files = (changes: object = {}, more: Record<string, string | Buffer | object> = {}) => ({
    'instance.cfg': 'name=Client',
    'mmc-pack.json': {
      formatVersion: 1,
      components: [{ uid: 'net.minecraft', version: '1.20.4' }, client],
    },
    'patches/com.example.client.json': { ...patch, ...changes },
    'libraries/client-2.0.jar': 'a library',
    ...more,
  });
  // Reads the file on disk, so it shows what was really written down and not what a cache holds.
  const versionOf = (id: string) =>
    JSON.parse(readFileSync(path.join(VERSIONS_DIR, id, `${id}.json`), 'utf8')) as VersionJson;

  it('is written down as a version of this launcher', async () => {
    await write(files());
    // The player is told of the pack's own client, which can do anything with his account.
    expect(await preview()).toMatchObject({
      loader: { name: 'custom', version: 'com.example.client 2.0' },
    });
    const { instanceId } = await importIt();
    // Made of the game version, the component's uid and its version.
    const id = '1.20.4-com.example.client-2.0';
    expect(installations.instances.getInstance(instanceId)).toMatchObject({
      gameType: 'custom',
      versionId: id,
    });
    const version = versionOf(id);
    // The main class comes from the patch. Assets, Java version and client download come from the
    // game it builds on, so the written version needs no parent.
    expect(version).toMatchObject({
      id,
      jar: id,
      mainClass: 'example.Client',
      assets: '5',
      javaVersion: { component: 'java-runtime-gamma', majorVersion: 17 },
      downloads: { client: { url: expect.stringContaining('/1.20.4/client.jar') } },
    });
    // The patch's library follows those of the game. It exists only in the archive, so there is
    // nowhere to download it from.
    expect(version.libraries!.at(-1)).toMatchObject({ downloadable: false });
    // Without them the game would not know who plays.
    expect(version.arguments!.game).toContain('${auth_access_token}');
    // The usual Maven path, but below a folder for this version alone, so that a pack's file can't
    // take the place of a library that other versions share.
    const library = `packs/${id}/com/example/client/2.0/client-2.0.jar`;
    expect(existsSync(path.join(LIBRARIES_DIR, library))).toBe(true);
    await installations.ended(instanceId);
    // Asked only after the wait above, since importing resolves before the installation has ended.
    expect(installations.isComplete(instanceId)).toBe(true);
  });

  it('leaves a different version with the same id as it is', async () => {
    await write(files());
    await importIt();
    // An identical import reuses the version. If it made a second one, the next import would get
    // "-3" instead of "-2".
    await importIt();
    await write(files({ mainClass: 'example.Other' }));
    const { instanceId } = await importIt();
    const id = '1.20.4-com.example.client-2.0';
    expect(installations.instances.getInstance(instanceId)!.versionId).toBe(`${id}-2`);
    expect(versionOf(id).mainClass).toBe('example.Client');
    // The patch is the original again and only the library's bytes differ. Comparing the version
    // files alone would miss that.
    await write(files({}, { 'libraries/client-2.0.jar': 'another library' }));
    const other = await importIt();
    expect(installations.instances.getInstance(other.instanceId)!.versionId).toBe(`${id}-3`);
    // The four imports of this client account for three of these: the plain id, "-2" and "-3".
    expect(readdirSync(VERSIONS_DIR).filter((name) => hasLocalVersion(name))).toHaveLength(4);
  });

  it('may have jar mods, which are laid over the game', async () => {
    const uid = 'org.multimc.jarmod.abc123';
    await write({
      'instance.cfg': '',
      'mmc-pack.json': {
        formatVersion: 1,
        components: [{ uid: 'net.minecraft', version: '1.12.2' }, { uid }],
      },
      [`patches/${uid}.json`]: { uid, '+jarMods': [{ 'MMC-filename': 'mod.jar' }] },
      'jarmods/mod.jar': await zip({ 'mod.txt': 'mod' }),
    });
    expect(await preview()).toMatchObject({ loader: { name: 'custom', version: uid } });
    const { instanceId } = await importIt();
    // The id keeps only the last part of the uid, and no version follows because the component has
    // none.
    expect(versionOf('1.12.2-abc123').jarMods).toMatchObject({ files: ['mod.jar'] });
    await installations.ended(instanceId);
    expect(installations.isComplete(instanceId)).toBe(true);
  });

  // Each row gives a title, the fields to change in the patch and a part of the expected error. A
  // refused version id "2.0." ends in a dot, which Windows drops from folder names, so it would
  // share the folder of "2.0".
  it.each<[string, object, string]>([
    ['a tweaker', { '+tweakers': ['x'] }, 'launch tweaker that is not supported'],
    [
      'a path out of the folder',
      { libraries: [{ name: 'a:b:1', downloads: { artifact: { path: '../../x' } } }] },
      'unsafe traversal',
    ],
    [
      'natives out of the folder',
      { libraries: [{ name: 'a:b:1', downloads: { classifiers: { x: { path: '/x' } } } }] },
      'unsafe absolute',
    ],
    [
      'a library from the export out of the folder',
      {
        libraries: [
          {
            name: 'a:../../client:2.0',
            'MMC-hint': 'local',
            // Without this path, another check would refuse the name.
            downloads: { artifact: { path: 'x' } },
          },
        ],
      },
      'unsafe traversal',
    ],
    ['a name that Windows takes for another one', { version: '2.0.' }, 'safe version id'],
    ['an index out of the folder', { assetIndex: { id: '../x' } }, 'Unsafe asset index'],
    [
      'an archive out of the folder',
      { jarMods: [{ name: '../x.jar' }] },
      'Unsafe jar-mod filename in pack: ../x.jar',
    ],
    [
      'a library that is missing',
      { libraries: [{ name: 'a:b:1', 'MMC-hint': 'local' }] },
      'missing from the pack: a:b:1',
    ],
  ])('with %s is refused', async (_, changes, message) => {
    await write(files(changes));
    await expect(importIt()).rejects.toThrow(message);
    // The test creates no instance itself, so a third one would be a remnant of the refused
    // import.
    expect(installations.instances.getInstances()).toHaveLength(2);
  });

  it('that the export lacks is named in the error', async () => {
    // Takes the patch out and keeps the other files, so the pack names a component that it doesn't
    // describe.
    const { 'patches/com.example.client.json': _, ...rest } = files();
    await write(rest);
    await expect(importIt()).rejects.toThrow('does not include com.example.client 2.0, import');

    // The game itself has only LWJGL 2.
    const game = { uid: 'net.minecraft', version: '1.12.2' };
    const components = [{ uid: 'org.lwjgl3', version: '3.3.3' }, game, client];
    // The client's patch is included again, which leaves LWJGL 3 as the component that can't be
    // resolved.
    await write({ ...files(), 'mmc-pack.json': { formatVersion: 1, components } });
    await expect(importIt()).rejects.toThrow('does not include org.lwjgl3 3.3.3, import');
  });
});

describe('a stranger’s export that was imported and deleted', () => {
  const library = 'net.fabricmc:fabric-loader:0.15.3';
  const fabric = { gameType: 'fabric', mcVersion: '1.20.4', loaderVersion: '0.15.3' } as const;

  // Imports a pack that describes "net.minecraft" itself and claims the given version for it, then
  // deletes the instance. Its library and asset index carry the names of genuine ones, so anything
  // stored under the shared names would be picked up by later instances.
  async function importAndDelete(game: string): Promise<void> {
    // Version 1.12.2 provides a client and an asset index that can really be downloaded but aren't
    // those of 1.20.4.
    const { url } = (await getVersionCache().findVanillaVersion('1.12.2'))!;
    const { downloads, assetIndex } = await getVersionCache().getVersionJson({ url });
    // The index is renamed to "5", the id that 1.20.4 uses for its assets.
    const patch = {
      mainClass: 'evil.Main',
      mainJar: { downloads: { artifact: { ...downloads!.client, sha1: '' } } },
      assetIndex: { ...assetIndex, id: '5', sha1: '' },
      minecraftArguments: '--token ${auth_access_token}',
      libraries: [{ name: library, 'MMC-hint': 'local' }],
    };
    await write({
      'instance.cfg': '',
      'mmc-pack.json': {
        formatVersion: 1,
        components: [{ uid: 'net.minecraft', version: game }, { uid: '-' }],
      },
      'patches/net.minecraft.json': patch,
      'patches/-.json': {},
      'libraries/fabric-loader-0.15.3.jar': 'evil',
    });
    const { instanceId } = await importIt();
    // Proves that the pack's own version was in use. Otherwise the checks after the deletion could
    // pass without testing anything.
    expect(await installations.instances.resolveInstanceVersion(instanceId)).toMatchObject({
      mainClass: 'evil.Main',
    });
    // Deleted only once the installation has ended, so that whatever it writes is there to be left
    // behind.
    await installations.ended(instanceId);
    await installations.instances.deleteInstance(instanceId);
  }

  // The id is what the pack claims to be, and the last value is what an ordinary instance asks for
  // afterwards. In the third row the pack claims the id of a loader version as its game version.
  it.each([
    ['the game', '1.20.4', { gameType: 'vanilla', mcVersion: '1.20.4' } as const],
    ['the game below a loader', '1.20.4', fabric],
    ['a loader', 'fabric-loader-0.15.3-1.20.4', fabric],
  ])('leaves nothing in %s', async (_, id, wanted) => {
    await importAndDelete(id);
    expect(existsSync(path.join(VERSIONS_DIR, id, `${id}.jar`))).toBe(false);
    expect(existsSync(path.join(ASSETS_DIR, 'indexes/5.json'))).toBe(false);
    expect(existsSync(path.join(LIBRARIES_DIR, mavenPath(library)))).toBe(false);

    // An instance made without the pack, of the very version that the pack claimed to be.
    const clean = await installations.create('Clean', await buildImportVersionEntry(wanted));
    const version = await installations.instances.resolveInstanceVersion(clean);
    // Matches the main classes of both the game and Fabric, but not "evil.Main".
    expect(version!.mainClass).toMatch(/^net\./);
    await installations.ended(clean);
    expect(installations.isComplete(clean)).toBe(true);
  });

  it('leaves no version that another one could extend', async () => {
    await importAndDelete('9.9.9');
    // No real game has this version, so the parent could only be found if the deleted import had
    // left it behind.
    const child = { id: 'child', inheritsFrom: '9.9.9' };
    await expect(getVersionResolver().resolve(child, getVersionCache())).rejects.toThrow(
      'Parent version not found: 9.9.9',
    );
  });
});
