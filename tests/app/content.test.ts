/*
 * Drives the launcher's API in a running program to install mods, packs, shaders and worlds from
 * two platforms, then compares its answers with the files on disk. Both tests share one set of
 * services and one program, so each makes an instance of its own. `createInstance` prepares the
 * target, `install` goes from search to installation, and `filesOf` reads what arrived. Functions
 * handed to `program.api` get outside values such as ids as arguments instead of capturing them.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Api } from '../../bridge/api.ts';
import type { ContentItem, ContentPlatform, ContentType } from '../../bridge/records/content.ts';
import { startServices, type Services } from '../services/all.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  // Both tests turn to CurseForge at some point, so its key is set once here, after the instances
  // are initialized.
  await program.api(async (api, key: string) => {
    await api.instances.initialize();
    await api.content.curseforge.setApiKey(key);
  }, services.curseforge.apiKey);
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

/** A new instance for Fabric, with its game installed; returns its id. */
function createInstance(name: string): Promise<string> {
  return program.api(async (api, name: string) => {
    // The listener is registered before `create`, so a quick installation can't end unnoticed. It
    // is awaited only after the check for success, so a refused creation throws at once instead of
    // waiting for an end. The promise isn't tied to an instance id, so calls must run one after
    // another.
    const ended = new Promise((resolve) => api.installation.onComplete(resolve));
    const { versions } = await api.versions.getModded('fabric');
    const versionEntry = versions.find(({ minecraft }) => minecraft === '1.20.4')!;
    const result = await api.instances.create({ name, versionEntry });
    if (!result.success) throw new Error(result.error);
    await ended;
    return result.instance.id;
  }, name);
}

/** As a player does it: searches, takes the version with the number, and installs it. */
function install(
  instanceId: string,
  query: string,
  wanted: { number: string; type: ContentType; platform?: ContentPlatform },
) {
  // The default platform stands before the spread, so one given in `wanted` wins: `{ number:
  // '4.1', type: 'resourcepack' }` goes to Modrinth, while the world below goes to CurseForge.
  return program.api(
    async (api, id: string, query: string, { number, type, platform }: Wanted) => {
      const client = api.content[platform];
      const { hits } = await client.search({ query, type });
      // The first hit is taken without a look at its name, so a query must put the wanted project
      // on top.
      const [project, versions] = await Promise.all([
        client.getProject(hits[0]!.id),
        client.getVersions(hits[0]!.id),
      ]);
      // Numbers must match exactly. The `!` checks nothing at run time, so a mistyped number would
      // reach `installContent` as undefined.
      const version = versions.find(({ versionNumber }) => versionNumber === number)!;
      const options = { contentType: type };
      return api.content.manifest.installContent(id, version, project!, options);
    },
    instanceId,
    query,
    { platform: 'modrinth', ...wanted },
  );
}

interface Wanted {
  number: string;
  type: ContentType;
  platform: ContentPlatform;
}

/**
 * `readdirSync` promises no order, hence the sort; expected lists have to be in alphabetical order
 * too. A missing folder throws instead of giving an empty list.
 */
function filesOf(id: string, folder: string): string[] {
  return readdirSync(program.inInstance(id, folder)).sort();
}

// The steps build on each other: each one starts from the files that the step before left in the
// instance.
test('content is found, installed, kept up to date, switched, repaired and copied', async () => {
  const id = await createInstance('Lanterns');
  const mod = { number: '2.0.0', type: 'mod' } as const;
  expect(await install(id, 'lanterns everywhere', mod)).toMatchObject({
    success: true,
    dependenciesInstalled: [{ name: 'Chainwork' }, { name: 'Flint API' }],
  });
  // Installing another version of the same project is an update: the list below has 2.1.0 but no
  // 2.0.0, and each dependency just once.
  await install(id, 'lanterns everywhere', { ...mod, number: '2.1.0' });
  const mods = ['chainwork-3.1.1.jar', 'flint-api-0.96.4.jar', 'lanterns-everywhere-2.1.0.jar'];
  expect(filesOf(id, 'mods')).toEqual(mods);
  // Flint API 0.96.4 already came from Modrinth as a dependency, so the same mod from CurseForge
  // has to be refused.
  const fromElsewhere = { number: '0.96.4', type: 'mod', platform: 'curseforge' } as const;
  expect(await install(id, 'flint api', fromElsewhere)).toMatchObject({
    errorCode: 'duplicate_source',
  });

  // Read while all three mods are enabled and whole. `content` is used again for the copy at the
  // end, and `filePath` of its first entry for the damage.
  const { content } = await program.api((api, id: string) => api.content.manifest.get(id), id);
  const [lanterns] = content;
  const toggle = () =>
    program.api(
      (api, id: string, project: string) => api.content.mods.toggle(id, project, 'modrinth'),
      id,
      lanterns!.projectId,
    );
  expect(await toggle()).toEqual({ success: true });
  expect(filesOf(id, 'mods')).toContain('lanterns-everywhere-2.1.0.jar.disabled');
  // The second switch must give the jar its old name back, because the damage below is done at the
  // path recorded before switching. With the name still ending in `.disabled`, the write would
  // make a new file beside it.
  expect(await toggle()).toEqual({ success: true });

  const damaged = program.inInstance(id, lanterns!.filePath);
  writeFileSync(damaged, 'half a jar');
  // `Api` is written out because the function is declared apart from the call, where its parameter
  // can't be inferred. Of the three jars one was overwritten, hence two healthy and one repaired.
  const repair = (api: Api, id: string) => api.content.manifest.verifyAndRepair(id);
  expect(await program.api(repair, id)).toMatchObject({ success: true, healthy: 2, repaired: 1 });

  // This time the jar is missing instead of broken, and the repair goes through the whole game's
  // repair, which reports the content as one part of its result.
  rmSync(damaged);
  const repairAll = await program.api((api, id: string) => api.game.repair(id), id);
  expect(repairAll).toMatchObject({ success: true, contentRepairResult: { repaired: 1 } });

  const other = await createInstance('Copy');
  // Copies the three entries read earlier, so it also needs the jar that the last repair brought
  // back.
  const copied = await program.api(
    (api, from: string, to: string, items: ContentItem[]) =>
      api.content.bulk.copyToInstance(from, to, items),
    id,
    other,
    content,
  );
  expect(copied).toEqual({ ok: 3, failed: [], skipped: [] });
  expect(filesOf(other, 'mods')).toEqual(mods);
});

// Each kind of content has a folder of its own. The first three are checked by file name, the
// world by the level name that the launcher lists for it.
test('packs, shaders and worlds go where the game looks for them', async () => {
  const id = await createInstance('Packs');
  const results = [
    await install(id, 'paper blocks', { number: '4.1', type: 'resourcepack' }),
    await install(id, 'golden hour', { number: 'r5.2', type: 'shader' }),
    await install(id, 'fair weather', { number: '3.0', type: 'datapack' }),
    await install(id, 'library', { number: '1.1', type: 'world', platform: 'curseforge' }),
  ];
  expect(results.map(({ success }) => success)).toEqual([true, true, true, true]);
  expect(filesOf(id, 'resourcepacks')).toEqual(['paper-blocks-4.1.zip']);
  expect(filesOf(id, 'shaderpacks')).toEqual(['golden-hour-r5.2.zip']);
  expect(filesOf(id, 'datapacks')).toEqual(['fair-weather-3.0.zip']);
  const worlds = await program.api((api, id: string) => api.content.worlds.listForInstance(id), id);
  expect(worlds).toMatchObject([{ levelName: 'The Sunken Library' }]);
});
