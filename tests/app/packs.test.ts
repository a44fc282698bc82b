/*
 * Installs one modpack in two ways, from a content platform and from a file on disk, and plays it
 * after each. `findPack` serves both tests: the first sends its request as it is and then updates
 * the pack, the second uses just the address and the file name to fetch the file itself, and later
 * repairs the instance. Mod file names are the evidence for what each step did.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ModpackInstallRequest } from '../../bridge/records/installation.ts';
import { startServices, type Services } from '../services/all.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;

beforeAll(async () => {
  services = await startServices();
  program = await Program.startForPlay(services);
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

const modsOf = (id: string): string[] => readdirSync(program.inInstance(id, 'mods')).sort();

/**
 * The game's script has to be in place before the launch. It prints one line and ends by itself,
 * so nobody needs to stop the game.
 */
async function play(id: string): Promise<void> {
  writeFileSync(program.inInstance(id, 'tiny-game.json'), '{ "lines": ["Hello"] }');
  expect(await program.api((api, id: string) => api.game.launch(id), id)).toEqual({
    success: true,
  });
  await program.untilGame(id, 'stopped');
}

/** The oldest version of a pack, as its card asks for it. */
function findPack(): Promise<ModpackInstallRequest> {
  return program.api(async (api) => {
    const { modrinth } = api.content;
    const [project] = (await modrinth.search({ type: 'modpack', query: 'lantern road' })).hits;
    // Takes the last version in the list, the oldest, which leaves the first test something newer
    // to update to.
    const version = (await modrinth.getVersions(project!.id)).at(-1)!;
    const [file] = version.files;
    return {
      instanceId: await api.instances.allocateId(project!.name),
      downloadUrl: file!.url!,
      filename: file!.filename,
      projectName: project!.name,
      projectId: project!.id,
      versionId: version.id,
      source: 'modrinth',
      contentType: 'modpack',
      iconUrl: project!.iconUrl!,
    };
  });
}

test('a modpack is installed, updated and played', async () => {
  const request = await findPack();
  const { instanceId: id } = request;
  const start = (wanted: ModpackInstallRequest) =>
    program.api((api, wanted: ModpackInstallRequest) => api.installation.start(wanted), wanted);
  expect(await start(request)).toMatchObject({ success: true });
  expect(modsOf(id)).toContain('long-night-1.3.0.jar');
  const record = await program.api((api, id: string) => api.instances.get(id), id);
  expect(record).toMatchObject({ icon: expect.stringContaining('://icons/lantern-road/') });

  const applied = await program.api((api, id: string) => api.content.updates.applyModpack(id), id);
  expect(applied).toEqual({ success: true });
  expect(modsOf(id)).toContain('almanac-9.0.0.jar');
  // An update has to remove what the new version no longer brings, not just add files: the old jar
  // goes and `almanac-9.0.0.jar` comes.
  expect(modsOf(id)).not.toContain('long-night-1.3.0.jar');
  await play(id);
});

test('a modpack from a file is played, and repaired when its files are lost', async () => {
  const { downloadUrl, filename } = await findPack();
  const filePath = path.join(program.home, filename);
  // The test downloads the file itself, so the launcher gets nothing but a path, as with a file
  // from a friend.
  writeFileSync(filePath, Buffer.from(await (await fetch(downloadUrl!)).arrayBuffer()));
  const id = await program.api(async (api, filePath: string) => {
    // Both listeners are set before the import starts. An error rejects the promise, so a failed
    // installation ends the test with its message instead of a timeout.
    const ended = new Promise<void>((resolve, reject) => {
      api.installation.onComplete(() => resolve());
      api.installation.onError(({ error }) => reject(new Error(error)));
    });
    const wanted = { filePath, instanceName: 'From a friend' };
    const { instanceId } = await api.installation.importFromFile(wanted);
    await ended;
    return instanceId;
  }, filePath);
  expect(id).toBe('from-a-friend');
  await play(id);

  // Remembers the names before the whole folder is deleted. The repair must bring back exactly
  // these; their contents aren't compared.
  const mods = modsOf(id);
  rmSync(program.inInstance(id, 'mods'), { recursive: true });
  const repaired = await program.api((api, id: string) => api.game.repair(id), id);
  expect(repaired).toMatchObject({ success: true });
  expect(modsOf(id)).toEqual(mods);
});
