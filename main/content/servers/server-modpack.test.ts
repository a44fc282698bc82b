/*
 * Runs installServerModpack with the platform clients pointed at test services. The services are
 * started once for all tests, while the tools, their cache and the list of install requests are
 * made anew before each test. Nothing is really installed: the tests compare the recorded requests
 * and the returned answers.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { startContentPlatforms } from '../../../tests/services/content-platforms.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { CurseforgeClient } from '../platforms/curseforge-client.ts';
import { ModrinthClient } from '../platforms/modrinth-client.ts';
import { TtlCache } from '../platforms/response-cache.ts';
import { installServerModpack, type ServerModpackTools } from './server-modpack.ts';

let services: Awaited<ReturnType<typeof startContentPlatforms>>;
let installed: ModpackInstallRequest[];
let tools: ServerModpackTools;

beforeAll(async () => void (services = await startContentPlatforms()));
afterAll(() => Promise.all(Object.values(services).map((service) => service.stop())));
beforeEach(() => {
  const { modrinth, curseforge } = services;
  replaceEndpoints({ ...modrinth.endpoints, ...curseforge.endpoints });
  modrinth.recover();
  installed = [];
  const cache = new TtlCache();
  tools = {
    platforms: {
      modrinth: new ModrinthClient(cache),
      curseforge: new CurseforgeClient(cache, () => curseforge.apiKey),
    },
    // Derived from the name, so a test can tell the id in advance.
    allocateInstanceId: (name) => `id of ${name}`,
    // The push happens during the call itself, so the request is already in the list when
    // installServerModpack returns without waiting.
    installModpack: async (request) => void installed.push(request),
  };
});

/** The first modpack of a platform, and its versions, the newest first. */
async function aModpack(platform: 'modrinth' | 'curseforge') {
  const client = tools.platforms[platform];
  const [project] = (await client.search({ type: 'modpack', query: '' })).hits;
  const versions = await client.getVersions(project!.id);
  versions.sort((a, b) => Date.parse(b.datePublished) - Date.parse(a.datePublished));
  return { project: project!, versions };
}

test.each(['modrinth', 'curseforge'] as const)('a pack from %s is installed', async (platform) => {
  const { project, versions } = await aModpack(platform);
  // Asking for the oldest version tells a named version apart from the fallback, which is the
  // newest.
  const oldest = versions.at(-1)!;
  const request = { platform, projectId: project.id };
  const answer = { instanceId: `id of ${project.name}`, reason: null, message: null };
  expect(await installServerModpack({ ...request, versionId: oldest.id }, tools)).toEqual(answer);
  // A version that is gone, and none at all.
  expect(await installServerModpack({ ...request, versionId: '404' }, tools)).toEqual(answer);
  expect(await installServerModpack(request, tools)).toEqual(answer);
  const newest = versions[0]!.id;
  // One request for each call above: the named version, then the newest for the unknown id and the
  // newest for no id.
  expect(installed.map(({ versionId }) => versionId)).toEqual([oldest.id, newest, newest]);
  expect(installed[0]).toMatchObject({
    downloadUrl: oldest.files[0]!.url,
    filename: oldest.files[0]!.filename,
    source: platform,
    projectName: project.name,
  });
});

test('another modpack never takes the place of a deleted one', async () => {
  const { project, versions } = await aModpack('modrinth');
  // Modrinth also finds a project by its slug, which may equal the id of the deleted one.
  const request = { platform: 'modrinth', projectId: project.slug } as const;
  // No id, an unknown id and an existing id take different paths, but none may end in an
  // installation: the versions carry the project's real id, which is not the requested slug.
  for (const versionId of [undefined, 'gone', versions[0]!.id]) {
    const answer = await installServerModpack({ ...request, versionId }, tools);
    expect(answer).toMatchObject({ instanceId: null, reason: 'version-unavailable' });
  }
  expect(installed).toEqual([]);
});

test('a modpack that can’t be downloaded makes no instance', async () => {
  const { hits } = await tools.platforms.curseforge.search({ query: 'gilded compass' });
  const closed = { platform: 'curseforge', projectId: hits[0]!.id } as const;
  // A version is found here, but it has no main file with a URL; otherwise the reason would be
  // another one.
  expect(await installServerModpack(closed, tools)).toMatchObject({ reason: 'no-download' });
  services.modrinth.trouble('/v', { status: 404 });
  const gone = { platform: 'modrinth', projectId: 'gone', versionId: 'gone', name: 'X' } as const;
  // A lookup that fails with an error is told apart from a version that is merely absent, which
  // would give version-unavailable.
  expect(await installServerModpack(gone, tools)).toMatchObject({ reason: 'fetch-failed' });
  expect(installed).toEqual([]);
});
