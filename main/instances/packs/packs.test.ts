/*
 * Modpack installs, updates and repairs are run through the launcher's API against local services,
 * and the resulting folders, content manifests and instance records are then compared with what a
 * player would expect to find. One set of installations and services is started for the whole run
 * and reset before each test. A test makes a service fail or stall with trouble and can bring it
 * back with recover. Many cases take the same path: install an older pack, change files as a
 * player would, update or repair, then compare paths and hashes. Packs come from the platforms'
 * catalogues or are zipped on the spot.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import fsPromises, { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { deflateRawSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type {
  ContentItem,
  ContentPlatform,
  ProjectDependency,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { isSwitchedOff, pathWhen } from '../../../bridge/switched-off.ts';
import { spyInModules } from '../../../tests/builtin-spies.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { whileFilesAreHeld } from '../../../tests/held-files.ts';
import { Installations } from '../../../tests/installations.ts';
import { hashesOf } from '../../../tests/other-launchers.ts';
import { hashOf, zip, type Entries } from '../../../tests/services/archives.ts';
import { TINY_PICTURE } from '../../../tests/tiny-picture.ts';
import { until } from '../../../tests/until.ts';
import { fetchBytes } from '../../base/network/fetch-with-retry.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { isHidden } from '../../base/files/whole-folders.ts';
import {
  loadContentManifest,
  saveContentManifest,
} from '../../content/manager/content-manifest.ts';
import { getContentManager } from '../../content/manager/content-manager.ts';
import { MAX_DOCUMENT_BYTES } from '../../content/packs/pack-document.ts';
import { getCurseforgeClient } from '../../content/platforms/curseforge-client.ts';
import { getModrinthClient } from '../../content/platforms/modrinth-client.ts';
import { getApiResponseCache } from '../../content/platforms/response-cache.ts';
import { getUpdateChecker } from '../../content/updates/update-checker.ts';
import { DATA_DIR, INSTANCES_DIR } from '../../core/paths.ts';
import { withWorldsLock } from '../../core/instance-lock.ts';
import { appSettings } from '../../core/settings.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { registerGameRunner } from '../launch/game-runner.ts';
import { installOrRepairInstance } from '../launch/repair-instance.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import type { PackFile } from './modpack.ts';
import { keepableIcon } from './pack-icon.ts';
import { PackedInstance } from './packed-instance.ts';
import { switchOnRequired } from './required-mods.ts';

/**
 * These variables are filled once in beforeAll and then shared by the tests. The arrays and
 * services are taken out of the installations by reference, so a test that wants to forget earlier
 * events must empty ends in place with a length of 0; assigning a new array here would cut the
 * link to the object that reports them.
 */
let installations: Installations;
let services: Installations['services'];
let api: Installations['api'];
let ends: Installations['ends'];
/**
 * Ids of the instances that count as running. A test replaces the whole array, which works because
 * the registered runner gets a function that reads this variable anew rather than the array that
 * it held at registration.
 */
let running: string[];

beforeAll(async () => {
  installations = await Installations.start();
  ({ services, api, ends } = installations);
  appSettings.curseforgeApiKey = services.curseforge.apiKey;
  registerGameRunner(() => gamesThatRun(() => running));
});
afterAll(() => services.stop());
// The app settings belong to a module and outlive a test, so the setting that one case below
// switches on has to be put back here; otherwise a later CurseForge pack would no longer get its
// withheld files from Modrinth.
beforeEach(async () => {
  running = [];
  appSettings.disableModrinthBlockedModFallback = false;
  await installations.reset();
});

const inInstance = (id: string, ...names: string[]) => path.join(INSTANCES_DIR, id, ...names);
/**
 * Paths come in the order of the manifest. Cases that do not care about this order sort the result
 * before they compare it.
 */
const itemsOf = (id: string) => loadContentManifest(id).content.map(({ filePath }) => filePath);

/** What a page asks for that shows the pack. */
async function requestFor(
  slug: string,
  number: string,
  source: ContentPlatform = 'modrinth',
): Promise<ModpackInstallRequest> {
  // The slug doubles as the search text and as the instance id: lantern-road is searched as
  // "lantern road", and the first hit is taken. The version is the first whose name contains the
  // number, so a number that is part of another one could pick the wrong version. A missing
  // project or version makes the test throw here, before any installation starts.
  const client = source === 'modrinth' ? getModrinthClient() : getCurseforgeClient();
  const { hits } = await client.search({ type: 'modpack', query: slug.replaceAll('-', ' ') });
  const [project] = hits;
  const versions = await client.getVersions(project!.id);
  const isWanted = ({ name }: ProjectVersion): boolean => name.includes(number);
  const version = versions.find(isWanted)!;
  const [file] = version.files;
  return {
    instanceId: slug,
    filename: file!.filename,
    downloadUrl: file!.url!,
    projectId: project!.id,
    versionId: version.id,
    source,
    projectName: project!.name,
    contentType: 'modpack',
  };
}

/**
 * Installs a pack that is only the starting point of a test, and fails at once if this does not
 * work. The reported ends are emptied afterwards, so that a later comparison of ends sees just
 * what the test itself has caused. The id that comes back equals the slug.
 */
async function install(...wanted: Parameters<typeof requestFor>): Promise<string> {
  const request = await requestFor(...wanted);
  expect(await api.installation.start(request)).toMatchObject({ success: true });
  ends.length = 0;
  return request.instanceId;
}

/**
 * Maps the paths within an instance to hashes of the contents. Comparing two such maps shows files
 * that were added, removed or changed; where a test uses toMatchObject instead of toEqual,
 * additional files are accepted and the known ones must still be the same.
 */
const filesOf = (id: string) => hashesOf(inInstance(id));

describe('a modpack of a platform', () => {
  it.each(['modrinth', 'curseforge'] as const)('from %s becomes an instance', async (source) => {
    // The picture is served by the Modrinth service for both platforms, because the request
    // carries its own iconUrl. The record must then hold an address of the launcher's own scheme,
    // not the address the picture was fetched from.
    services.modrinth.on('GET', '/icon', () => ({
      headers: { 'content-type': 'image/png' },
      body: TINY_PICTURE,
    }));
    const iconUrl = `${services.modrinth.url}/icon`;
    const request = { ...(await requestFor('lantern-road', '1.2.0', source)), iconUrl };
    const { projectId, versionId } = request;
    expect(await api.installation.start(request)).toMatchObject({
      success: true,
      modpackName: 'Lantern Road',
      minecraftVersion: '1.20.4',
      loader: { name: 'fabric', version: '0.15.3' },
    });
    const id = 'lantern-road';
    expect(ends).toEqual([id]);
    expect(installations.instances.getInstance(id)).toMatchObject({
      type: 'modpack',
      gameType: 'fabric',
      versionId: 'fabric-loader-0.15.3-1.20.4',
      icon: expect.stringMatching(/^quenfall-icon:/),
      installComplete: true,
      modpackInfo: { projectId, versionId, source },
    });
    const expected = [
      'config/lanterns.json',
      'mods/almanac-9.0.0.jar',
      'mods/chainwork-3.1.1.jar',
      'mods/flint-api-0.96.4.jar',
      'mods/lanterns-everywhere-2.1.0.jar',
      'mods/quiet-steps-1.6.0.jar',
      'options.txt',
      'resourcepacks/paper-blocks-4.1.zip',
    ];
    // The list is compared in order, not just as a set. It has eight files: five mods, one
    // resource pack and two settings files.
    expect(Object.keys(await filesOf(id))).toEqual(expected);

    const { content, modpackLink } = loadContentManifest(id);
    // Mods and resource packs become content items, which gives 5 + 1 = 6. The remaining two of
    // the eight files are noted as override files in the link to the pack, because no project
    // stands behind them.
    expect(content).toHaveLength(6);
    expect(content.find(({ name }) => name === 'Almanac')).toMatchObject({
      filePath: 'mods/almanac-9.0.0.jar',
      contentType: 'mod',
      source,
      versionNumber: expect.stringContaining('9.0.0'),
      origin: 'modpack',
    });
    expect(modpackLink).toMatchObject({ status: 'linked', source, projectId, versionId });
    expect(modpackLink!.overrideFiles.sort()).toEqual(['config/lanterns.json', 'options.txt']);

    // Progress must not go backwards. A sorted copy equals the list exactly when no percentage is
    // smaller than the one before it; repeated values are fine.
    const overall = installations.progress.map(({ overallPercentage }) => overallPercentage);
    expect(overall).toEqual(overall.toSorted((a, b) => a - b));
  });

  it('gets no SVG as its picture, which could keep every window busy', async () => {
    services.modrinth.on('GET', '/icon', () => ({
      headers: { 'content-type': 'image/svg+xml' },
      body: '<svg xmlns="http://www.w3.org/2000/svg"/>',
    }));
    // The picture is refused by what the server answers, here its content type, since the address
    // itself does not end in a telling suffix. The result is undefined, not an error, so an
    // unsuitable picture need not stop an installation.
    expect(await keepableIcon(`${services.modrinth.url}/icon`)).toBeUndefined();
  });

  it('leaves nothing of a new instance when it can not be read', async () => {
    const request = await requestFor('lantern-road', '1.2.0');
    // The last argument limits the trouble to one request. The first start gets text in place of
    // an archive and must remove its folder; the second start with the same request and the same
    // id then gets the real pack, which shows that neither folder nor id was left taken.
    services.modrinth.trouble('/data', { body: 'no archive' }, 1);
    const result = await api.installation.start(request);
    expect(result).toMatchObject({ success: false, surfaced: true });
    expect(readdirSync(INSTANCES_DIR)).not.toContain('lantern-road');
    expect(await api.installation.start(request)).toMatchObject({ success: true });
  });

  it('whose download failed can be installed again, unless another instance got its id', async () => {
    const request = await requestFor('lantern-road', '1.2.0');
    const { instanceId } = request;
    // Two requests fail: one for the first start, one for the first retry. The later retry with
    // the reserved id must be refused before it downloads, and the last one finds the service
    // working again without a call of recover.
    services.modrinth.trouble('/data', { status: 404 }, 2);
    const surfaced = { success: false, surfaced: true };
    expect(await api.installation.start(request)).toMatchObject(surfaced);
    expect(await installOrRepairInstance(instanceId, 'install')).toMatchObject(surfaced);

    // The name "Lantern Road" leads to the very id that the failed installation had, which shows
    // that the id is free again after the failure. While it is reserved for something else, a
    // retry must not find the earlier failed installation under it.
    expect(await api.instances.allocateId('Lantern Road')).toBe(instanceId);
    const refusal = { success: false, error: 'Instance not found' };
    expect(await installOrRepairInstance(instanceId, 'install')).toEqual(refusal);
    // Giving the id back is part of the test: as soon as nobody else holds it, the same retry that
    // was just refused has to succeed.
    installations.instances.releaseInstanceId(instanceId);

    expect(await installOrRepairInstance(instanceId, 'install')).toEqual({ success: true });
    expect(installations.isComplete(instanceId)).toBe(true);
  });

  it('makes no visible folder before it is downloaded', async () => {
    const request = await requestFor('lantern-road', '1.2.0');
    const before = readdirSync(INSTANCES_DIR);
    // A request that hangs keeps the installation in its download for as long as the test looks at
    // the folders.
    services.modrinth.trouble('/data', 'hang', 1);
    // The search above has already left requests in this list. Emptying it makes sure that the
    // wait below ends with the download of this installation and not with an older entry.
    services.modrinth.requests.length = 0;
    const installing = api.installation.start(request);
    await until(() => expect(services.modrinth.requestsTo('/data')).not.toEqual([]));
    // The next start removes what is hidden.
    const names = readdirSync(INSTANCES_DIR);
    expect(names.filter((name) => !isHidden(name))).toEqual(before);
    await api.installation.cancel(request.instanceId);
    expect(await installing).toMatchObject({ error: 'Installation cancelled' });
    // After the cancellation the comparison is stricter than before: hidden folders count too, so
    // the one used for the download has to be gone as well.
    expect(readdirSync(INSTANCES_DIR)).toEqual(before);
  });

  it('whose installation failed is completed later, without downloading everything again', async () => {
    const request = await requestFor('lantern-road', '1.2.0');
    // The pack and its mods come from Modrinth and are fetched, while the game's objects from
    // Mojang fail. That leaves an instance that exists, is not complete, and has its downloaded
    // files waiting in the .modpack folder.
    services.mojang.trouble('/v1/objects', { status: 404 });
    expect(await api.installation.start(request)).toMatchObject({ success: false });
    expect(installations.isComplete('lantern-road')).toBe(false);
    const mod = inInstance('lantern-road', '.modpack/files/mods/almanac-9.0.0.jar');
    // This makes a finished download look like one that was broken off: a .tmp file that holds the
    // first 100 bytes. The retry is expected to ask for the rest with the range bytes=100- and to
    // request none of the other mods again.
    renameSync(mod, `${mod}.tmp`);
    truncateSync(`${mod}.tmp`, 100);
    services.mojang.recover();
    services.modrinth.requests.length = 0;
    expect(await installOrRepairInstance('lantern-road', 'install')).toEqual({ success: true });
    // The pack itself, and the rest of the mod.
    const ranges = services.modrinth.requestsTo('/data').map(({ headers }) => headers.range);
    expect(ranges).toEqual([undefined, 'bytes=100-']);
    expect(itemsOf('lantern-road')).toHaveLength(6);
  });

  it.each([
    ['no content', ''],
    ['only a few zero bytes', '\0'.repeat(9)],
    ['zero bytes at its beginning', '\0'.repeat(64) + '{}'],
  ])('keeps changed settings in a repair, but replaces a file with %s', async (_, lost) => {
    // A changed file with readable text counts as the player's and survives the repair, while a
    // file that lost its contents is brought back. The three values for the lost file show that
    // zero bytes at the beginning are enough, even if text follows them. A damaged mod is replaced
    // in either case, because mods are not settings.
    const id = await install('lantern-road', '1.2.0');
    const before = await filesOf(id);
    const [options, config] = ['options.txt', 'config/lanterns.json'];
    writeFileSync(inInstance(id, options), 'fov:1.0');
    writeFileSync(inInstance(id, config), lost);
    writeFileSync(inInstance(id, 'mods/almanac-9.0.0.jar'), 'damaged');
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(readFileSync(inInstance(id, options), 'utf8')).toBe('fov:1.0');
    // Everything must have its former hash again except options.txt, whose new contents were
    // checked just before. The wildcard still requires that the file exists.
    expect(await filesOf(id)).toEqual({ ...before, [options]: expect.anything() });
    expect(loadContentManifest(id).modpackLink!.overrideFiles.sort()).toEqual([config, options]);
  });

  it('is repaired like any other instance once its platform has this version no more', async () => {
    const id = await install('lantern-road', '1.2.0');
    const before = await filesOf(id);
    writeFileSync(inInstance(id, 'mods/almanac-9.0.0.jar'), 'damaged');
    const client = path.join(DATA_DIR, 'versions', '1.20.4', '1.20.4.jar');
    rmSync(client);
    const { versionId } = installations.instances.getInstance(id)!.modpackInfo!;
    // Without this the answer about the version could come from the cache, and the refusals set up
    // next would go unnoticed.
    getApiResponseCache().clear();
    // The status decides what happens. A 403 may pass, so the repair fails and the deleted client
    // jar stays away. A 404 says that this version is gone for good, so the instance is repaired
    // as one without a pack would be: the damaged mod and the client jar both come back.
    services.modrinth.trouble(`/v2/version/${versionId}`, { status: 403 });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: false });
    expect(existsSync(client)).toBe(false);
    services.modrinth.recover();
    services.modrinth.trouble(`/v2/version/${versionId}`, { status: 404 });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(await filesOf(id)).toEqual(before);
    expect(existsSync(client)).toBe(true);
  });

  it('is repaired once the build of its loader is listed no more', async () => {
    const id = await install('copper-coast', '2.1', 'curseforge');
    rmSync(inInstance(id, 'config/harbour.toml'));
    // The list of builds is cut down to one entry and the Maven paths answer 404, so a repair that
    // insisted on finding or fetching the loader again would fail. The file deleted from the
    // config folder shows that the pack itself was still restored.
    const builds = { '1.20.1': ['1.20.1-47.1.0'] };
    services.forge.trouble('/files/maven-metadata.json', { body: builds });
    services.forge.trouble('/maven', { status: 404 });
    getVersionCache().clearCache();
    // The shortened list has to be in the cache before the repair starts. Clearing and then
    // refreshing makes sure that the repair does not work with builds that an earlier step has
    // loaded.
    await getVersionCache().getModdedManifest('forge', { refresh: true });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(existsSync(inInstance(id, 'config/harbour.toml'))).toBe(true);
  });

  it('can be repaired, and the repair cancelled, while its platform is silent', async () => {
    const id = await install('lantern-road', '1.2.0');
    getApiResponseCache().clear();
    services.modrinth.trouble('/', 'hang');
    services.modrinth.requests.length = 0;
    // Only the two timeout functions are faked, so promises, sockets and other callbacks go on as
    // usual. That lets the test skip five seconds of waiting for a silent platform without
    // stopping the local services.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    // Real timers come back a few steps further down, but an expectation that fails before that
    // would leave the fake ones in place for later tests.
    onTestFinished(() => void vi.useRealTimers());
    const repairing = installOrRepairInstance(id, 'repair');
    await until(() => expect(services.modrinth.requests).not.toEqual([]));
    vi.advanceTimersByTime(5000);
    vi.useRealTimers();
    // Cancelling gives true only when there is something to cancel, and the repair may need a
    // moment to reach that point. The call is therefore repeated until it takes effect.
    await until(async () => expect(await api.installation.cancel(id)).toBe(true));
    expect(await repairing).toMatchObject({ success: false });
  });

  it('is repaired without the loss of settings that the player has switched off', async () => {
    const id = await install('lantern-road', '1.2.0');
    // A settings file can be switched off like a mod, by the suffix .disabled. The repair has to
    // see that this file stands for the pack's lanterns.json and leave the player's text in it.
    const off = inInstance(id, 'config/lanterns.json.disabled');
    renameSync(inInstance(id, 'config/lanterns.json'), off);
    writeFileSync(off, 'mine');
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(readFileSync(off, 'utf8')).toBe('mine');
  });

  it('keeps changed settings in a repair, also when its content manifest is missing', async () => {
    const id = await install('lantern-road', '1.2.0');
    const config = inInstance(id, 'config/lanterns.json');
    writeFileSync(config, 'mine');
    // With the content manifest gone, nothing lists which files came as overrides. The repair
    // still has to tell a changed file from a missing one, and in doubt the contents found in the
    // folder win.
    rmSync(installations.instances.getManifestPath(id));
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(readFileSync(config, 'utf8')).toBe('mine');
  });

  // An id becomes a folder name below the instances folder. With ".." the path would lead to the
  // parent folder and "a/b" would create a folder within another, so such ids are refused before
  // anything is written; the folder listing proves that nothing was.
  it.each(['', '..', 'a/b'])('is refused for the id "%s"', async (instanceId) => {
    const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId };
    expect(await api.installation.start(request)).toMatchObject({ error: 'Invalid instance id' });
    expect(readdirSync(INSTANCES_DIR)).toEqual(['latest-release', 'latest-snapshot']);
  });

  // The second request has the same id but no update mode. It must fail as a new installation
  // rather than turn into an update, even though the version asked for is newer.
  it('never takes the place of another instance', async () => {
    const id = await install('lantern-road', '1.1.0');
    const before = await filesOf(id);
    const request = await requestFor('lantern-road', '1.2.0');
    expect(await api.installation.start(request)).toMatchObject({
      error: `Instance already exists: ${id}`,
    });
    expect(await filesOf(id)).toEqual(before);
    expect(installations.isComplete(id)).toBe(true);
  });

  it('gets a name of its own when it is installed twice', async () => {
    const request = await requestFor('lantern-road', '1.1.0');
    // The ids differ while the pack is the same, so the clash is only in the shown name. The
    // second instance gets a number behind it, and the first keeps its name unchanged.
    for (const instanceId of ['one', 'other']) {
      await api.installation.start({ ...request, instanceId });
    }
    const names = ['one', 'other'].map((id) => getInstanceManager().getInstance(id)?.name);
    expect(names).toEqual(['Lantern Road', 'Lantern Road (2)']);
  });
});

describe('an update', () => {
  // Asks for version 1.2.0 in the instance lantern-road, which is the id that install gives to the
  // older version in these tests. The given changes are spread last and so win over both the
  // request and the mode.
  const update = async (changes: Partial<ModpackInstallRequest> = {}) =>
    api.installation.start({
      ...(await requestFor('lantern-road', '1.2.0')),
      mode: 'update',
      ...changes,
    });

  it('changes what the pack has placed, and nothing of the player’s', async () => {
    const id = await install('lantern-road', '1.1.0');
    const write = (file: string, text: string): void => {
      mkdirSync(path.dirname(inInstance(id, file)), { recursive: true });
      writeFileSync(inInstance(id, file), text);
    };
    write('saves/My World/level.dat', 'mine');
    write('config/mine.json', 'mine');
    write('mods/almanac-mine.jar', 'mine');
    write('servers.dat', 'mine');
    // The line names one resource pack of the modpack and one of the player. After the update just
    // the pack's entry may change, from 4.0 to 4.1; the order, the player's entry and the
    // unrelated first setting have to stay.
    const options = 'mine:1\nresourcePacks:["file/paper-blocks-4.0.zip","file/mine.zip"]';
    write('options.txt', options);
    const manifest = loadContentManifest(id);
    // Only the former version came with a list of servers.
    manifest.modpackLink!.overrideFiles.push('servers.dat');
    const [example] = manifest.content;
    // The player's own jar is recorded under the same project as the pack's Almanac. For this
    // reason the pack's almanac-9.0.0.jar is absent from the expected files: the player already
    // has this mod in another version, and two copies would clash.
    const project = (await getModrinthClient().search({ query: 'almanac' })).hits[0]!;
    manifest.content.push({
      ...example!,
      filePath: 'mods/almanac-mine.jar',
      projectId: project.id,
      origin: 'user',
    });
    // Another version that the player keeps, while he plays with the pack's.
    const flintApi = manifest.content.find(({ name }) => name === 'Flint API')!;
    const spare = 'mods/flint-api-0.96.4.jar.disabled';
    write(spare, 'mine');
    manifest.content.push({ ...flintApi, filePath: spare, enabled: false, origin: 'user' });
    // Chainwork is switched off in both places, on the disk and in the manifest. The pack replaces
    // 3.0.0 by 3.1.1, and the new file has to arrive with the suffix .disabled as well.
    const chainwork = manifest.content.find(({ name }) => name === 'Chainwork')!;
    const off = `${chainwork.filePath}.disabled`;
    renameSync(inInstance(id, chainwork.filePath), inInstance(id, off));
    Object.assign(chainwork, { filePath: off, enabled: false });
    saveContentManifest(id, manifest);
    // Under another name it is still the pack's.
    const [oldMod, renamed] = ['mods/long-night-1.3.0.jar', 'mods/night.jar'];
    // The new version of the pack has no Long Night any more. The expected list contains neither
    // the old name nor night.jar, so the update must find the file by more than its path in order
    // to remove it.
    renameSync(inInstance(id, oldMod), inInstance(id, renamed));

    expect(await update()).toMatchObject({ success: true });
    const files = [
      'config/lanterns.json',
      'config/mine.json',
      'mods/almanac-mine.jar',
      'mods/chainwork-3.1.1.jar.disabled',
      'mods/flint-api-0.96.4.jar',
      spare,
      'mods/lanterns-everywhere-2.1.0.jar',
      'mods/quiet-steps-1.6.0.jar',
      'options.txt',
      'resourcepacks/paper-blocks-4.1.zip',
      'saves/My World/level.dat',
      'servers.dat',
    ];
    expect(Object.keys(await filesOf(id))).toEqual(files);
    // Of the twelve files, the seven in the mods and resourcepacks folders have to be listed as
    // content, including the player's own. The other five, such as worlds and settings, are not
    // content items.
    expect(itemsOf(id).sort()).toEqual(files.filter((file) => /^(mods|resourcepacks)/.test(file)));
    expect(readFileSync(inInstance(id, 'config/lanterns.json'), 'utf8')).toBe('{"swing":true}');
    expect(readFileSync(inInstance(id, 'options.txt'), 'utf8')).toBe(options.replace('4.0', '4.1'));
    expect(readFileSync(inInstance(id, spare), 'utf8')).toBe('mine');
    expect(installations.instances.getInstance(id)).toMatchObject({ loaderVersion: '0.15.3' });
  });

  // Copies in a subfolder of mods look the same as the pack's own files by hash and project. They
  // must neither be counted as the installed mods, which would leave the mods folder empty, nor be
  // updated or removed.
  it.each(['update', 'repair'] as const)(
    '(%s) brings the pack’s mods and resource packs although the player keeps copies of them',
    async (mode) => {
      const id = await install('lantern-road', '1.1.0');
      const [mods, old] = [inInstance(id, 'mods'), inInstance(id, 'mods/old')];
      const copies = readdirSync(mods);
      mkdirSync(old);
      // The copies are made one by one into mods/old, which was created after the list of names
      // was read, so the list holds jars only and not the folder itself.
      for (const name of copies) copyFileSync(path.join(mods, name), path.join(old, name));
      // One of them was moved instead of copied.
      rmSync(path.join(mods, 'chainwork-3.0.0.jar'));
      const resourcePacks = inInstance(id, 'resourcepacks');
      const [pack = ''] = readdirSync(resourcePacks);
      copyFileSync(path.join(resourcePacks, pack), path.join(resourcePacks, 'copy.zip'));
      const change = mode === 'update' ? update() : installOrRepairInstance(id, mode);
      expect(await change).toMatchObject({ success: true });
      const updated = [
        'almanac-9.0.0.jar',
        'chainwork-3.1.1.jar',
        'flint-api-0.96.4.jar',
        'lanterns-everywhere-2.1.0.jar',
        'quiet-steps-1.6.0.jar',
      ];
      // An update leads to the files of the new version and a repair to those of the old one,
      // where the moved Chainwork has to be back. The name of the subfolder is added before
      // sorting, since the folder is listed among the jars.
      expect(readdirSync(mods)).toEqual([...(mode === 'update' ? updated : copies), 'old'].sort());
      expect(readdirSync(old)).toEqual(copies);
      const updatedPack = mode === 'update' ? 'paper-blocks-4.1.zip' : pack;
      expect(readdirSync(resourcePacks)).toEqual(['copy.zip', updatedPack]);
      // The copies stay known to the manifest under their own paths. The comparison asks that
      // these paths are contained, as the regular mods are listed there too.
      expect(itemsOf(id)).toEqual(expect.arrayContaining(copies.map((name) => `mods/old/${name}`)));
    },
  );

  it('succeeds without a resource pack that no server has, if the player has another version of it', async () => {
    const id = await install('lantern-road', '1.1.0');
    const manifest = loadContentManifest(id);
    const old = manifest.content.find(({ contentType }) => contentType === 'resourcepack')!;
    const filePath = 'resourcepacks/mine.zip';
    writeFileSync(inInstance(id, filePath), 'mine');
    // The player's file is recorded under the project of the pack's resource pack. That is what
    // lets the update accept it in place of the new version, which no server delivers in this
    // test.
    manifest.content.push({ ...old, filePath, origin: 'user' });
    saveContentManifest(id, manifest);
    services.modrinth.trouble(`/data/${old.projectId}`, { status: 404 });
    // An earlier attempt has brought a part of the new one.
    const prepared = inInstance(id, '.modpack/files/resourcepacks');
    // A partial download lies where the update prepares its files. It must not be placed in the
    // instance as if it were complete, so the expected resourcepacks folder holds mine.zip alone;
    // the old version from the pack is gone too.
    mkdirSync(prepared, { recursive: true });
    writeFileSync(path.join(prepared, 'paper-blocks-4.1.zip.tmp'), 'part');
    expect(await update()).toMatchObject({ success: true });
    expect(readdirSync(inInstance(id, 'resourcepacks'))).toEqual(['mine.zip']);
  });

  it('leaves a mod switched off that was off before an earlier update was killed', async () => {
    const id = await install('lantern-road', '1.1.0');
    const manifest = loadContentManifest(id);
    const chainwork = manifest.content.find(({ name }) => name === 'Chainwork')!;
    // The old file was gone, and the new one not yet there.
    rmSync(inInstance(id, chainwork.filePath));
    // After such a kill there is no file whose name could tell that the mod was off. The manifest
    // entry, with its .disabled path, is the last trace of the player's choice, and the new file
    // has to follow it.
    Object.assign(chainwork, { filePath: `${chainwork.filePath}.disabled`, enabled: false });
    saveContentManifest(id, manifest);
    expect(await update()).toMatchObject({ success: true });
    expect(readdirSync(inInstance(id, 'mods'))).toContain('chainwork-3.1.1.jar.disabled');
  });

  it('leaves alone what the player has changed while it was downloaded', async () => {
    const id = await install('lantern-road', '1.1.0');
    const request = await requestFor('lantern-road', '1.2.0');
    // Without the client jar the new game version has to be fetched again, which gives the test a
    // request to Mojang at which the update can be stopped.
    rmSync(path.join(DATA_DIR, 'versions', '1.20.4', '1.20.4.jar'));
    const pause = Promise.withResolvers<void>();
    // Requests are held until the promise resolves. In between, the test acts as the player: a
    // file is put at a path that the pack is about to use, a mod is switched off, and the instance
    // is unlinked from its pack.
    services.mojang.trouble('/v1/objects', { until: pause.promise });
    services.mojang.requests.length = 0;
    const updating = api.installation.start({ ...request, mode: 'update' });
    await until(() => expect(services.mojang.requestsTo('/v1/objects')).not.toEqual([]));
    const filePath = 'mods/almanac-9.0.0.jar';
    writeFileSync(inInstance(id, filePath), 'mine');
    const manifest = loadContentManifest(id);
    const [example] = manifest.content;
    manifest.content.push({ ...example!, filePath, projectId: 'another', origin: 'user' });
    saveContentManifest(id, manifest);
    const switched = inInstance(id, 'mods/chainwork-3.0.0.jar');
    renameSync(switched, `${switched}.disabled`);
    expect(await getContentManager().unlinkModpack(id)).toBe(true);
    pause.resolve();
    expect(await updating).toMatchObject({ success: true });
    expect(installations.instances.getInstance(id)).not.toHaveProperty('modpackInfo');
    const { modpackLink } = loadContentManifest(id);
    // Unlinking during the update is respected, although the update carries on and ends well. The
    // link therefore shows both: it is unlinked, and its version number is that of the files now
    // in the folder.
    expect(modpackLink).toMatchObject({ status: 'unlinked', versionNumber: '1.2.0' });
    expect(readFileSync(inInstance(id, filePath), 'utf8')).toBe('mine');
    expect(readdirSync(inInstance(id, 'mods'))).toContain('chainwork-3.1.1.jar.disabled');
  });

  it('recognises mods that the player has put into the folder by hand', async () => {
    const id = await install('lantern-road', '1.1.0');
    // Stores the file of an exact version under a name of the test's choice and tells nobody about
    // it. The manifest has no entry for it, so the update has to find out from the contents which
    // project it belongs to.
    const download = async (slug: string, number: string, file: string): Promise<void> => {
      const { hits } = await getModrinthClient().search({ query: slug.replaceAll('-', ' ') });
      const versions = await getModrinthClient().getVersions(hits[0]!.id);
      const version = versions.find(({ versionNumber }) => versionNumber === number);
      const response = await fetch(version!.files[0]!.url!);
      writeFileSync(inInstance(id, file), Buffer.from(await response.arrayBuffer()));
    };
    // Another version than the pack's, and the very file that the pack will bring.
    await download('quiet-steps', '1.6.0-forge', 'mods/steps.jar');
    await download('almanac', '9.0.0', 'mods/almanac-9.0.0.jar');
    expect(await update()).toMatchObject({ success: true });
    // The player has the same mod in the version 1.6.0-forge as steps.jar, so the pack's own
    // quiet-steps-1.6.0.jar must not be put beside it.
    expect(readdirSync(inInstance(id, 'mods'))).not.toContain('quiet-steps-1.6.0.jar');
    const { content } = loadContentManifest(id);
    expect(content.filter(({ origin }) => origin === 'user')).toMatchObject([
      { filePath: 'mods/steps.jar', name: 'Quiet Steps' },
    ]);
    // Almanac was put there with exactly the contents that the pack brings. It must end as one
    // entry, and the check before shows that this entry is no longer counted as the player's.
    expect(content.filter(({ name }) => name === 'Almanac')).toHaveLength(1);
  });

  // The failing parts come at different points of an update: the archive, the details of its mods,
  // the loader, the files of the game. Whichever fails, the switch to the new version must not
  // have begun, since the player goes on with the old one.
  it.each([
    ['the pack', () => services.modrinth.trouble('/data', { status: 404 })],
    ['the mods’ details', () => services.modrinth.trouble('/v2/version_files', { status: 404 })],
    ['the loader', () => services.fabricMeta.trouble('/', { status: 404 })],
    ['the game', () => services.mojang.trouble('/v1/objects', { status: 404 })],
  ])('that can’t download %s leaves the instance as it was', async (_, fail) => {
    const id = await install('lantern-road', '1.1.0');
    const [record, files] = [installations.instances.getInstance(id), await filesOf(id)];
    const request = await requestFor('lantern-road', '1.2.0');
    // Removing the client jar forces a download of game files in the row about the game. Otherwise
    // files left from earlier tests could let that update succeed.
    rmSync(path.join(DATA_DIR, 'versions', '1.20.4', '1.20.4.jar'));
    fail();
    const result = await api.installation.start({ ...request, mode: 'update' });
    expect(result).toMatchObject({ success: false });
    expect(installations.instances.getInstance(id)).toEqual(record);
    // Here more files are accepted, as downloads for the new version may remain for a next try.
    // The old files have to be unchanged; after the repair below, the comparison is exact.
    expect(await filesOf(id)).toMatchObject(files);
    expect(loadContentManifest(id).modpackLink).toMatchObject({ versionNumber: '1.1.0' });

    // What was downloaded for the new version must not get among the old one's mods.
    for (const name of ['modrinth', 'fabricMeta', 'mojang'] as const) services[name].recover();
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(await filesOf(id)).toEqual(files);
  });

  // Unlike the failures before, the update is stopped by the player while a request hangs. Record
  // and files are compared both during the download and after the cancellation, because nothing
  // may be changed until the downloads are finished.
  it('that is cancelled leaves the instance as it was', async () => {
    const id = await install('lantern-road', '1.1.0');
    const [record, files] = [installations.instances.getInstance(id), await filesOf(id)];
    const request = await requestFor('lantern-road', '1.2.0');
    rmSync(path.join(DATA_DIR, 'versions', '1.20.4', '1.20.4.jar'));
    services.mojang.trouble('/v1/objects', 'hang');
    services.mojang.requests.length = 0;
    const updating = api.installation.start({ ...request, mode: 'update' });
    await until(() => expect(services.mojang.requestsTo('/v1/objects')).not.toEqual([]));
    // The launcher may end now: the pack can still be played as it is.
    expect(installations.instances.getInstance(id)).toEqual(record);
    expect(await api.installation.cancel(id)).toBe(true);
    expect(await updating).toMatchObject({ error: 'Installation cancelled' });
    expect(installations.instances.getInstance(id)).toEqual(record);
    expect(await filesOf(id)).toEqual(files);
  });

  it('makes no new folder for an instance whose own was renamed, unlike a repair', async () => {
    const id = await install('lantern-road', '1.1.0');
    installations.instances.updateInstance(id, { lastPlayed: '2026-01-01T00:00:00.000Z' });
    rmSync(inInstance(id), { recursive: true });
    // An update takes the missing folder as a sign that the instance is elsewhere and stops with
    // an error that mentions it. A repair is an explicit wish to have the files back and creates
    // the folder anew.
    expect(await update()).toMatchObject({ error: expect.stringContaining('folder') });
    expect(existsSync(inInstance(id))).toBe(false);
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(existsSync(inInstance(id, 'mods'))).toBe(true);
  });

  it('is refused while the game runs', async () => {
    const id = await install('lantern-road', '1.1.0');
    // The runner registered at the start reads this variable, so the instance counts as running
    // from here on. Files of a running game must not be exchanged, and the update is refused by
    // id.
    running = [id];
    expect(await update()).toMatchObject({ error: `Instance is running: ${id}` });
  });
});

describe('files that CurseForge keeps to itself', () => {
  const forgePack = () => requestFor('iron-valley', '3.1', 'curseforge');

  // The second ending is what a browser gives to a file that was downloaded twice. The name then
  // differs from the one in the pack, so gilded-compass-1.0.9 (1).jar has to be recognised by its
  // contents.
  it.each(['.jar', ' (1).jar'])('come from Modrinth, or from the player as “…%s”', async (end) => {
    const id = 'iron-valley';
    // The pack has two withheld files, as the last test of this group shows. Quiet Steps is found
    // on Modrinth, so the message asks the player for the other one alone.
    expect(await api.installation.start(await forgePack())).toMatchObject({
      error:
        'Required files must be added manually from CurseForge: Gilded Compass (gilded-compass-1.0.9.jar)',
    });
    const { hits } = await getCurseforgeClient().search({ query: 'gilded compass' });
    const [version] = await getCurseforgeClient().getVersions(hits[0]!.id);
    const pages = [`https://example.com/gilded-compass/files/${version!.id}`];
    expect(ends).toMatchObject([{ installFailure: { reason: 'manual_download', pages } }]);
    const { filename } = version!.files[0]!;
    // This plays the part of the player's browser: the bytes are taken directly from the service,
    // while the launcher itself got no address for this file from the platform.
    const file = await fetchBytes(
      `${services.curseforge.url}/files/${version!.id}/${encodeURIComponent(filename)}`,
    );
    mkdirSync(inInstance(id, 'mods'), { recursive: true });
    writeFileSync(inInstance(id, 'mods', filename.replace('.jar', end)), file);
    expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
    const origins = () => loadContentManifest(id).content.map(({ origin }) => origin);
    // The file came from the player's hands, but it is the very file that the pack names, so it
    // counts as the pack's. A repair must not turn it into the player's, or later updates would
    // leave it behind.
    expect(origins()).toEqual(['modpack', 'modpack', 'modpack']);
    expect(installations.instances.getInstance(id)).toMatchObject({ gameType: 'forge' });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(origins()).toEqual(['modpack', 'modpack', 'modpack']);
  });

  it('are recognised under another name, even beside the old version of a resource pack', () => {
    const folder = inInstance('iron-valley');
    mkdirSync(path.join(folder, 'resourcepacks'), { recursive: true });
    // Writes a file whose contents are its own name, so that its hash can be computed from the
    // name, and returns the matching manifest entry. Both files get the same project, which makes
    // them look like two versions of one resource pack.
    const place = (name: string, origin: ContentItem['origin']) => {
      const filePath = `resourcepacks/${name}`;
      writeFileSync(path.join(folder, filePath), name);
      const project = { contentType: 'resourcepack', source: 'curseforge', projectId: 'look' };
      const state = { origin, enabled: true, gameVersions: [] as string[] };
      return { ...project, ...state, filePath, fileHash: { sha1: hashOf(name) } } as ContentItem;
    };
    const content = [place('look-1.zip', 'modpack'), place('look-2 (1).zip', 'user')];
    const game = { gameType: 'forge', minecraftVersion: '1.20.1' } as const;
    const instance = new PackedInstance(folder, { schemaVersion: 1, content }, game);
    const [, { filePath, fileHash: hashes }] = content as [ContentItem, ContentItem];
    const urls: string[] = [];
    // The wanted file has the hash of the second one but the path without "(1)", and no address to
    // get it from. The result must be the same request with the path of the file that is there;
    // taking the older look-1.zip because of the same project would be wrong.
    const wanted = { path: 'resourcepacks/look-2.zip', enabled: true, urls, hashes } as PackFile;
    expect(instance.choose([wanted])).toEqual([{ ...wanted, path: filePath }]);
  });

  it('must all come from the player if he has switched the search on Modrinth off', async () => {
    // With the search switched off, Quiet Steps is not looked up either, and the message names
    // both files in the order of the pack.
    appSettings.disableModrinthBlockedModFallback = true;
    expect(await api.installation.start(await forgePack())).toMatchObject({
      error: expect.stringMatching(/: Quiet Steps \(.+\.jar\), Gilded Compass \(.+\.jar\)$/),
    });
  });
});

describe('while a platform is out of order', () => {
  const refusal = { status: 403 };

  it('a repair says so and can be tried again', async () => {
    const id = await install('lantern-road', '1.2.0', 'curseforge');
    services.curseforge.trouble('/v1/mods', refusal);
    // A refusal by the platform does not prove that the pack is gone, so the repair stops and
    // reports a failure that may be tried again. After the recovery the same call works without
    // any other step.
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ surfaced: true });
    expect(ends).toMatchObject([
      { installFailure: { reason: 'http', status: 403, retryable: true } },
    ]);
    services.curseforge.recover();
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
  });

  it.each([
    ['its files', 'iron-valley', '3.1', () => services.curseforge.trouble('/v1/mods', refusal)],
    [
      'knowing what its files are',
      'lantern-road',
      '1.2.0',
      () => {
        // A delay of zero milliseconds is no real trouble. It is set for the longer path so that
        // the list of files still answers while the rest of the mods' details is refused, which is
        // the case this row is about.
        services.curseforge.trouble('/v1/mods/files', { delayMs: 0 });
        services.curseforge.trouble('/v1/mods', refusal);
      },
    ],
    [
      'the files that CurseForge withholds',
      'iron-valley',
      '3.1',
      () => services.modrinth.trouble('/v2/version_files', refusal),
    ],
  ] as const)('a pack is not installed without %s', async (_, slug, number, fail) => {
    // The request is built from the catalogue, so this must happen before the service starts to
    // refuse; otherwise the test would fail while preparing and not while installing.
    const request = await requestFor(slug, number, 'curseforge');
    fail();
    expect(await api.installation.start(request)).toMatchObject({ success: false });
    const installFailure = { reason: 'http', status: 403, retryable: true };
    expect(ends).toMatchObject([{ installFailure }]);
  });
});

describe('a pack from a file', () => {
  const PACKS = path.join(DATA_DIR, '..', 'downloads');

  async function packFile(name: string, entries: Entries): Promise<string> {
    mkdirSync(PACKS, { recursive: true });
    const file = path.join(PACKS, name);
    const bytes = await zip(entries);
    // No honest writer makes such names.
    writeFileSync(file, bytes.toString('latin1').replaceAll('UP/', '../'), 'latin1');
    return file;
  }

  // The smallest index that can be installed, for a game without a loader. The changes replace
  // whole fields: a test that gives its own dependencies has to name the Minecraft version again.
  const mrpackIndex = (changes: object) =>
    JSON.stringify({
      formatVersion: 1,
      game: 'minecraft',
      versionId: '1',
      name: 'Inside',
      files: [],
      dependencies: { minecraft: '1.20.4' },
      ...changes,
    });

  // The file name is the same for each call, so a new pack overwrites the one before it at the
  // same path. Tests therefore build the next pack after the previous one was installed. The name
  // also contains letters and a sign that cannot become an instance id as they are.
  const mrpack = (index: object = {}, entries: Entries = {}) =>
    packFile('Мой пак!.zip', { 'modrinth.index.json': mrpackIndex(index), ...entries });

  it('is named after the file and not linked to a platform', async () => {
    const filePath = await mrpack(
      {},
      { 'client-overrides/a.txt': 'client', 'overrides/a.txt': 'both' },
    );
    expect(await api.installation.previewModpackFile(filePath)).toMatchObject({
      format: 'mrpack',
      name: 'Inside',
      minecraftVersion: '1.20.4',
      importable: true,
    });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    // The import returns the id as soon as the instance is known, while the files are still being
    // installed. Without this wait the checks below would look at a half-finished folder.
    await installations.ended(id);
    const record = installations.instances.getInstance(id);
    expect(record).toMatchObject({ name: 'Мой пак_.zip', gameType: 'vanilla' });
    expect(record).not.toHaveProperty('modpackInfo');
    expect(loadContentManifest(id).modpackLink).toMatchObject({ status: 'unlinked' });
    // Both override folders contain a.txt. The one for the client is the more specific of the two
    // and wins over the common one.
    expect(readFileSync(inInstance(id, 'a.txt'), 'utf8')).toBe('client');
    expect(existsSync(inInstance(id, '.modpack'))).toBe(false);
  });

  // On a disk that distinguishes capitals, Mods and mods are two folders and there is nothing to
  // test. Elsewhere they are one, and placing the second file must not drop the first.
  it.skipIf(platformInfo.isLinux)(
    'has all its files, if it spells a folder in two ways',
    async () => {
      services.maven.get('/mod.jar', 'a mod');
      const files = ['Mods/one.jar', 'mods/two.jar'].map((name) => ({
        path: name,
        hashes: { sha1: hashOf('a mod') },
        downloads: [`${services.maven.url}/mod.jar`],
      }));
      const filePath = await mrpack({ files });
      const { instanceId: id } = await api.installation.importFromFile({ filePath });
      await installations.ended(id);
      for (const file of files) expect(existsSync(inInstance(id, file.path))).toBe(true);
    },
  );

  it('is installed from a kept copy after the first attempt has failed', async () => {
    services.maven.get('/mod.jar', 'a mod');
    const file = {
      path: 'mods/mod.jar',
      hashes: { sha1: hashOf('a mod') },
      env: { client: 'optional' },
      downloads: [`${services.maven.url}/mod.jar`],
    };
    const filePath = await mrpack({ files: [file] });
    services.maven.trouble('/mod.jar', { status: 403 });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    // The copy of the archive has to be finished before the player's file is deleted, because the
    // retry depends on it. The installation is still running at this point.
    await until(() => expect(existsSync(inInstance(id, '.modpack/pack'))).toBe(true));
    rmSync(filePath);
    await installations.ended(id);
    expect(ends).toMatchObject([{ error: 'Failed to download 1 mod file(s)' }]);

    services.maven.recover();
    const kept = inInstance(id, '.modpack');
    // With the kept folder moved away there is neither a copy nor the imported file, and the retry
    // must say so instead of installing an empty pack.
    renameSync(kept, `${kept}-away`);
    expect(await installOrRepairInstance(id, 'install')).toMatchObject({
      error: 'Imported modpack file no longer exists.',
    });
    // The refused retry may or may not have created this folder again. It has to be out of the way
    // before the kept one can get its name back, and force accepts that there is none.
    rmSync(kept, { recursive: true, force: true });
    renameSync(`${kept}-away`, kept);
    expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
    // A file that is optional for the client is installed but switched off, so its path ends in
    // .disabled in the manifest and on the disk.
    expect(itemsOf(id)).toEqual(['mods/mod.jar.disabled']);
    expect(existsSync(inInstance(id, 'mods/mod.jar.disabled'))).toBe(true);
    expect(installations.isComplete(id)).toBe(true);
  });

  it('is not complete when a file of a world in it is damaged', async () => {
    const region = 'overrides/saves/Maze/region/r.0.0.mca';
    const filePath = await mrpack({}, { [region]: 'a house' });
    // Both texts have the same length before and after compression, so exchanging the bytes leaves
    // the structure of the zip intact. The entry can still be unpacked, but to "a mouse", which
    // does not fit the checksum stored for "a house".
    const packed = (text: string) => deflateRawSync(text).toString('latin1');
    const bytes = readFileSync(filePath, 'latin1');
    writeFileSync(filePath, bytes.replace(packed('a house'), packed('a mouse')), 'latin1');
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    expect(ends).toMatchObject([{ error: `The archive entry is damaged: ${region}` }]);
    expect(installations.isComplete(id)).toBe(false);
    // A damaged region could cost the player a part of the world without a word, so the world does
    // not appear at all, not even with the entries that are in order.
    expect(existsSync(inInstance(id, 'saves'))).toBe(false);
  });

  it('keeps its own shader and resource packs in use after an update', async () => {
    // Builds a pack whose overrides are the given files, with the name of each as its contents. A
    // renamed pack therefore also has different contents, as a real new version would.
    const holding = (...files: string[]) =>
      mrpack({}, Object.fromEntries(files.map((file) => [`overrides/${file}.zip`, file])));
    const before = ['resourcepacks/Sound', 'resourcepacks/Look 1', 'shaderpacks/Sun 1'];
    // "Sound" stays, beside a new pack with a similar name.
    const after = ['Sound', 'Sound 2', 'Look 2'].map((name) => `resourcepacks/${name}`);
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await holding(...before),
    });
    await installations.ended(id);
    // Files from overrides get their manifest entries through this refresh. The update needs to
    // know which packs were there before it can tell which new one follows which.
    await getContentManager().refreshAndReconcile(id);
    const options = 'resourcePacks:["file/Sound.zip","file/Look 1.zip"]';
    writeFileSync(inInstance(id, 'options.txt'), options);
    writeFileSync(inInstance(id, 'optionsshaders.txt'), 'shaderPack=Sun 1.zip');
    // This pattern returns in the tests below: the request of a platform's pack supplies the
    // project and version ids, the instance id is replaced, and localFilePath makes the update
    // read the archive from the disk.
    const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
    const localFilePath = await holding(...after, 'shaderpacks/Sun 2');
    const update = { ...request, localFilePath, mode: 'update' } as const;
    expect(await api.installation.start(update)).toMatchObject({ success: true });
    const textOf = (file: string) => readFileSync(inInstance(id, file), 'utf8');
    // The replacement changes the one digit in the line, from "Look 1" to "Look 2". "Sound" has to
    // stay as it is, although "Sound 2" is new and would look like its next version by name.
    expect(textOf('options.txt')).toBe(options.replace('1', '2'));
    expect(textOf('optionsshaders.txt')).toBe('shaderPack=Sun 2.zip');
  });

  it('brings worlds, and never touches them again', async () => {
    const pack = { 'overrides/saves/Maze/level.dat': 'new', 'overrides/saves/Maze/a/b.mca': 'new' };
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await mrpack({}, pack),
    });
    await installations.ended(id);
    const world = inInstance(id, 'saves/Maze/level.dat');
    expect(readFileSync(world, 'utf8')).toBe('new');
    // The world is now changed in two ways: one file has new contents and a folder of it is gone.
    // An update that merged the pack's world into it would bring a/b.mca back, so the exact list
    // of files is compared later.
    writeFileSync(world, 'played');
    rmSync(inInstance(id, 'saves/Maze/a'), { recursive: true });
    const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
    // Later it has another world, and then none at all.
    for (const entries of [{ ...pack, 'overrides/saves/Other/level.dat': 'new' }, {}]) {
      const localFilePath = await mrpack({}, entries);
      const update = { ...request, localFilePath, mode: 'update' } as const;
      expect(await api.installation.start(update)).toMatchObject({ success: true });
      expect(readFileSync(world, 'utf8')).toBe('played');
      const files = Object.keys(await filesOf(id));
      expect(files).toEqual(['saves/Maze/level.dat', 'saves/Other/level.dat']);
    }
  });

  it('unpacks a world that it names on CurseForge, and then leaves it to the player', async () => {
    const curseforge = getCurseforgeClient();
    const { hits } = await curseforge.search({ type: 'world', query: 'sunken library' });
    // The versions come with the newest first. The test starts with the older one so that an
    // update has a reason to bring something else.
    const [newer, older] = await curseforge.getVersions(hits[0]!.id);
    const naming = (version: ProjectVersion): Promise<string> => {
      const files = [{ projectID: Number(version.projectId), fileID: Number(version.id) }];
      const minecraft = { version: '1.20.4' };
      const manifest = { manifestType: 'minecraftModpack', name: 'Map', minecraft, files };
      return packFile('map.zip', { 'manifest.json': JSON.stringify(manifest) });
    };
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await naming(older!),
    });
    await installations.ended(id);
    const folder = 'saves/The Sunken Library';
    // The archive of a world becomes a folder, and the entry names this folder. Its origin is the
    // player from the beginning, unlike the mods of a pack, which keeps updates from replacing it.
    expect(loadContentManifest(id).content).toMatchObject([{ filePath: folder, origin: 'user' }]);
    writeFileSync(inInstance(id, folder, 'level.dat'), 'played');
    const before = await filesOf(id);

    const request = { ...(await requestFor('iron-valley', '3.1', 'curseforge')), instanceId: id };
    const update = async (version: ProjectVersion): Promise<boolean> => {
      const changes = {
        localFilePath: await naming(version),
        mode: 'update',
        force: true,
      } as const;
      return (await api.installation.start({ ...request, ...changes })).success;
    };
    expect(await update(older!)).toBe(true);
    expect(await update(newer!)).toBe(true);
    expect(await filesOf(id)).toEqual(before);
    // Nothing tells any longer where the world is from.
    rmSync(installations.instances.getManifestPath(id));
    // With the manifest deleted, the folder can no longer be connected with the project. The world
    // is unpacked again, but beside the existing one: the played files are unchanged and the saves
    // folder has two entries.
    expect(await update(newer!)).toBe(true);
    expect(await filesOf(id)).toMatchObject(before);
    expect(readdirSync(inInstance(id, 'saves'))).toHaveLength(2);

    // An instance can still be played after an update whose world is too large for the disk.
    rmSync(inInstance(id, 'saves'), { recursive: true });
    // The real figures of the disk are kept apart from the free space, which is set to zero. The
    // saves were deleted just before so that the update has a world to unpack and runs into the
    // lack of space; the instance must stay marked as complete.
    const disk = await fsPromises.statfs(INSTANCES_DIR);
    spyInModules(vi.spyOn(fsPromises, 'statfs').mockResolvedValue({ ...disk, bavail: 0 }));
    expect(await update(older!)).toBe(false);
    expect(installations.instances.getInstance(id)).toMatchObject({ installComplete: true });
  });

  // Each function respells a path that the player uses. For mods/mine.jar the rows give, among
  // others, ./mods/.//mine.jar, mods/mine.jar/. and linked-mods/mine.jar. In the row for the
  // folder of worlds, saves/My World/level.dat becomes just saves, so the pack would put a file in
  // place of that folder.
  it.each([
    ['plainly', (file: string) => file],
    ['with "."', (file: string) => `./${file.replace('/', '/.//')}`],
    ['as folders', (file: string) => `${file}/.`],
    ['with a file below them', (file: string) => `${file}/.disabled`],
    ['switched off', (file: string) => `${file}.disabled`],
    ['by the folder of all worlds', (file: string) => file.replace(/^saves\/.*/, 'saves')],
    // Many disks take these for the same.
    ['in capitals', (file: string) => file.toUpperCase()],
    ['through a link', (file: string) => file.replace(/^(?=\w+\/)/, 'linked-')],
  ])(
    'never replaces files of the player nor deletes them later, if it names them %s',
    async (_, spell) => {
      const { instanceId: id } = await api.installation.importFromFile({
        filePath: await mrpack(),
      });
      await installations.ended(id);
      const players = [
        'XaeroWaypoints/New World/mine.txt',
        'mods/mine.jar',
        'options.txt',
        'resourcepacks/mine.zip.disabled',
        'saves/My World/level.dat',
        'servers.dat',
      ];
      for (const file of players) {
        mkdirSync(path.dirname(inInstance(id, file)), { recursive: true });
        writeFileSync(inInstance(id, file), 'mine');
      }
      // The hashes are taken before the links are made, so they describe the player's files by
      // their plain paths. Links are left out on Windows, where the row about them has no link to
      // go through.
      const before = await filesOf(id);
      for (const folder of platformInfo.isWindows ? [] : ['mods', 'resourcepacks', 'saves']) {
        symlinkSync(folder, inInstance(id, `linked-${folder}`));
      }
      services.maven.get('/file', 'new');
      const names = players.map(spell);
      const files = names.map((name) => ({
        path: name,
        hashes: { sha1: hashOf('new') },
        downloads: [`${services.maven.url}/file`],
      }));
      const overrides = Object.fromEntries(names.map((name) => [`overrides//${name}`, 'new']));
      const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
      // The packs are built one at a time because they share a file name. The first names the
      // paths as downloads, the second as overrides, and the third is empty: an update to it
      // removes what the instance took for the pack's, which must include nothing of the player's.
      for (const pack of [() => mrpack({ files }), () => mrpack({}, overrides), mrpack]) {
        const update = { ...request, localFilePath: await pack(), mode: 'update' } as const;
        expect(await api.installation.start(update)).toMatchObject({ success: true });
        // Additional files are accepted, since some spellings lead to a place where the pack may
        // put its own file. The player's six files have to keep their contents through the three
        // updates.
        expect(await filesOf(id)).toMatchObject(before);
      }
    },
  );

  it('leaves alone a world that appears during its update, and the player’s spare copy of a mod', async () => {
    const mods = { 'overrides/mods/own.jar': 'own', 'overrides/mods/own.jar.disabled': 'off' };
    services.maven.get('/own.jar', 'own');
    const own = {
      path: 'mods/own.jar',
      hashes: { sha1: hashOf('own') },
      downloads: [`${services.maven.url}/own.jar`],
    };
    const filePath = await mrpack({ files: [own] });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    // The pack had own.jar alone, so this switched-off copy is the player's. The next version
    // brings files for both names, and the copy still must not be overwritten.
    writeFileSync(inInstance(id, 'mods/own.jar.disabled'), 'mine');
    const localFilePath = await mrpack({}, { ...mods, 'overrides/saves/Maze/level.dat': 'new' });
    const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
    const { progress } = installations;
    progress.length = 0;
    // The lock is taken before the update starts, and the update is not awaited first: it waits
    // for this lock, while the function here waits for the update's progress. Awaiting the update
    // before the arrival would leave both waiting for each other.
    const arrival = withWorldsLock(id, async () => {
      // The next step places the pack's files, and must wait for the worlds.
      const prepared = { phase: 'extracting_natives', phasePercentage: 100 };
      await until(() => expect(progress).toContainEqual(expect.objectContaining(prepared)));
      // The last reported step is still the end of the preparation, which shows that the update
      // has not gone on to place files while the worlds are locked.
      expect(progress.at(-1)).toMatchObject(prepared);
      mkdirSync(inInstance(id, 'saves/Maze'), { recursive: true });
      writeFileSync(inInstance(id, 'saves/Maze/level.dat'), 'mine');
    });
    const updating = api.installation.start({ ...request, localFilePath, mode: 'update' });
    await arrival;
    expect(await updating).toMatchObject({ success: true });
    for (const file of ['saves/Maze/level.dat', 'mods/own.jar.disabled']) {
      expect(readFileSync(inInstance(id, file), 'utf8')).toBe('mine');
    }
  });

  it('recognises its own mods when the content manifest has lost them', async () => {
    const pack = { 'overrides/mods/own.jar': 'own' };
    const filePath = await mrpack({}, pack);
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    // The pack's link and its items are both lost this way. The update has to recognise
    // own.jar.disabled from what it can see in the folder and in the pack.
    saveContentManifest(id, { schemaVersion: 1, content: [] });
    const off = 'own.jar.disabled';
    renameSync(inInstance(id, 'mods/own.jar'), inInstance(id, 'mods', off));
    const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
    for (const entries of [pack, {}]) {
      const localFilePath = await mrpack({}, entries);
      const update = { ...request, localFilePath, mode: 'update' } as const;
      expect(await api.installation.start(update)).toMatchObject({ success: true });
      // With the same pack the mod stays, switched off as the player left it. With the empty pack
      // it disappears, which proves that it was taken for the pack's and not for the player's.
      expect(readdirSync(inInstance(id, 'mods'))).toEqual(entries === pack ? [off] : []);
    }
  });

  async function updateTo(id: string, localFilePath: string) {
    const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
    return api.installation.start({ ...request, localFilePath, mode: 'update' });
  }

  // Looks for an exact version number, unlike requestFor, which accepts a part of the version's
  // name. This matters for numbers such as 1.6.0 and 1.6.0-forge.
  async function findMod(query: string, number: string) {
    const [project] = (await getModrinthClient().search({ query })).hits;
    const versions = await getModrinthClient().getVersions(project!.id);
    const version = versions.find(({ versionNumber }) => versionNumber === number)!;
    return { project: project!, version, file: version.files[0]! };
  }
  const lanterns = async (number: string) => (await findMod('lanterns everywhere', number)).file;

  /** As a pack names it. */
  async function entryOf(name: string, ...mod: Parameters<typeof findMod>) {
    const { url, hashes } = (await findMod(...mod)).file;
    return { path: `mods/${name}`, hashes, downloads: [url] };
  }

  /** As from the catalogue's pages. */
  async function installLanterns(id: string, number: string) {
    const { project, version } = await findMod('lanterns everywhere', number);
    // The packs built here have no loader, so their instances are vanilla. The type is set by hand
    // to let a Fabric mod be installed, and dependencies are left out so that the mods folder gets
    // just this one file.
    installations.instances.updateInstance(id, { gameType: 'fabric' });
    const options = { installDependencies: false };
    const result = await getContentManager().installContent(id, version, project, options);
    expect(result).toMatchObject({ success: true });
  }

  it.each([
    ['listed last', ['client', 'server']],
    ['listed first', ['server', 'client']],
  ])('leaves a switched-off mod off beside another of its project: %s', async (_, names) => {
    const packOf = async (files: Record<string, string>) =>
      mrpack({
        files: await Promise.all(
          Object.entries(files).map(([name, number]) =>
            entryOf(`${name}.jar`, 'lanterns everywhere', number),
          ),
        ),
      });
    const [first, second] = names;
    // Both files belong to one project, so the project alone does not tell which is which. The
    // names do, once the version is left out: server-1.9 leads to server-1.10.1, and the order
    // within the pack must make no difference.
    const filePath = await packOf({ [`${first}-1.9`]: '2.0.0', [`${second}-1.9`]: '1.4.2' });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    const server = inInstance(id, 'mods/server-1.9.jar');
    renameSync(server, `${server}.disabled`);
    const next = { [`${first}-1.10.1`]: '2.1.0', [`${second}-1.10.1`]: '2.2.0-beta.1' };
    expect(await updateTo(id, await packOf(next))).toMatchObject({ success: true });
    const mods = ['client-1.10.1.jar', 'server-1.10.1.jar.disabled'];
    expect(readdirSync(inInstance(id, 'mods')).sort()).toEqual(mods);
    // Nobody can tell which of the two this was.
    expect(await updateTo(id, await packOf({ both: '2.0.0' }))).toMatchObject({ success: true });
    // One of the two former files was on and the other off, and the new name resembles neither.
    // The mod then ends switched on.
    expect(readdirSync(inInstance(id, 'mods'))).toEqual(['both.jar']);
  });

  it('recognises the next version of a mod by its file name, but not a file of another project', async () => {
    services.maven.get('/own', 'own');
    const downloads = [`${services.maven.url}/own`];
    const ownEntry = (name: string) => ({
      path: `mods/${name}`,
      hashes: { sha1: hashOf('own') },
      downloads,
    });
    const lib = await entryOf('lib1.jar', 'chainwork', '3.1.1');
    const filePath = await mrpack({ files: [lib, ownEntry('own-1.jar')] });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    const manifest = loadContentManifest(id);
    // The manifest names a project for this mod, but none is known for its next version.
    Object.assign(manifest.content[1]!, { source: 'curseforge', projectId: '7' });
    saveContentManifest(id, manifest);
    // Both mods are off before the update. The results differ: lib1 stays off as the same file,
    // own-2 is off as the successor of own-1 by its name, and lib2 is on, because its project is
    // known to be another one although its name looks like the next version of lib1.
    for (const name of ['lib1.jar', 'own-1.jar']) {
      renameSync(inInstance(id, 'mods', name), inInstance(id, 'mods', `${name}.disabled`));
    }
    const other = await entryOf('lib2.jar', 'almanac', '9.0.0');
    await updateTo(id, await mrpack({ files: [lib, other, ownEntry('own-2.jar')] }));
    const mods = ['lib1.jar.disabled', 'lib2.jar', 'own-2.jar.disabled'];
    expect(readdirSync(inInstance(id, 'mods')).sort()).toEqual(mods);
  });

  it.each([
    ['mods', 'is as the new version has it', true],
    ['mods', 'stays as it is, if the state in the old version is unknown', false],
    ['config/loaded', 'is as the new version has it', true],
  ])('keeps what the player has switched; all else in "%s" %s', async (folder, _, isNoted) => {
    /** As the pack had it, as the player has left it, as the pack has it now, as it is then. */
    const switches = [
      ['on', 'on', 'on', 'on'],
      ['on', 'on', 'off', 'off'],
      ['on', 'off', 'on', 'off'],
      ['on', 'off', 'off', 'off'],
      ['off', 'off', 'off', 'off'],
      ['off', 'off', 'on', 'on'],
      ['off', 'on', 'off', 'on'],
      ['off', 'on', 'on', 'on'],
    ];
    // Gives the eight paths for one name, from a to h, as they are called in the given column of
    // the table. A file that is off there gets the path of a switched-off file, so the state is
    // carried by the path alone.
    const pathsOf = (name: string, column: number) =>
      switches.map((states, i) =>
        pathWhen(states[column] === 'on', `${folder}/${name}-${'abcdefgh'[i]}.jar`),
      );
    // A pack holds four groups of eight files. Two are downloaded and two come as overrides;
    // within each pair, one group keeps its name from version to version and the other has the
    // number in its name. The contents of the override group that keeps its name change as well.
    const packOf = (number: number, column: number) => {
      const fetched = ['same', `new-${number}`].flatMap((name) => {
        services.maven.get(`/${name}`, name);
        const file = {
          hashes: { sha1: hashOf(name) },
          downloads: [`${services.maven.url}/${name}`],
        };
        return pathsOf(name, column).map((filePath) => ({ path: filePath, ...file }));
      });
      const own = ['own', `own-${number}`].flatMap((name) => pathsOf(name, column));
      const overrides = own.map((filePath) => [`overrides/${filePath}`, `own ${number}`]);
      return mrpack({ files: fetched }, Object.fromEntries(overrides));
    };
    const filePath = await packOf(1, 0);
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    for (const name of ['same', 'new-1', 'own', 'own-1']) {
      const players = pathsOf(name, 1);
      // Turns the state that the pack had into the one that the player wants, by renaming. Where
      // both are the same, a file is renamed to its own path, which changes nothing.
      for (const [i, file] of pathsOf(name, 0).entries()) {
        renameSync(inInstance(id, file), inInstance(id, players[i]!));
      }
    }
    if (!isNoted) {
      const manifest = loadContentManifest(id);
      // The noted state is what allows a comparison between the old pack and the player's choice.
      // Without it, the downloaded files keep the state in which they were found, since it is
      // unknown who chose it.
      for (const item of manifest.content) delete item.packEnabled;
      saveContentManifest(id, manifest);
    }
    expect(await updateTo(id, await packOf(2, 2))).toMatchObject({ success: true });
    // Column 3 follows one rule: if the player had changed the state, it stays, otherwise the new
    // version decides. For off, off, on this gives on; for on, off, on it gives off. Without the
    // noted state, column 1 is expected for downloads, while files from overrides still follow
    // column 3.
    const fetched = ['same', 'new-2'].flatMap((name) => pathsOf(name, isNoted ? 3 : 1)).sort();
    const own = ['own', 'own-2'].flatMap((name) => pathsOf(name, 3));
    expect(Object.keys(await filesOf(id)).sort()).toEqual([...fetched, ...own].sort());
    expect(itemsOf(id).sort()).toEqual(fetched);
  });

  it('switches on the optional mods that a mod in use requires, but none that the player has switched off', async () => {
    // Lanterns need Chainwork, which needs the Flint API.
    const packOf = async (lanternsAre: string, flintApi = 'flint.jar') => {
      const optional = await Promise.all([
        entryOf('almanac.jar', 'almanac', '9.0.0'),
        entryOf('chainwork.jar', 'chainwork', '3.1.1'),
        entryOf(flintApi, 'flint api', '0.96.4'),
      ]);
      const files = [
        ...optional.map((entry) => ({ ...entry, env: { client: 'optional' } })),
        {
          ...(await entryOf('lanterns.jar', 'lanterns everywhere', '2.1.0')),
          env: { client: lanternsAre },
        },
      ];
      return mrpack({ files });
    };
    const modsOf = async (id: string) => {
      await installations.ended(id);
      return readdirSync(inInstance(id, 'mods')).filter((name) => !isSwitchedOff(name));
    };
    const importing = async (filePath: string) =>
      (await api.installation.importFromFile({ filePath })).instanceId;

    // Lanterns are required here, so Chainwork is switched on for them although it is optional.
    // The Flint API stays off, because the pack switches it off by its path and not merely by
    // calling it optional.
    expect(await modsOf(await importing(await packOf('required', 'flint.jar.disabled')))).toEqual([
      'chainwork.jar',
      'lanterns.jar',
    ]);
    const id = await importing(await packOf('optional'));
    expect(await modsOf(id)).toEqual([]);
    const switchMod = (from: string, to: string) =>
      renameSync(inInstance(id, 'mods', from), inInstance(id, 'mods', to));
    switchMod('lanterns.jar.disabled', 'lanterns.jar');
    await updateTo(id, await packOf('optional'));
    // The player has switched on one mod, and the update follows the chain from it: Lanterns bring
    // Chainwork, and Chainwork brings the Flint API. Almanac is required by neither and stays off.
    expect(await modsOf(id)).toEqual(['chainwork.jar', 'flint.jar', 'lanterns.jar']);
    switchMod('flint.jar', 'flint.jar.disabled');
    await updateTo(id, await packOf('required'));
    // The player's choice is stronger than the chain. The Flint API stays off even now that the
    // pack makes Lanterns a required mod.
    expect(await modsOf(id)).toEqual(['chainwork.jar', 'lanterns.jar']);
    await installLanterns(id, '2.0.0');
    await updateTo(id, await packOf('unsupported'));
    // The pack no longer has Lanterns for the client, but the player has installed them
    // separately. That copy stays and counts as a mod in use, so Chainwork has to remain on for
    // it.
    expect(await modsOf(id)).toEqual(['chainwork.jar', 'lanterns-everywhere-2.0.0.jar']);
  });

  it('leaves an optional mod off that is incompatible with a mod in use, even if another requires it', () => {
    // Builds just the fields needed for this decision. A mod that is off counts as optional here,
    // and its version is called "new", which the cases below compare with the version named by the
    // incompatibility.
    const mod = (projectId: string, enabled: boolean, ...dependencies: ProjectDependency[]) => {
      const file = { path: `mods/${projectId}.jar`, enabled, isOptional: !enabled, projectId };
      const version = { dependencies };
      return { ...file, contentType: 'mod', versionId: 'new', version } as PackFile;
    };
    const game = { gameType: 'fabric', minecraftVersion: '1.20.4' } as const;
    const instance = new PackedInstance(INSTANCES_DIR, { schemaVersion: 1, content: [] }, game);
    const isNightOn = (versionId: string | null) => {
      const mods = [
        mod('night', false),
        mod('owls', true, { type: 'required', projectId: 'night' }),
        mod('lanterns', true, { type: 'incompatible', projectId: 'night', versionId }),
      ];
      return switchOnRequired(mods, instance)[0]!.enabled;
    };
    // Owls require Night and Lanterns rule it out. With null the incompatibility covers the
    // project as a whole, and "new" is exactly the version at hand, so both keep Night off. With
    // "old" another version is meant, and Night is switched on for Owls.
    expect([null, 'new', 'old'].map(isNightOn)).toEqual([false, false, true]);
  });

  it('removes the mods of an update that was killed halfway, and keeps the player’s settings', async () => {
    const packOf = async (number: string) => {
      services.maven.get(`/${number}.jar`, number);
      const file = {
        path: `mods/fetched-${number}.jar`,
        hashes: { sha1: hashOf(number) },
        downloads: [`${services.maven.url}/${number}.jar`],
      };
      return mrpack(
        { files: [file] },
        {
          [`overrides/mods/own-${number}.jar`]: `own ${number}`,
          ...(number === '2' && { 'overrides/config/a.json': 'of the pack' }),
        },
      );
    };
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await packOf('1'),
    });
    await installations.ended(id);
    const config = inInstance(id, 'config/a.json');
    // The first version of the pack has no config folder, and this call would throw if there were
    // one. The settings file is therefore the player's own before the second version brings one of
    // the same name.
    mkdirSync(path.dirname(config));
    writeFileSync(config, 'mine');
    const own = inInstance(id, 'mods/own-1.jar');
    renameSync(own, `${own}.disabled`);
    const { versionId } = loadContentManifest(id).modpackLink!;
    const updating = updateTo(id, await packOf('2'));
    // The update runs in this same process, so the loop has to give way in each round for it to go
    // on. It ends as soon as the old mod has been taken away.
    while (existsSync(inInstance(id, 'mods/fetched-1.jar'))) await nextTurn();
    // Killed from here on, the update leaves an instance that lacks mods.
    expect(installations.isComplete(id)).toBe(false);
    while (readdirSync(inInstance(id, 'mods')).every((name) => !name.includes('2'))) {
      await nextTurn();
    }
    // Nothing is really killed. The manifest is copied while files of version 2 are already in the
    // folder but the link still names the old version; the update is then allowed to finish, and
    // the copy is written back. The result looks as if the process had ended in between.
    const manifest = loadContentManifest(id);
    expect(manifest.modpackLink).toMatchObject({ versionId });
    await updating;
    saveContentManifest(id, manifest);
    // The settings had not been replaced yet when it was killed.
    writeFileSync(config, 'mine');
    expect(await updateTo(id, await packOf('3'))).toMatchObject({ success: true });
    // Files of version 2 are gone although the restored manifest does not name that version as
    // installed. The mod from the overrides is off because own-1 was, so the choice has passed
    // over the interrupted version.
    const mods = ['fetched-3.jar', 'own-3.jar.disabled'];
    expect(readdirSync(inInstance(id, 'mods')).sort()).toEqual(mods);
    expect(readFileSync(config, 'utf8')).toBe('mine');
  });

  it('does not mistake what its author has switched off for the player’s choice, after an update was killed', async () => {
    const packOf = (isOn: boolean) => {
      const files = ['a.jar', 'b.jar'].map((name) => {
        services.maven.get(`/${name}`, name);
        return {
          path: pathWhen(isOn, `mods/${name}`),
          hashes: { sha1: hashOf(name) },
          downloads: [`${services.maven.url}/${name}`],
        };
      });
      const own = ['own.jar', 'own-b.jar'].map((name) => pathWhen(isOn, `overrides/mods/${name}`));
      return mrpack({ files }, Object.fromEntries(own.map((name) => [name, 'own'])));
    };
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await packOf(true),
    });
    await installations.ended(id);
    const mods = inInstance(id, 'mods');
    // Two of the four mods are switched off by the player, one downloaded and one from the
    // overrides. The next version switches off all four, so the names on the disk alone no longer
    // tell whose choice it was.
    for (const name of ['b.jar', 'own-b.jar']) {
      renameSync(path.join(mods, name), path.join(mods, `${name}.disabled`));
    }
    const { versionId } = loadContentManifest(id).modpackLink!;
    const updating = updateTo(id, await packOf(false));
    // The file a.jar.disabled is the first sign that the author's change has reached the folder.
    // The manifest copied at this moment must still name the old version, or the test would not
    // show an interrupted update.
    while (!existsSync(path.join(mods, 'a.jar.disabled'))) await nextTurn();
    const manifest = loadContentManifest(id);
    expect(manifest.modpackLink).toMatchObject({ versionId });
    await updating;
    saveContentManifest(id, manifest);
    expect(await updateTo(id, await packOf(true))).toMatchObject({ success: true });
    // The author has switched the mods on again. Those that were off because of the pack follow,
    // while the two that the player had switched off before stay off.
    expect(readdirSync(mods)).toEqual(['a.jar', 'b.jar.disabled', 'own-b.jar.disabled', 'own.jar']);
  });

  it('still knows as its own what another program held during its update', async () => {
    const packOf = async (number: string) =>
      mrpack(
        { files: [await entryOf(`fetched-${number}.jar`, 'lanterns everywhere', number)] },
        {
          [`overrides/mods/own-${number}.jar`]: number,
          [`overrides/resourcepacks/Look ${number}.zip`]: number,
        },
      );
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await packOf('1.4.2'),
    });
    await installations.ended(id);
    const own = inInstance(id, 'mods/own-1.4.2.jar');
    renameSync(own, `${own}.disabled`);
    const options = 'resourcePacks:["file/Look 1.4.2.zip"]';
    writeFileSync(inInstance(id, 'options.txt'), options);
    await getContentManager().reconcileInstalling(id);
    const next = await packOf('2.0.0');
    const updating = () => updateTo(id, next);
    // The pattern matches the files of the old version. They cannot be removed while they are
    // held, yet the update succeeds and leaves them beside the new ones, which gives two old and
    // two new files in the mods folder.
    expect(await whileFilesAreHeld(updating, /1\.4\.2/)).toMatchObject({ success: true });
    const mods = inInstance(id, 'mods');
    expect(readdirSync(mods)).toHaveLength(4);
    const { manifest } = await getContentManager().reconcileInstalling(id);
    for (const files of [itemsOf(id), manifest.modpackLink!.overrideFiles]) {
      // A list equals its own set only if nothing occurs twice. Old files that could not be
      // removed must be remembered once, even after the manifest was compared with the folder
      // again.
      expect(files).toEqual([...new Set(files)]);
    }
    // A repair installs the same version again.
    expect(await updating()).toMatchObject({ success: true });
    // The files are free now, and the same update removes what it could not remove before. The
    // leftovers were thus still known as the pack's, and the switched-off state has passed from
    // the old file to the new one.
    expect(readdirSync(mods)).toEqual(['fetched-2.0.0.jar', 'own-2.0.0.jar.disabled']);
    expect(readFileSync(inInstance(id, 'options.txt'), 'utf8')).toBe(
      options.replace('1.4.2', '2.0.0'),
    );
  });

  it('has a mod off that its author has switched off, although it was held at first', async () => {
    services.maven.get('/a.jar', 'a');
    const packOf = (name: string) => {
      const downloads = [`${services.maven.url}/a.jar`];
      return mrpack({
        files: [{ path: `mods/${name}`, hashes: { sha1: hashOf('a') }, downloads }],
      });
    };
    const filePath = await packOf('a.jar');
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    const next = await packOf('a.jar.disabled');
    const updating = () => updateTo(id, next);
    // The pattern ends with .jar, so it matches the file that is on and not its switched-off name.
    // Switching it off means taking away exactly the held file, and an update that left the mod on
    // would ignore its author, so this one fails.
    expect(await whileFilesAreHeld(updating, /a\.jar$/)).toMatchObject({ success: false });
    expect(await updating()).toMatchObject({ success: true });
    // The second attempt finds a.jar still switched on. This must not be read as a wish of the
    // player, because it is merely what the failed attempt has left.
    expect(readdirSync(inInstance(id, 'mods'))).toEqual(['a.jar.disabled']);
  });

  it('is repaired without a file that CurseForge has lost, if the instance has it or another version', async () => {
    const { hits } = await getCurseforgeClient().search({ query: 'chainwork' });
    const [version] = await getCurseforgeClient().getVersions(hits[0]!.id);
    const manifest = {
      manifestType: 'minecraftModpack',
      minecraft: { version: '1.20.4' },
      files: [{ projectID: Number(version!.projectId), fileID: Number(version!.id) }],
    };
    const filePath = await packFile('a.zip', { 'manifest.json': JSON.stringify(manifest) });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    const before = loadContentManifest(id).content;
    // The platform answers in good order, but with an empty list: the file is unknown to it. That
    // is different from a refusal, where a later try could help.
    services.curseforge.trouble('/v1/mods/files', { body: { data: [] } });
    const repair = async () => {
      const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
      const changes = { localFilePath: filePath, source: 'curseforge', filename: 'a.zip' } as const;
      return api.installation.start({ ...request, ...changes, mode: 'update', force: true });
    };
    expect(await repair()).toMatchObject({ success: true });
    // The file in the folder is enough for the repair, and its entry has to keep what was known
    // about it before. Just the time of the change may be new.
    expect(loadContentManifest(id).content).toMatchObject([
      { ...before[0], updatedAt: expect.anything() },
    ]);

    rmSync(inInstance(id, before[0]!.filePath));
    // Without the file there is nothing left to use, and the error names the project, not an id,
    // so that the player knows what to look for.
    expect(await repair()).toMatchObject({ error: expect.stringMatching(/: Chainwork$/) });
    // CurseForge no longer recognises files by their contents either. The version from Modrinth
    // that is placed next, under the name own.jar, must be connected with Chainwork without its
    // help, and then stands in for the lost file.
    services.curseforge.trouble('/v1/fingerprints', { body: { data: { exactMatches: [] } } });
    const own = await findMod('chainwork', '3.0.0');
    const { body } = await fetch(own.file.url!);
    await writeFile(inInstance(id, 'mods/own.jar'), body!);
    expect(await repair()).toMatchObject({ success: true });
    expect(readdirSync(inInstance(id, 'mods'))).toEqual(['own.jar']);
  });

  it('names the files that no server has any more, and accepts the player’s own versions instead', async () => {
    const { project } = await findMod('lanterns everywhere', '2.1.0');
    // The hashes are made from the name and fit no file that a service has. The two addresses
    // differ in what they tell: the first contains a project of Modrinth, the second says nothing
    // about the mod.
    const gone = (name: string, address: string) => ({
      path: `mods/${name}`,
      hashes: { sha1: hashOf(name), sha512: hashOf(name, 'sha512') },
      downloads: [address],
    });
    const files = [
      gone('lost.jar', `${services.modrinth.url}/data/${project.id}/versions/lost/lost.jar`),
      gone('own-1.2.jar', `${services.maven.url}/no-more.jar`),
    ];
    services.maven.trouble('/no-more.jar', { status: 404 });
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await mrpack({ files }),
    });
    await installations.ended(id);
    const installFailure = { reason: 'gone', detail: 'lost.jar, own-1.2.jar' };
    expect(ends).toMatchObject([{ installFailure }]);
    await installLanterns(id, '2.0.0');
    // Each lost file is now replaced by another version of the player's. For lost.jar it is found
    // by the project in its address, and for own-1.2.jar by the similar name of own-1.3.jar. The
    // retry then installs neither of the lost files.
    writeFileSync(inInstance(id, 'mods/own-1.3.jar'), 'mine');
    expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
    const mods = ['lanterns-everywhere-2.0.0.jar', 'own-1.3.jar'];
    expect(readdirSync(inInstance(id, 'mods')).sort()).toEqual(mods);
  });

  it('is not updated while a link in the instance leads to a drive that is away', async () => {
    const pack = { 'overrides/config/a.json': '1', 'overrides/saves/Maze/level.dat': 'new' };
    const { instanceId: id } = await api.installation.importFromFile({
      filePath: await mrpack({}, pack),
    });
    await installations.ended(id);
    const newer = await mrpack({}, { ...pack, 'overrides/config/a.json': '2' });
    const record = installations.instances.getInstance(id);
    for (const folder of ['saves/Maze', 'config']) {
      const [place, drive] = [inInstance(id, folder), inInstance(id, 'drive', folder)];
      mkdirSync(path.dirname(drive), { recursive: true });
      // The link is first made beside the folder. Then the folder moves to the place of the drive
      // under a name ending in -away, and the link takes the folder's name, so it leads to a path
      // that does not exist. The type junction matters on Windows alone and is ignored elsewhere.
      symlinkSync(drive, `${place}-link`, 'junction');
      renameSync(place, `${drive}-away`);
      renameSync(`${place}-link`, place);
      expect(await updateTo(id, newer)).toMatchObject({ success: false });
      // The failure names the folder that is a dead link, so the player can see which drive is
      // missing. Taking the entry out of the list lets the next round look at its own failure.
      expect(ends.pop()).toMatchObject({ installFailure: { reason: 'dead_link', detail: place } });
      expect(installations.instances.getInstance(id)).toEqual(record);
      // The drive is back, and the link now leads to the folder's files. The second round and the
      // last update thus work on an instance that contains links which are alive.
      renameSync(`${drive}-away`, drive);
    }
    // A dead link in place of a file is replaced: the pack has that file.
    rmSync(inInstance(id, 'config/a.json'));
    symlinkSync(inInstance(id, 'away'), inInstance(id, 'config/a.json'), 'junction');
    expect(await updateTo(id, newer)).toMatchObject({ success: true });
    expect(readFileSync(inInstance(id, 'drive/config/a.json'), 'utf8')).toBe('2');
  });

  it('keeps the player’s settings for its shaders in a repair', async () => {
    const [settings, shader] = ['shaderpacks/Dusk.zip.txt', 'shaderpacks/Dusk.zip'];
    const pack = { [`overrides/${settings}`]: 'SHADOWS=true', [`overrides/${shader}`]: 'dusk' };
    const filePath = await mrpack({}, pack);
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    // This update and the next use the same request, so the second one brings a version that is
    // already installed and counts as a repair of it.
    expect(await updateTo(id, filePath)).toMatchObject({ success: true });
    // Settings and shader get the same text, but only the first is meant for changes by a player.
    // The repair keeps Dusk.zip.txt and restores Dusk.zip, although both names begin alike.
    for (const file of [settings, shader]) writeFileSync(inInstance(id, file), 'SHADOWS=false');
    // The same version again.
    expect(await updateTo(id, filePath)).toMatchObject({ success: true });
    expect(readFileSync(inInstance(id, settings), 'utf8')).toBe('SHADOWS=false');
    expect(readFileSync(inInstance(id, shader), 'utf8')).toBe('dusk');
  });

  it.each([
    [
      'updated it separately',
      async (id: string) => {
        const { updates } = await getUpdateChecker().checkModUpdates(id);
        expect(await api.content.updates.apply(id, updates)).toMatchObject({ applied: 1 });
      },
    ],
    ['chosen another version', (id: string) => installLanterns(id, '2.2.0-beta.1')],
  ])('leaves no second copy of its own mod after the player has %s', async (_, change) => {
    // The mod comes in the overrides, as bytes without any project. This is the case in which the
    // launcher itself has to find out that the file and the player's later version belong
    // together.
    const packOf = async (number: string) => {
      const { filename, url } = await lanterns(number);
      const bytes = Buffer.from(await (await fetch(url!)).arrayBuffer());
      return mrpack({}, { [`overrides/mods/${filename}`]: bytes });
    };
    const filePath = await packOf('1.4.2');
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    installations.instances.updateInstance(id, { gameType: 'fabric' });
    // The mod is matched with its project here. Both ways of changing it need this: the search for
    // updates has to know the project, and the installation of another version has to see which
    // file it replaces.
    await getContentManager().reconcileInstalling(id);
    await change(id);
    expect(await updateTo(id, await packOf('2.0.0'))).toMatchObject({ success: true });
    // The player's version is gone as well, even where it was newer than 2.0.0. Two versions of
    // one mod in the folder would be worse than the one that the pack was made with.
    expect(readdirSync(inInstance(id, 'mods'))).toEqual(['lanterns-everywhere-2.0.0.jar']);
  });

  it('can not pass off a file of its own as a mod of a platform', async () => {
    const [project] = (await getModrinthClient().search({ query: 'chainwork' })).hits;
    const [version] = await getModrinthClient().getVersions(project!.id);
    const { url, hashes } = version!.files[0]!;
    const own = 'not Chainwork';
    services.maven.get('/own.jar', own);
    const ownUrl = `${services.maven.url}/own.jar`;
    // Each entry claims the same project and version of Modrinth, whatever it delivers. What
    // differs is the address and the hashes, and these decide whether the claim is accepted.
    const mod = (name: string, downloads: unknown[], fileHashes: object) => ({
      path: `mods/${name}.jar`,
      contentType: 'mod',
      source: 'modrinth',
      projectId: project!.id,
      versionId: version!.id,
      hashes: fileHashes,
      downloads,
    });
    const ownHashes = { sha1: hashOf(own) };
    const manifest = {
      formatVersion: 1,
      game: 'minecraft',
      name: 'Pack',
      minecraft: { gameType: 'vanilla', minecraftVersion: '1.20.4' },
      files: [
        mod('claimed', [ownUrl], ownHashes),
        mod('halfway', [ownUrl], { sha1: hashes.sha1, sha512: hashOf(own, 'sha512') }),
        mod('replaced', [url], hashes),
        mod('twice', [url], hashes),
        mod('twice', [ownUrl], ownHashes),
        mod('true', [url], hashes),
      ],
    };
    const filePath = await packFile('claims.tarnpack', {
      'tarnpack.json': JSON.stringify(manifest),
      'overrides/mods/./replaced.jar': own,
    });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    const trusted = loadContentManifest(id).content.filter(({ projectId }) => projectId);
    expect(trusted.map(({ filename }) => filename)).toEqual(['halfway.jar', 'true.jar']);
    // An entry that keeps its project must really have the platform's contents on the disk. This
    // covers halfway.jar, whose address and second hash belong to the other file, but which is
    // accepted by its sha1 and has to end with the matching bytes.
    for (const { filePath: file } of trusted) {
      expect(hashOf(readFileSync(inInstance(id, file)))).toBe(hashes.sha1);
    }
  });

  it('gets files from Modrinth while CurseForge is out of order', async () => {
    // Names, ids and hashes are collected while CurseForge still answers. The entries have no
    // addresses, so the launcher has to find the files by itself later on.
    const files = await Promise.all(
      ['chainwork', 'gilded compass'].map(async (query) => {
        const { hits } = await getCurseforgeClient().search({ query });
        const [version] = await getCurseforgeClient().getVersions(hits[0]!.id);
        const { filename, hashes } = version!.files[0]!;
        const [projectId, versionId] = [hits[0]!.id, version!.id];
        const place = { path: `mods/${filename}`, contentType: 'mod', source: 'curseforge' };
        return { ...place, projectId, versionId, hashes };
      }),
    );
    const manifest = {
      formatVersion: 1,
      game: 'minecraft',
      name: 'Pack',
      minecraft: { gameType: 'vanilla', minecraftVersion: '1.20.4' },
    };
    services.curseforge.trouble('/v1', { status: 403 });
    const importing = async (count: number): Promise<string> => {
      const filePath = await packFile(`${count}.tarnpack`, {
        'tarnpack.json': JSON.stringify({ ...manifest, files: files.slice(0, count) }),
      });
      const { instanceId: id } = await api.installation.importFromFile({ filePath });
      await installations.ended(id);
      return id;
    };
    expect(itemsOf(await importing(1))).toEqual([files[0]!.path]);
    await importing(2);
    const detail = expect.stringMatching(/CurseForge .*\nStill missing: gilded-compass/);
    expect(ends.at(-1)).toMatchObject({ installFailure: { detail, retryable: true } });
  });

  it('gets a file whose hash CurseForge does not tell', async () => {
    const { hits } = await getCurseforgeClient().search({ query: 'chainwork' });
    const [version] = await getCurseforgeClient().getVersions(hits[0]!.id);
    const { filename, hashes } = version!.files[0]!;
    const ids = { projectId: hits[0]!.id, versionId: version!.id };
    const file = { path: `mods/${filename}`, contentType: 'mod', source: 'curseforge', hashes };
    const manifest = {
      formatVersion: 1,
      game: 'minecraft',
      name: 'Pack',
      minecraft: { gameType: 'vanilla', minecraftVersion: '1.20.4' },
      files: [{ ...file, ...ids }],
    };
    // The real answer is fetched first and then served again with empty lists of hashes. All other
    // fields stay as the platform gives them. Modrinth answers nothing in this test, so the file
    // can come from CurseForge alone.
    const answer = await fetch(`${services.curseforge.url}/v1/mods/files`, {
      method: 'POST',
      headers: { 'x-api-key': services.curseforge.apiKey },
      body: JSON.stringify({ fileIds: [Number(version!.id)] }),
    });
    const { data } = (await answer.json()) as { data: object[] };
    const body = { data: data.map((each) => ({ ...each, hashes: [] })) };
    services.curseforge.trouble('/v1/mods/files', { body });
    services.modrinth.trouble('/', { status: 404 });
    const filePath = await packFile('hashless.tarnpack', {
      'tarnpack.json': JSON.stringify(manifest),
    });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    // The hash in the pack's own manifest is still there, so the lack of one in the platform's
    // answer is no reason to give up the file.
    expect(itemsOf(id)).toEqual([file.path]);
  });

  it.each(['rift', 'liteloader'])('for the unknown loader %s changes nothing', async (loader) => {
    const { instanceId: id } = await api.installation.importFromFile({ filePath: await mrpack() });
    await installations.ended(id);
    const before = installations.instances.getInstance(id);
    ends.length = 0;
    // These dependencies replace the default ones and name another Minecraft version too. If the
    // update began before the loader was checked, the record would show it; the comparison at the
    // end has to find it unchanged.
    const dependencies = { minecraft: '1.20.1', [loader]: '1.0' };
    const error = `Unsupported modpack loader: ${loader}`;
    expect(await updateTo(id, await mrpack({ dependencies }))).toMatchObject({ error });
    expect(ends).toMatchObject([{ installFailure: { reason: 'unknown' } }]);
    expect(installations.instances.getInstance(id)).toEqual(before);
  });

  it('with nonsense in its manifest can be shown and installed', async () => {
    const manifest = {
      formatVersion: 1,
      game: 'minecraft',
      name: 'N'.repeat(1_000_000),
      minecraft: { gameType: 'vanilla', minecraftVersion: '1.20.4', modLoaders: 'all' },
      settings: {
        memoryMax: 'lots',
        javaComponent: {},
        launcherVisibility: 7,
        resolution: { width: [[]] },
        // Only the player may choose a program that runs before the game.
        preLaunchCommand: 'calc',
      },
      files: [],
    };
    const filePath = await packFile('odd.tarnpack', { 'tarnpack.json': JSON.stringify(manifest) });
    const preview = await api.installation.previewModpackFile(filePath);
    expect(preview!.name.length).toBeLessThan(5000);
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    const record = installations.instances.getInstance(id);
    // Values of the wrong kind are dropped one by one instead of making the pack unusable. The
    // command to run before the game is a proper text and still must not reach the record, since a
    // pack could start a program with it.
    for (const field of ['modLoaders', ...Object.keys(manifest.settings)]) {
      expect(record).not.toHaveProperty(field);
    }
  });

  it.each(['manifest.json', 'tarnpack.json'])(
    'is shown without its picture if that is an SVG in its %s',
    async (name) => {
      // The picture is given both as image and as icon, so each format finds it in the field that
      // it reads. An address of a PNG comes back unchanged, whereas SVG data are left out and the
      // rest of the preview is still shown.
      const pictureOf = async (value: string) => {
        // Valid in both formats.
        const manifest = {
          manifestType: 'minecraftModpack',
          formatVersion: 1,
          game: 'minecraft',
          name: 'Pack',
          minecraft: { version: '1.20.4', minecraftVersion: '1.20.4', gameType: 'vanilla' },
          image: value,
          icon: { kind: 'url', value },
          files: [],
        };
        const filePath = await packFile('picture.zip', { [name]: JSON.stringify(manifest) });
        return (await api.installation.previewModpackFile(filePath))!.fallbackIconUrl;
      };
      expect(await pictureOf('https://cdn.example/a.png')).toBe('https://cdn.example/a.png');
      expect(await pictureOf('data:image/svg+xml;base64,PHN2Zy8+')).toBeUndefined();
    },
  );

  it('with a long text as its resolution leaves the library small', async () => {
    const manifest = {
      formatVersion: 1,
      game: 'minecraft',
      name: 'Pack',
      minecraft: { gameType: 'vanilla', minecraftVersion: '1.20.4' },
      settings: { resolution: 'x'.repeat(10_000) },
      files: [],
    };
    const filePath = await packFile('text.tarnpack', { 'tarnpack.json': JSON.stringify(manifest) });
    const { instanceId: id } = await api.installation.importFromFile({ filePath });
    await installations.ended(id);
    // Spreading a string into an object gives one key for each character, which would be 10,000
    // keys here, stored with the instance. An empty object shows that just the known numbers are
    // taken over.
    expect(installations.instances.getInstance(id)?.resolution).toEqual({});
  });

  it('may hold a file both switched on and switched off', async () => {
    const pack = { 'overrides/config/a.json': 'on', 'overrides/config/a.json.disabled': 'off' };
    const localFilePath = await mrpack({}, pack);
    const { instanceId: id } = await api.installation.importFromFile({ filePath: localFilePath });
    await installations.ended(id);
    const files = await filesOf(id);
    expect(Object.keys(files)).toEqual(['config/a.json', 'config/a.json.disabled']);
    const request = { ...(await requestFor('lantern-road', '1.2.0')), instanceId: id };
    const update = { ...request, localFilePath, mode: 'update' } as const;
    expect(await api.installation.start(update)).toMatchObject({ success: true });
    // The two paths differ by the suffix alone and would be one file to code that treats
    // switched-off files as equal to the others. Installing the same pack again must neither merge
    // them nor switch one of them.
    expect(await filesOf(id)).toEqual(files);
  });

  // The pack called huge is valid JSON that spaces make one byte longer than allowed, and it is
  // treated as if it had no manifest. For outside, the entry becomes overrides/../../a, which
  // would leave the instance's folder; the last row tries the same with a path in the index.
  it.each([
    ['no-pack', { 'a.txt': '' }, 'This file is not a recognized modpack'],
    ['damaged', { 'manifest.json': '{}' }, 'Unsupported manifest type: undefined'],
    ['huge', { 'manifest.json': '{}'.padEnd(MAX_DOCUMENT_BYTES + 1) }, 'missing manifest.json'],
    ['outside', { 'manifest.json': '{}', 'overrides/UP/UP/a': '' }, 'unsafe traversal'],
    [
      'download-outside',
      { 'modrinth.index.json': mrpackIndex({ files: [{ path: '../../a' }] }) },
      'unsafe traversal',
    ],
  ])('is refused: %s ($2)', async (name, entries, text) => {
    const filePath = await packFile(`${name}.zip`, entries);
    // The import itself is rejected, so the caller learns of the reason at once and gets no id of
    // an instance that could not be filled.
    await expect(api.installation.importFromFile({ filePath })).rejects.toThrow(text);
  });
});
