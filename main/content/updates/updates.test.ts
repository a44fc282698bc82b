/*
 * Runs the update requests as the page calls them, against test servers for Modrinth and
 * CurseForge that are filled from a catalogue. The servers start once, while each test gets a new
 * folder, instance and id. Most tests put files into the instance with `given`, write the manifest
 * with `save` and then call `updates`, in that order, because the checks start from the saved
 * manifest. `instance` and `root` are shared variables that the registry's functions read at each
 * call, so a test can change the instance halfway.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type {
  ContentItem,
  ContentManifest,
  ContentPlatform,
  ModpackLink,
} from '../../../bridge/records/content.ts';
import type { InstallResult, ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { openPage } from '../../../tests/page.ts';
import {
  Catalogue,
  curseforgeId,
  modrinthId,
} from '../../../tests/services/catalogue/catalogue.ts';
import type { ProjectPlan } from '../../../tests/services/catalogue/plans.ts';
import { startContentPlatforms } from '../../../tests/services/content-platforms.ts';
import { setCurseforgeApiKey } from '../../core/curseforge-key.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { provideInstances, type Instances } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { loadContentManifest, saveContentManifest } from '../manager/content-manifest.ts';
import { getApiResponseCache } from '../platforms/response-cache.ts';
import { diffModpackFiles } from './modpack-diff.ts';
import { registerUpdateRequests } from './requests.ts';
import { getUpdateChecker } from './update-checker.ts';

/**
 * The standard projects come from a first catalogue, because the mixed ones below are built from
 * one of them.
 */
const { projects } = new Catalogue();
/** Resource packs in whose projects the newest version is something else. */
const mixed = Object.entries({
  'pack-and-mod': [['fabric'], ['minecraft']],
  'pack-and-shader': [['iris'], ['vanilla']],
}).map(([slug, [newest = [], before = []]]): ProjectPlan => {
  // The number doubles as the day, so '3' is published on 2024-01-03 and is the newest. This works
  // for the digits 1 to 9 only.
  const version = (number: string, loaders: string[]) => {
    return { number, published: `2024-01-0${number}`, games: ['1.20.4'], loaders };
  };
  // Version 3 has the loaders of another kind of content, while 2 and 1 are resource packs. With 1
  // installed, the right update is therefore 2.
  const versions = [version('3', newest), version('2', before), version('1', before)];
  // The first resource pack lends its type and remaining fields; there must be at least one in the
  // catalogue.
  const pack = projects.find(({ type }) => type === 'resourcepack')!;
  return { ...pack, slug, name: slug, versions };
});
const catalogue = new Catalogue([...projects, ...mixed]);

let services: Awaited<ReturnType<typeof startContentPlatforms>>;
let updates: Api['content']['updates'];
let root: string;
/**
 * Tests assign to this variable or change its fields, and the functions given to the registry see
 * that at once.
 */
let instance: InstanceRecord;

beforeAll(async () => {
  services = await startContentPlatforms(catalogue);
  replaceEndpoints({ ...services.modrinth.endpoints, ...services.curseforge.endpoints });
  setCurseforgeApiKey(services.curseforge.apiKey);
  // Just the functions these tests need are given. Code that begins to call another one fails here
  // until it is added, since the cast below hides the gap from the type checker.
  const instances: Partial<Instances> = {
    getInstance: (id) => (id === instance.id ? instance : null),
    getGameVersion: async () => instance.minecraftVersion,
    getManifestPath: (id) => path.join(root, `${id}.json`),
    ensureManifestsDirectory: () => root,
  };
  provideInstances(() => instances as Instances);
  updates = openPage(new RecordingPlatform()).content.updates;
  // From here on, calls on `updates` are answered by the real handlers, including the one that
  // hides results found with another beta setting.
  registerUpdateRequests();
});
afterAll(() => Promise.all(Object.values(services).map((service) => service.stop())));

let count = 0;
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'updates-'));
  // Each test has its own id, by which the updates that were found are stored.
  const id = `instance-${++count}`;
  const directory = path.join(root, id);
  // The cast allows an instance with few fields. Tests set the optional ones, such as
  // `allowModpackModUpdates`, themselves.
  instance = { id, directory, gameType: 'fabric', minecraftVersion: '1.20.4' } as InstanceRecord;
  // Settings, servers and cached answers outlive a test, so each is reset here. Without that, a
  // server made to fail in one test would also fail in the next, or an old answer would hide the
  // failure.
  appSettings.allowUnstableModUpdates = false;
  for (const service of [services.modrinth, services.curseforge]) service.recover();
  getApiResponseCache().clear();
  // Vitest runs a function returned from `beforeEach` after the test, so the folder goes even when
  // the test fails.
  return () => rmSync(root, { recursive: true });
});

/** Puts a version's file into the instance and tells what its manifest says of it. */
async function given(
  slug: string,
  number: string,
  source: ContentPlatform,
  more: Partial<ContentItem> = {},
): Promise<ContentItem> {
  const release = catalogue.release(slug, number);
  const { filename, bytes, sha1, sha512 } = await catalogue.file(release);
  // The file is written under this path, whatever `more` says: `more` changes just the returned
  // item. An item with another `filePath` thus points to a file that needn't exist.
  const filePath = `mods/${filename}`;
  mkdirSync(path.join(instance.directory, 'mods'), { recursive: true });
  // The real bytes are needed, because CurseForge candidates get a fingerprint computed from the
  // file.
  writeFileSync(path.join(instance.directory, filePath), bytes);
  const idOf = source === 'modrinth' ? modrinthId : curseforgeId;
  return {
    filePath,
    filename,
    contentType: 'mod',
    name: release.project.name,
    projectId: String(idOf(slug)),
    versionId: String(idOf(slug, number)),
    versionNumber: number,
    source,
    fileHash: { sha1, sha512 },
    size: bytes.length,
    enabled: true,
    origin: 'user',
    installedAt: '',
    updatedAt: '',
    gameVersions: [],
    loaders: release.version.loaders,
    releaseType: 'release',
    dependencies: [],
    ...more,
  };
}

/**
 * Writes the whole manifest, so a second call replaces the content and link of the first. Without
 * a link, the key is left out.
 */
function save(content: ContentItem[], modpackLink?: ModpackLink): void {
  const manifest: ContentManifest = { schemaVersion: 1, content };
  saveContentManifest(instance.id, { ...manifest, ...(modpackLink && { modpackLink }) });
}

describe('updates of content', () => {
  // Always asks for fresh answers, so that a change in a server's behaviour shows. Updates are
  // shortened to pairs of name and new version, and the counts stay as they are.
  const check = async () => {
    const { updates: found, ...counts } = await updates.check(instance.id, true);
    return {
      ...counts,
      found: found.map(({ mod, latestVersion }) => [mod.name, latestVersion.versionNumber]),
    };
  };
  // Reads what is stored without a new check. Undefined means no usable result, which differs from
  // an empty list.
  const cached = async () =>
    (await updates.getCached(instance.id)).mods?.updates.map(({ mod }) => mod.name);

  it('come from the platform of each item, and are remembered', async () => {
    save([
      await given('lanterns-everywhere', '2.0.0', 'modrinth'),
      await given('almanac', '9.0.0', 'modrinth'),
      await given('chainwork', '3.0.0', 'curseforge'),
      await given('flint-api', '0.92.0', 'modrinth', { source: 'local' }),
      // A copy that the player only keeps isn't updated.
      await given('chainwork', '3.0.0', 'curseforge', { filePath: 'mods/old/chainwork.jar' }),
    ]);
    expect(await cached()).toBeUndefined();
    // Almanac is already at its newest version, and the item with the source 'local' belongs to
    // neither platform, so both are missing from `found`.
    expect(await check()).toEqual({
      instanceId: instance.id,
      checked: 4,
      errors: 0,
      found: [
        ['Lanterns Everywhere', '2.1.0'],
        ['Chainwork', '3.1.1'],
      ],
    });
    expect(await cached()).toEqual(['Lanterns Everywhere', 'Chainwork']);

    // The stored result was made without betas. `getCached` compares that with the setting and
    // holds it back until a new check runs.
    appSettings.allowUnstableModUpdates = true;
    expect(await cached()).toBeUndefined();
    expect((await check()).found[0]).toEqual(['Lanterns Everywhere', '2.2.0-beta.1']);
  });

  it('never turn a resource pack into another one of its project that is installed, too', async () => {
    const pack = await given('paper-blocks', '4.0', 'modrinth', { contentType: 'resourcepack' });
    // The path leads to no file, which is fine here: for Modrinth the candidate needs just the
    // hashes of the item.
    const other = { ...pack, name: 'Night', filename: 'paper-night-4.0.zip', filePath: 'other' };
    save([other]);
    expect((await check()).found).toEqual([['Night', '4.1']]);
    // Their files have the same bytes here, so that Modrinth's answer counts for the last one.
    save([other, pack]);
    expect((await check()).found).toEqual([['Paper Blocks', '4.1']]);
    save([pack, other]);
    // Now the answer counts for Night. Its update would be a version of Paper Blocks, which is
    // installed as well, so none is offered.
    expect((await check()).found).toEqual([]);
  });

  it('never replace a resource pack with a shader of its project', async () => {
    const type = { contentType: 'resourcepack' } as const;
    // `loaders` is set by hand, since `given` would otherwise copy all loaders of the release into
    // the item.
    save([await given('golden-hour', 'r5.1', 'modrinth', { ...type, loaders: ['vanilla'] })]);
    expect(await check()).toMatchObject({ checked: 1, found: [] });
  });

  it.each(mixed)('of a resource pack are resource packs: $slug', async ({ slug }) => {
    save([await given(slug, '1', 'modrinth', { contentType: 'resourcepack' })]);
    // Version 3 is newer but no resource pack, so picking the newest version without looking at
    // its loaders would fail here.
    expect((await check()).found).toEqual([[slug, '2']]);
  });

  it('come from the item’s own project, even if another one has its file by now', async () => {
    const projectId = modrinthId('took-it-back');
    // The hash of the file belongs to Lanterns Everywhere, but the item names another project. An
    // update found by hash alone would switch the item to a different project.
    save([await given('lanterns-everywhere', '2.0.0', 'modrinth', { projectId })]);
    expect(await check()).toMatchObject({ checked: 1, errors: 0, found: [] });
  });

  it('stay known while a platform can not be asked', async () => {
    const lanterns = await given('lanterns-everywhere', '2.0.0', 'modrinth');
    const chainwork = await given('chainwork', '3.0.0', 'curseforge');
    save([lanterns, chainwork]);
    await check();
    // The path '/' covers every request to Modrinth, while CurseForge goes on answering.
    services.modrinth.trouble('/', { status: 404 });
    const both = [
      ['Chainwork', '3.1.1'],
      ['Lanterns Everywhere', '2.1.0'],
    ];
    // One platform counts as one error. Chainwork now comes first, although the manifest lists
    // Lanterns Everywhere before it.
    expect(await check()).toMatchObject({ errors: 1, found: both });
    // One that is switched off meanwhile is the same file.
    const filePath = `${lanterns.filePath}.disabled`;
    // The same item under its switched-off name must still get its remembered update, and that
    // update must carry the new path, as the cached result shows below.
    save([{ ...lanterns, filePath, enabled: false }, chainwork]);
    expect(await check()).toMatchObject({ errors: 1, found: both });
    expect((await updates.getCached(instance.id)).mods?.updates[1]?.mod).toMatchObject({
      filePath,
    });
    save([lanterns, chainwork]);
    expect(await cached()).toEqual(['Chainwork', 'Lanterns Everywhere']);
    services.curseforge.trouble('/', { status: 404 });
    // With both platforms failing, the check reports nothing, yet the stored updates must not be
    // replaced by that empty result.
    expect(await check()).toMatchObject({ errors: 2, found: [] });
    expect(await cached()).toHaveLength(2);

    // Meanwhile one of them was updated.
    services.curseforge.recover();
    // Modrinth still fails at this point, so a remembered update is all there could be. It was
    // found for another installed version and must be dropped.
    save([{ ...lanterns, versionId: 'another' }, chainwork]);
    await check();
    expect(await cached()).toEqual(['Chainwork']);
  });
});

it('mods that the instance can not load any more have no updates', async () => {
  save([await given('lanterns-everywhere', '2.0.0', 'modrinth')]);
  expect((await updates.check(instance.id, true)).updates).toHaveLength(1);
  // A vanilla instance loads no mods, so the update found a moment ago must vanish from the answer
  // and from the stored result.
  instance = { ...instance, gameType: 'vanilla' };
  expect((await updates.check(instance.id, true)).updates).toEqual([]);
  expect((await updates.getCached(instance.id)).mods?.updates).toEqual([]);
});

describe('updates of a modpack', () => {
  // By default this is version 1.1.0 from Modrinth, for which the catalogue has 1.2.0 as an
  // update. Tests change single fields to see what prevents or alters that result.
  const link = (more: Partial<ModpackLink> = {}): ModpackLink => ({
    status: 'linked',
    source: 'modrinth',
    projectId: modrinthId('lantern-road'),
    versionId: modrinthId('lantern-road', '1.1.0'),
    name: 'Lantern Road',
    versionNumber: '1.1.0',
    author: '',
    summary: '',
    installedAt: '',
    updatedAt: '',
    overrideFiles: [],
    ...more,
  });

  it('include its mods, which have no updates of their own while it is linked', async () => {
    const items = [
      await given('lanterns-everywhere', '2.0.0', 'modrinth', { origin: 'modpack' }),
      // The pack holds it itself; somebody has switched it off since.
      await given('chainwork', '3.0.0', 'modrinth', { filePath: 'mods/chain.jar.disabled' }),
    ];
    // The pack knows the file by its original name, while the item's path ends in '.disabled'. It
    // must be recognised all the same.
    const overrideFiles = ['mods/chain.jar'];
    save(items, link({ overrideFiles }));
    expect(await updates.check(instance.id)).toMatchObject({ checked: 0 });
    instance.allowModpackModUpdates = true;
    const ofPack = { mod: { origin: 'modpack' } };
    // The second item was saved with the origin 'user', but is reported as part of the pack
    // because `overrideFiles` lists it.
    expect(await updates.check(instance.id)).toMatchObject({
      checked: 2,
      updates: [ofPack, ofPack],
    });
    delete instance.allowModpackModUpdates;
    save(items, link({ overrideFiles, status: 'unlinked' }));
    expect(await updates.check(instance.id)).toMatchObject({ checked: 2 });
    expect(await updates.checkModpack(instance.id)).toBeNull();
  });

  it('leave out a mod that the player has replaced, which has updates of its own', async () => {
    const more = { gameVersions: ['1.20.4'] };
    const item = await given('lanterns-everywhere', '2.0.0', 'modrinth', more);
    // The path is listed as one of the pack's files, as in the test before, but this item has game
    // versions of its own and keeps the origin 'user'.
    save([item], link({ overrideFiles: [item.filePath] }));
    const update = { mod: { origin: 'user' } };
    expect(await updates.check(instance.id)).toMatchObject({ updates: [update] });
  });

  it('that came as a file are looked for on no platform', async () => {
    const projectId = String(curseforgeId('lantern-road'));
    const versionId = String(curseforgeId('lantern-road', '1.1.0'));
    save([], link({ source: 'curseforge', projectId, versionId }));
    expect(await updates.checkModpack(instance.id)).toMatchObject({ source: 'curseforge' });
    // Project and version are the same as before, so the source alone decides: `findNewerVersion`
    // returns before it asks a platform.
    save([], link({ source: 'tarnpack', projectId, versionId }));
    expect(await updates.checkModpack(instance.id)).toBeNull();
  });

  it('are newer than the installed version, and the check fails when the platform can’t be asked', async () => {
    save([], link());
    expect(await updates.checkModpack(instance.id)).toMatchObject({
      modpackName: 'Lantern Road',
      latestVersion: { versionNumber: '1.2.0' },
    });
    // The link was saved without a date, so the check took it from the installed version and wrote
    // it to the manifest.
    const { modpackLink } = loadContentManifest(instance.id);
    expect(modpackLink?.versionDatePublished).toBe('2023-12-22T12:00:00Z');

    services.modrinth.trouble('/', { status: 404 });
    // Without the forced refresh, answers from the first check could serve again and hide the
    // failure.
    await expect(updates.checkModpack(instance.id, true)).rejects.toThrow('http-4xx');
    // The error is thrown before the check saves anything, so the earlier find stays stored.
    expect((await updates.getCached(instance.id)).modpack?.update).toBeTruthy();
    services.modrinth.recover();
    // This date is later than that of 1.2.0, and a stored date takes precedence over the
    // platform's. The id differs from the installed one, but nothing is newer.
    save([], link({ versionDatePublished: '2024-02-01T12:00:00.000Z' }));
    expect(await updates.checkModpack(instance.id, true)).toBeNull();
  });

  it('are never for another loader than the instance has', async () => {
    save([], link());
    // The pack's versions are for another loader, so the filter leaves none and the check ends
    // before it compares dates.
    instance.gameType = 'forge';
    expect(await updates.checkModpack(instance.id)).toBeNull();
  });

  it('come from its own project, not from another one that has its id as a name by now', async () => {
    const projectId = 'lantern-road';
    // The link holds the project's slug instead of its id. The installed version can be found, and
    // the project id is taken from that.
    save([], link({ projectId }));
    expect(await updates.checkModpack(instance.id)).toMatchObject({
      projectId: modrinthId('lantern-road'),
    });
    const versionDatePublished = '2023-01-01T12:00:00Z';
    // Now the version can't be found, so the slug stays as the project id, and the returned
    // versions are dropped because theirs differs. The stored date is older than 1.2.0 and makes
    // sure that null doesn't come from a missing or later date.
    save([], link({ projectId, versionId: 'deleted', versionDatePublished }));
    expect(await updates.checkModpack(instance.id)).toBeNull();
  });

  it('bring back a reminder that the player has switched off, once there is a newer one', async () => {
    const isLocked = () => loadContentManifest(instance.id).modpackLink?.locked;
    save([], link());
    await updates.checkModpack(instance.id);
    save([], link({ locked: true }));
    // The first check has stored 1.2.0 already, so finding it again is no news and the reminder
    // stays off.
    await updates.checkModpack(instance.id);
    expect(isLocked()).toBe(true);
    // With 1.2.0 installed, the check finds no update. So the next one finds something new.
    save([], link({ versionId: modrinthId('lantern-road', '1.2.0'), locked: true }));
    await updates.checkModpack(instance.id);
    save([], link({ locked: true }));
    // The last stored check has no update, so 1.2.0 differs from what is known and the lock is
    // removed.
    await updates.checkModpack(instance.id);
    expect(isLocked()).toBe(false);
  });

  it('can be looked at before they are installed', async () => {
    save(
      [
        await given('lanterns-everywhere', '2.0.0', 'modrinth', { origin: 'modpack' }),
        await given('long-night', '1.3.0', 'modrinth', { origin: 'modpack' }),
        await given('railwright', '5.0.3', 'modrinth'),
        // The player's own, which the pack has too.
        await given('almanac', '9.0.0', 'modrinth'),
      ],
      link(),
    );
    // Railwright is the player's own and not in the pack, so it must not be listed as removed. The
    // Long Night came with the pack and is missing from its new version, so it is.
    const preview = await updates.previewModpack(instance.id);
    expect(preview?.diff).toMatchObject({
      added: [
        { name: 'Chainwork', newVersion: '3.1.1' },
        { name: 'Flint API' },
        { name: 'Quiet Steps' },
        { name: 'Paper Blocks' },
      ],
      updated: [{ name: 'Lanterns Everywhere', oldVersion: '2.0.0', newVersion: '2.1.0' }],
      removed: [{ name: 'The Long Night' }],
    });
    // The size, the end, the directory and the index. Real packs are too large to be downloaded for this.
    const parts = services.modrinth.requestsTo('/data/').map(({ headers }) => headers.range);
    // A complete download would send no `range` header and put undefined into the list, so this
    // also proves that the fallback wasn't used.
    expect(parts).toEqual(Array(4).fill(expect.stringMatching(/^bytes=\d+-\d+$/)));

    const source = 'curseforge';
    const ids = {
      projectId: String(curseforgeId('lantern-road')),
      versionId: String(curseforgeId('lantern-road', '1.1.0')),
    };
    // One of the pack's six files is installed this time, so the other five are additions. Above,
    // the same six were four additions, one update and the player's own Almanac.
    save(
      [await given('chainwork', '3.0.0', source, { origin: 'modpack' })],
      link({ source, ...ids }),
    );
    // The 1 limits this to a single answer. Reading by parts gets something that is no part and
    // fails, and the complete download after it works.
    services.curseforge.trouble('/files', { body: 'the whole, not a part' }, 1);
    const other = await updates.previewModpack(instance.id);
    expect(other?.diff).toMatchObject({ added: { length: 5 }, updated: [{ name: 'Chainwork' }] });
    // The names can't be fetched now, but the lists must keep their length. The check before the
    // preview isn't forced, so it can use earlier answers.
    services.curseforge.trouble('/v1/mods', { status: 404 });
    const nameless = await updates.previewModpack(instance.id);
    expect(nameless?.diff).toMatchObject({
      added: { length: 5 },
      updated: [{ name: 'Chainwork' }],
    });
    // This time both ways to the archive fail. The preview then has empty lists instead of
    // throwing.
    services.curseforge.trouble('/files', { status: 404 });
    expect((await updates.previewModpack(instance.id))?.diff.added).toEqual([]);
  });

  it('are installed over the old version', async () => {
    const requests: ModpackInstallRequest[] = [];
    // Takes the place of the real installation: it records what it is asked to install and answers
    // with the given result.
    const apply = (result: Partial<InstallResult>) =>
      getUpdateChecker().applyModpackUpdate(instance.id, async (request) => {
        requests.push(request);
        return result as InstallResult;
      });
    save([], link({ locked: true }));
    expect(await apply({ success: false, error: 'No room' })).toEqual({
      success: false,
      error: 'No room',
    });
    // A failed installation must leave the link as it was, including the reminder that is switched
    // off.
    expect(loadContentManifest(instance.id).modpackLink?.locked).toBe(true);
    // Fills the stored results, so that the nulls after the successful update show that they were
    // cleared.
    await updates.check(instance.id);
    expect(await apply({ success: true })).toEqual({ success: true });
    expect(await updates.getCached(instance.id)).toEqual({ mods: null, modpack: null });
    expect(loadContentManifest(instance.id).modpackLink?.locked).toBe(false);
    // The failed attempt recorded the first request, so index 1 is that of the successful one.
    expect(requests[1]).toMatchObject({
      mode: 'update',
      filename: 'Lantern Road 1.2.0.mrpack',
      versionId: modrinthId('lantern-road', '1.2.0'),
    });
    // That would make a new folder for an instance whose own was renamed: its worlds would seem lost.
    expect(requests[1]!.force).toBeFalsy();
    // Without a link there is nothing to update, so the result is a failure even though `install`
    // would report success.
    save([]);
    expect(await apply({ success: true })).toEqual({
      success: false,
      error: 'No update available',
    });
  });
});

it('compares the files of a pack by hash, project and name, in this order', () => {
  const item = (filename: string, projectId: string, sha1: string) =>
    ({ filename, projectId, versionId: 'old', fileHash: { sha1 } }) as ContentItem;
  // Each item stands for one outcome: same hash, same version of a project, new version, match by
  // name, and no match at all.
  const current = [
    item('same.jar', 'a', 'AA'),
    item('kept.jar', 'b', 'bb'),
    item('newer.jar', 'c', 'cc'),
    item('own.jar.disabled', '', 'dd'),
    item('gone.jar', 'e', 'ee'),
  ];
  // The first file matches by hash despite 'AA' and 'aa', although its project differs, so it is
  // unchanged. The second has the installed version of project b, the third a new version of c.
  // 'OWN.jar' finds the switched-off file by name, which doesn't prove equal content, so it counts
  // as updated.
  const diff = diffModpackFiles(current, [
    { sha1: 'aa', projectId: 'x', versionId: 'y' },
    { projectId: 'b', versionId: 'old' },
    { projectId: 'c', versionId: 'new' },
    { filename: 'OWN.jar' },
    { filename: 'new.jar' },
  ]);
  expect(diff.added).toEqual([{ filename: 'new.jar' }]);
  expect(diff.updated.map(({ item: { filename } }) => filename)).toEqual([
    'newer.jar',
    'own.jar.disabled',
  ]);
  expect(diff.removed.map(({ filename }) => filename)).toEqual(['gone.jar']);
});
