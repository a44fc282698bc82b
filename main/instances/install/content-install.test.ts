import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { ContentPlatform, ContentType } from '../../../bridge/records/content.ts';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { Installations } from '../../../tests/installations.ts';
import { modrinthId } from '../../../tests/services/catalogue/catalogue.ts';
import { until } from '../../../tests/until.ts';
import { getContentManager } from '../../content/manager/content-manager.ts';
import {
  loadContentManifest,
  saveContentManifest,
} from '../../content/manager/content-manifest.ts';
import { getCurseforgeClient } from '../../content/platforms/curseforge-client.ts';
import { getModrinthClient } from '../../content/platforms/modrinth-client.ts';
import { loadUpdateCheckCache } from '../../content/updates/update-cache.ts';
import { getUpdateChecker } from '../../content/updates/update-checker.ts';
import { INSTANCES_DIR } from '../../core/paths.ts';
import { appSettings } from '../../core/settings.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';

let installations: Installations;
let services: Installations['services'];
let api: Installations['api'];
let ends: Installations['ends'];
let id: string;

beforeAll(async () => {
  installations = await Installations.start();
  // The tests keep this very array, so they empty it through its length. A new array in its place
  // would no longer receive the ends.
  ({ services, api, ends } = installations);
  appSettings.curseforgeApiKey = services.curseforge.apiKey;
});
afterAll(() => services.stop());
beforeEach(async () => {
  await installations.reset();
  const { versions } = await getVersionCache().getModdedManifest('fabric');
  id = await installations.create(
    'Test',
    versions.find(({ minecraft }) => minecraft === '1.20.4')!,
  );
});

/** An older version of a project, as a page asks for it. */
async function requestFor(
  query: string,
  contentType: ContentType = 'mod',
  source: ContentPlatform = 'modrinth',
): Promise<ModpackInstallRequest> {
  const client = source === 'modrinth' ? getModrinthClient() : getCurseforgeClient();
  const [project] = (await client.search({ type: contentType, query })).hits;
  const versions = await client.getVersions(project!.id, { gameVersions: ['1.20.4'] });
  // The last version is an older one, such as 2.0.0 of Lanterns Everywhere while 2.1.0 exists. The
  // update tests need that gap to find anything.
  return {
    instanceId: id,
    filename: '',
    projectId: project!.id,
    versionId: versions.at(-1)!.id,
    source,
    projectName: project!.name,
    contentType,
  };
}

const start = async (...wanted: Parameters<typeof requestFor>) =>
  api.installation.start(await requestFor(...wanted));

it('installs single files one after the other, once the instance is there', async () => {
  const installing = Promise.all([
    start('lanterns'),
    start('chainwork'),
    start('paper', 'resourcepack'),
  ]);
  // Three files and the instance itself, whose installation hasn't ended yet. The files have to
  // wait for it, since they go into its folder.
  await until(() => expect(installations.installer.getAllJobs()).toHaveLength(4));
  expect(installations.installer.isInstalling(id)).toBe(true);
  expect(await installing).toMatchObject([{ success: true }, { success: true }, { success: true }]);
  // One end for the instance and one for each of the three files.
  expect(ends).toEqual([id, id, id, id]);
  const paths = getContentManager()
    .getManifest(id)
    .content.map(({ filePath }) => filePath);
  expect(paths).toContainEqual(expect.stringMatching(/^resourcepacks\/paper/));
  // What the manifest lists must also be on disk, under the path that it gives.
  expect(paths.every((file) => existsSync(path.join(INSTANCES_DIR, id, file)))).toBe(true);
  expect(installations.installer.getAllJobs()).toEqual([]);
});

it('installs a mod without the dependencies that the player has left out', async () => {
  await installations.ended(id);
  const request = await requestFor('lanterns');
  // An empty list means that nothing else is wanted. Without the field, the dependencies would be
  // looked up, and the mod would bring Chainwork along.
  expect(await api.installation.start({ ...request, dependencies: [] })).toMatchObject({
    success: true,
  });
  const names = () =>
    getContentManager()
      .getManifest(id)
      .content.map(({ name }) => name);
  expect(names()).toEqual(['Lanterns Everywhere']);
});

it('announces the first data pack of an instance, but no later version of it', async () => {
  await installations.ended(id);
  const told: (true | undefined)[] = [];
  api.installation.onComplete(({ isFirstDataPack }) => void told.push(isFirstDataPack));
  await start('chainwork');
  const request = await requestFor('fair weather', 'datapack');
  await api.installation.start(request);
  const versions = await getModrinthClient().getVersions(request.projectId);
  // Inside this callback, id is that of a version and hides the instance's id.
  const newer = versions.find(({ id }) => id !== request.versionId)!;
  expect(await api.installation.start({ ...request, versionId: newer.id })).toMatchObject({
    success: true,
  });
  // The mod is no data pack, the first version of "fair weather" is the first one, and for its
  // newer version the manifest already holds a data pack.
  expect(told).toEqual([undefined, true, undefined]);
});

it('says why a file can not be installed', async () => {
  await installations.ended(id);
  expect(await start('chainwork')).toMatchObject({ success: true });
  // Drops the success of the first Chainwork, so that the list below holds just the four failures.
  ends.length = 0;
  // Chainwork is there from Modrinth already, and the same mod from CurseForge would be a second
  // copy.
  expect(await start('chainwork', 'mod', 'curseforge')).toMatchObject({
    error: 'This content is already installed from another source',
  });
  expect(await start('gilded compass', 'mod', 'curseforge')).toMatchObject({ success: false });
  const request = await requestFor('lanterns');
  // Each round spoils one field of a request that is otherwise good, so the error can only come
  // from that field.
  for (const [changes, error] of [
    [{ instanceId: 'gone' }, 'Cannot install mod: no instance found with id gone'],
    [{ versionId: 'gone' }, 'Version not found: gone'],
  ] as const) {
    expect(await api.installation.start({ ...request, ...changes })).toMatchObject({ error });
  }
  // In the order of the attempts: the duplicate, the file that has to be downloaded by hand, the
  // missing instance and the missing version.
  expect(ends).toMatchObject([
    { kind: 'content', installFailure: { reason: 'duplicate_source' } },
    { installFailure: { reason: 'manual_download', detail: 'Gilded Compass' } },
    { instanceId: 'gone' },
    { instanceId: id },
  ]);
});

it('updates mods, and leaves switched-off ones off', async () => {
  await installations.ended(id);
  for (const query of ['chainwork', 'lanterns']) {
    expect(await start(query)).toMatchObject({ success: true });
  }
  const content = getContentManager();
  const modsNow = (): string[] =>
    content
      .getManifest(id)
      .content.map(({ filePath }) => filePath)
      .filter((file) => /chainwork|lanterns/.test(file))
      .sort();
  // Switching a mod off adds ".disabled" to its file name, which is how the paths below show the
  // state.
  await content.toggleContent(
    id,
    content.getManifest(id).content.find(({ name }) => name === 'Chainwork')!,
  );
  const before = modsNow();
  expect(before).toEqual([
    'mods/chainwork-3.0.0.jar.disabled',
    'mods/lanterns-everywhere-2.0.0.jar',
  ]);
  const { updates } = await getUpdateChecker().checkModUpdates(id, { forceRefresh: true });
  expect(updates).toHaveLength(2);

  // Every file download now fails, while the lookups of projects and versions still work.
  services.modrinth.trouble('/data', { status: 404 });
  ends.length = 0;
  const apply = () => api.content.updates.apply(id, updates);
  expect(await apply()).toEqual({ applied: 0, failed: 2 });
  const installFailure = { reason: 'http', status: 404, retryable: false };
  // Two updates failed, but they share one job, so there is a single end, which carries the first
  // failure.
  expect(ends).toMatchObject([
    { kind: 'mod-update', error: 'HTTP 404: Not Found', installFailure },
  ]);
  // A failed download must leave the old files where they were, including the one that is switched
  // off.
  expect(modsNow()).toEqual(before);

  services.modrinth.recover();
  // The same list of updates is applied again, as the failed attempt changed nothing.
  expect(await apply()).toEqual({ applied: 2, failed: 0 });
  expect(ends[1]).toBe(id);
  expect(modsNow()).toEqual([
    'mods/chainwork-3.1.1.jar.disabled',
    'mods/lanterns-everywhere-2.1.0.jar',
  ]);
});

it('leaves a switched-off mod off during its update, unless the player switches it on meanwhile', async () => {
  await installations.ended(id);
  await api.installation.start({ ...(await requestFor('lanterns')), dependencies: [] });
  const content = getContentManager();
  const lanterns = () => content.getManifest(id).content[0]!;
  await content.toggleContent(id, lanterns());
  const { updates } = await getUpdateChecker().checkModUpdates(id, { forceRefresh: true });
  const arrival = Promise.withResolvers<void>();
  // Lanterns Everywhere needs Chainwork, which isn't installed here. Holding back just that
  // download stops the update after the mod's own file has arrived.
  const needed = `/data/${modrinthId('chainwork')}`;
  services.modrinth.trouble(needed, { until: arrival.promise });
  const updating = api.content.updates.apply(id, updates);
  await until(() => expect(services.modrinth.requestsTo(needed)).toHaveLength(1));
  // The new version is in the manifest by now, still switched off, although the job goes on.
  expect(lanterns()).toMatchObject({ versionNumber: '2.1.0', enabled: false });
  // The player's choice comes in the middle of the job. Its end must not set the mod back to the
  // state in which the update found it.
  await content.toggleContent(id, lanterns());
  arrival.resolve();
  expect(await updating).toEqual({ applied: 1, failed: 0 });
  expect(lanterns()).toMatchObject({ versionNumber: '2.1.0', enabled: true });
});

it('does not bring back what was deleted before its update began', async () => {
  await installations.ended(id);
  expect(await start('lanterns')).toMatchObject({ success: true });
  const { updates } = await getUpdateChecker().checkModUpdates(id, { forceRefresh: true });
  const { mod } = updates.find(({ mod }) => mod.name === 'Lanterns Everywhere')!;
  const manifest = loadContentManifest(id);
  // A copy of the same project in a subfolder. It must neither count as the installed mod nor be
  // touched by the update.
  const copy = { ...mod, filePath: `mods/old/${mod.filename}` };
  mkdirSync(path.join(INSTANCES_DIR, id, 'mods/old'));
  writeFileSync(path.join(INSTANCES_DIR, id, copy.filePath), 'kept');
  saveContentManifest(id, { ...manifest, content: [...manifest.content, copy] });
  const arrival = Promise.withResolvers<void>();
  services.modrinth.trouble('/data', { until: arrival.promise });
  const installing = api.installation.start(await requestFor('chainwork'));
  // Queues behind the held-back installation of the same instance, so the removal below happens
  // before the update begins.
  const updating = api.content.updates.apply(id, updates);
  expect(await getContentManager().removeContent(id, mod)).toEqual({ success: true });
  arrival.resolve();
  expect(await installing).toMatchObject({ success: true });
  // An update whose mod is gone is skipped and doesn't count as failed.
  expect(await updating).toMatchObject({ failed: 0 });
  const left = loadContentManifest(id).content.filter(({ name }) => name === mod.name);
  expect(left.map(({ filePath }) => filePath)).toEqual([copy.filePath]);
});

it('keeps the mod in use when an older copy beside it is brought to the same version', async () => {
  await installations.ended(id);
  expect(await start('lanterns')).toMatchObject({ success: true });
  const manifest = loadContentManifest(id);
  const inUse = manifest.content.find(({ name }) => name === 'Lanterns Everywhere')!;
  const filePath = 'mods/spare.jar.disabled';
  const spare = { ...inUse, filePath, versionId: 'older', enabled: false };
  writeFileSync(path.join(INSTANCES_DIR, id, filePath), 'older');
  // The spare copy comes first in the list, so a search by project alone would find it before the
  // mod in use.
  saveContentManifest(id, { ...manifest, content: [spare, ...manifest.content] });

  const { updates } = await getUpdateChecker().checkModUpdates(id, { forceRefresh: true });
  expect(updates.map(({ mod }) => mod.filePath)).not.toContain(filePath);
  // The version that is in use already, not the newest. The checker offers no update for the spare
  // copy, so one is put together by hand.
  const latestVersion = (await getModrinthClient().findVersion(inUse.versionId))!;
  const update = { mod: spare, latestVersion, source: 'modrinth', contentType: 'mod' } as const;
  expect(await api.content.updates.apply(id, [update])).toEqual({ applied: 1, failed: 0 });
  const lanterns = loadContentManifest(id).content.filter(({ name }) => name === inUse.name);
  // Both now have the same version, and ".disabled" keeps their paths apart. The enabled one must
  // neither be replaced nor switched off.
  expect(lanterns).toMatchObject([
    { filePath: `${inUse.filePath}.disabled`, versionId: inUse.versionId, enabled: false },
    { filePath: inUse.filePath, enabled: true },
  ]);
});

it('forgets the updates for a game version that the player has left', async () => {
  await installations.ended(id);
  expect(await start('lanterns')).toMatchObject({ success: true });
  await getUpdateChecker().checkModUpdates(id);
  expect(loadUpdateCheckCache(id).mods?.updates).toHaveLength(1);
  const { versions } = await getVersionCache().getModdedManifest('fabric');
  const versionEntry = versions.find(({ minecraft }) => minecraft === '1.20.1')!;
  // The updates found were for 1.20.4, so changing to 1.20.1 has to empty the cache instead of
  // offering them again.
  await installations.instances.changeInstanceVersion(id, { versionEntry });
  expect(loadUpdateCheckCache(id).mods).toBeNull();
});

it('stops updates when they are cancelled', async () => {
  await installations.ended(id);
  expect(await start('lanterns')).toMatchObject({ success: true });
  const { updates } = await getUpdateChecker().checkModUpdates(id, { forceRefresh: true });
  services.modrinth.trouble('/data', 'hang');
  ends.length = 0;
  // The list is doubled so that something is left to do after the update that hangs.
  const applying = api.content.updates.apply(id, [...updates, ...updates]);
  // Cancels only once the download of the new version has been asked for, so the abort hits a
  // running update and not a waiting job.
  await until(() => expect(services.modrinth.requestsTo('/data').at(-1)?.path).toContain('2.1.0'));
  expect(await api.installation.cancel(id)).toBe(true);
  // The interrupted update counts as failed. The one after it is not begun and is in neither
  // number.
  expect(await applying).toEqual({ applied: 0, failed: 1 });
  expect(ends).toMatchObject([{ installFailure: { reason: 'cancelled' } }]);
});
