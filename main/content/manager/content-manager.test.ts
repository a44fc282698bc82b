import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type {
  ContentItem,
  ContentPlatform,
  ContentType,
  ModpackLink,
  Project,
  ProjectDependency,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { openWorld } from '../../../tests/open-world.ts';
import { openPage } from '../../../tests/page.ts';
import { startServices, type Services } from '../../../tests/services/all.ts';
import { zip } from '../../../tests/services/archives.ts';
import { until } from '../../../tests/until.ts';
import { toForwardSlashes } from '../../base/files/safe-paths.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { setCurseforgeApiKey } from '../../core/curseforge-key.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { withWorldsLock } from '../../core/instance-lock.ts';
import {
  provideGames,
  provideInstallations,
  provideInstances,
  type Instances,
} from '../../core/registry.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { getCurseforgeClient } from '../platforms/curseforge-client.ts';
import { getModrinthClient } from '../platforms/modrinth-client.ts';
import { getApiResponseCache } from '../platforms/response-cache.ts';
import { getContentManager } from './content-manager.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';
import { registerManagerRequests } from './requests.ts';

let services: Services;
let content: Api['content'];
let root: string;
let instances: Record<string, Partial<InstanceRecord>>;
let running: string[];
let installing: string[];

beforeAll(async () => {
  services = await startServices();
  replaceEndpoints(services.endpoints);
  setCurseforgeApiKey(services.curseforge.apiKey);
  const registry: Partial<Instances> = {
    getInstance: (id) =>
      instances[id]
        ? ({ id, directory: path.join(root, id), ...instances[id] } as InstanceRecord)
        : null,
    getGameVersion: async (id) => instances[id]?.minecraftVersion ?? null,
    updateInstance: (id, patch) => Object.assign(instances[id]!, patch) as InstanceRecord,
    getManifestPath: (id) => path.join(root, `${id}.json`),
    ensureManifestsDirectory: () => root,
  };
  provideInstances(() => registry as Instances);
  provideGames(() => gamesThatRun(() => running));
  provideInstallations(() => ({
    isInstalling: (id) => installing.includes(id),
    getAllJobs: () => [],
  }));
  content = openPage(new RecordingPlatform()).content;
  registerManagerRequests();
});
afterAll(() => services.stop());

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'content-manager-'));
  running = [];
  installing = [];
  instances = {
    fabric: { gameType: 'fabric', minecraftVersion: '1.20.4' },
    other: { gameType: 'fabric', minecraftVersion: '1.20.4' },
    quilt: { gameType: 'quilt', minecraftVersion: '1.20.4' },
    vanilla: { gameType: 'vanilla', minecraftVersion: '1.20.4' },
  };
  for (const service of [services.modrinth, services.curseforge]) service.recover();
  getApiResponseCache().clear();
  return () => rmSync(root, { recursive: true });
});

interface Found {
  project: Project;
  version: ProjectVersion;
}

async function find(
  slug: string,
  number: string,
  platform: ContentPlatform = 'modrinth',
): Promise<Found> {
  const client = platform === 'modrinth' ? getModrinthClient() : getCurseforgeClient();
  const { hits } = await client.search({ query: slug.replaceAll('-', ' '), limit: 50 });
  const project = (await client.getProject(hits.find((hit) => hit.slug === slug)!.id))!;
  const versions = await client.getVersions(project.id);
  return { project, version: versions.find(({ versionNumber }) => versionNumber === number)! };
}

async function install(
  id: string,
  [slug, number, platform]: [slug: string, number: string, platform?: ContentPlatform],
  options: { contentType?: ContentType; filePath?: string; installDependencies?: boolean } = {},
) {
  const { project, version } = await find(slug, number, platform);
  return content.manifest.installContent(id, version, project, options);
}

/** A world that only CurseForge has, in the versions 1.0 and 1.1. */
const WORLD = 'the-sunken-library';

/** Installs what a test needs to be there. */
async function given(id: string, ...what: [slug: string, number: string, type?: ContentType]) {
  const [slug, number, contentType = 'mod'] = what;
  const platform = slug === WORLD ? 'curseforge' : 'modrinth';
  const options = { contentType, installDependencies: false };
  const result = await install(id, [slug, number, platform], options);
  if (!result.success) throw new Error(result.error);
  return result.item;
}

function filesOf(id: string): string[] {
  const folder = path.join(root, id);
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)))
    .map(toForwardSlashes)
    .sort();
}

function entriesOf(id: string): string[] {
  return loadContentManifest(id).content.map(({ filePath }) => filePath);
}

/** Removes the hashes, as other launchers may list their content without them. */
function forgetHashes(id: string): void {
  const manifest = loadContentManifest(id);
  for (const item of manifest.content) item.fileHash = {};
  saveContentManifest(id, manifest);
}

function put(id: string, file: string, bytes: string | Buffer = file): string {
  const target = path.join(root, id, file);
  mkdirSync(path.dirname(target), { recursive: true });
  writeFileSync(target, bytes);
  return target;
}

async function bytesOf(slug: string, number: string): Promise<Buffer> {
  const { version } = await find(slug, number);
  const response = await fetch(version.files[0]!.url!);
  return Buffer.from(await response.arrayBuffer());
}

describe('installing', () => {
  test('also installs the dependencies, and their own dependencies', async () => {
    const { project, version } = await find('lanterns-everywhere', '2.1.0');
    await given('fabric', 'long-night', '1.3.0');
    const preview = await content.mods.resolveDependencies('fabric', version, project);
    const slugs = preview.missingRequired.map((missing) => missing.project.slug);
    expect(slugs).toEqual(['chainwork', 'flint-api']);
    expect(preview.incompatibleInstalled).toMatchObject([
      { installed: { name: 'The Long Night' } },
    ]);

    const result = await content.mods.install('fabric', version, project);
    expect(result).toMatchObject({
      success: true,
      item: { enabled: true, versionNumber: '2.1.0', fileHash: version.files[0]!.hashes },
      dependenciesInstalled: [{ name: 'Chainwork' }, { name: 'Flint API' }],
    });
    const needed = result.success && result.item.dependencies;
    expect(needed).toContainEqual(expect.objectContaining({ type: 'required', installed: true }));
    expect(filesOf('fabric')).toEqual([
      'mods/chainwork-3.1.1.jar',
      'mods/flint-api-0.96.4.jar',
      'mods/lanterns-everywhere-2.1.0.jar',
      'mods/long-night-1.3.0.jar',
    ]);
    expect(entriesOf('fabric').sort()).toEqual(filesOf('fabric'));
  });

  test('makes no new folder for an instance whose own was renamed', async () => {
    Object.assign(instances.fabric!, { lastPlayed: '2026-01-01T00:00:00.000Z' });
    const result = await install('fabric', ['flint-api', '0.96.4']);
    expect(result).toMatchObject({ failure: { reason: 'folder_missing' } });
    const copied = await given('other', 'flint-api', '0.96.4');
    expect(await content.bulk.copyToInstance('other', 'fabric', [copied])).toMatchObject({
      ok: 0,
      failed: [{ code: 'INSTANCE_FOLDER_MISSING' }],
    });
    expect(existsSync(path.join(root, 'fabric'))).toBe(false);
  });

  test.each(['modrinth', 'curseforge'] as const)(
    'recognises dependencies of a mod from %s that came from the other platform',
    async (platform) => {
      const other = platform === 'modrinth' ? 'curseforge' : 'modrinth';
      await install('fabric', ['flint-api', '0.92.0', other]);
      forgetHashes('fabric');
      await install('fabric', ['long-night', '1.3.0', other]);
      const { project, version } = await find('lanterns-everywhere', '2.1.0', platform);
      const preview = await content.mods.resolveDependencies('fabric', version, project);
      expect(preview).toMatchObject({
        missingRequired: [{ project: { name: 'Chainwork' } }],
        incompatibleInstalled: [{ installed: { name: 'The Long Night' } }],
      });
    },
  );

  test('tells which dependencies can not be had', async () => {
    const reasons = async (slug: string, number: string) => {
      const { project, version } = await find(slug, number);
      const preview = await content.mods.resolveDependencies('fabric', version, project);
      return preview.unresolvable.map(({ reason }) => reason);
    };
    expect(await reasons('old-signposts', '0.9.1')).toEqual(['project-not-found']);
    expect(await reasons('glass-garden', '1.1.0')).toEqual(['no-compatible-version']);
    const { project, version } = await find('chainwork', '3.1.1');
    getApiResponseCache().clear();
    services.modrinth.trouble('/v2', { status: 400 });
    const preview = await content.mods.resolveDependencies('fabric', version, project);
    expect(preview.unresolvable).toMatchObject([{ reason: 'fetch-failed' }]);
  });

  test('a needed mod comes from the very project that is named', async () => {
    await given('fabric', 'flint-api', '0.96.4');
    const { project, version } = await find('flint-api', '0.96.4');
    const chainwork = await find('chainwork', '3.0.0');
    const almanac = await find('almanac', '9.0.0');
    const neededFor = async (need: Partial<ProjectDependency>) => {
      const wanted = { ...version, dependencies: [{ ...need, type: 'required' as const }] };
      const found = await content.mods.resolveDependencies('fabric', wanted, project);
      return [
        ...found.missingRequired.map((mod) => [mod.project.name, mod.version.name]),
        ...found.unresolvable.map(({ reason }) => reason),
      ];
    };
    const { id: projectId } = chainwork.project;
    const old = [['Chainwork', 'Chainwork 3.0.0']];
    expect(await neededFor({ versionId: chainwork.version.id })).toEqual(old);
    expect(await neededFor({ projectId, versionId: chainwork.version.id })).toEqual(old);
    const newest = [['Chainwork', 'Chainwork 3.1.1']];
    expect(await neededFor({ projectId, versionId: almanac.version.id })).toEqual(newest);
    // Somebody may give his project the id of a deleted one as its name.
    expect(await neededFor({ projectId: 'chainwork' })).toEqual(['project-not-found']);
  });

  /** The number of the version that comes where another mod names this one. */
  const versionFor = async (id: string, { project, version }: Found) => {
    const dependencies = [{ versionId: version.id, type: 'required' as const }];
    const found = await content.mods.resolveDependencies(id, { ...version, dependencies }, project);
    return found.missingRequired[0]?.version.versionNumber;
  };

  test.each([
    ['fabric', 'chainwork', '3.0.0', '3.0.0'],
    ['fabric', 'chainwork', '3.1.1-forge', '3.1.1'],
    ['fabric', 'railwright', '4.8.0', '4.8.0'],
    ['fabric', 'town-crier', '2.0+pack', '2.0+pack'],
    ['quilt', 'town-crier', '2.0', '2.0'],
    ['vanilla', 'town-crier', '2.0', '2.0+pack'],
  ])('where %s needs %s %s, it gets %s', async (id, slug, named, expected) => {
    expect(await versionFor(id, await find(slug, named))).toBe(expected);
  });

  test('a named version that does not fit is taken if no other can be looked up', async () => {
    const named = await find('chainwork', '3.1.1-forge');
    services.modrinth.trouble(`/v2/project/${named.project.id}/version`, { status: 400 });
    expect(await versionFor('fabric', named)).toBe('3.1.1-forge');
  });

  test('an excluded version counts only if it is the installed one', async () => {
    const { projectId, versionId: installed } = await given('fabric', 'flint-api', '0.92.0');
    const { project, version } = await find('flint-api', '0.96.4');
    const isConflict = async (...excluded: (string | null)[]): Promise<boolean> => {
      const dependencies: ProjectDependency[] = [
        { projectId, type: 'required' },
        ...excluded.map((versionId) => ({ projectId, versionId, type: 'incompatible' as const })),
      ];
      const wanted = { ...version, dependencies };
      const found = await content.mods.resolveDependencies('fabric', wanted, project);
      return found.incompatibleInstalled.length > 0;
    };
    expect(await isConflict(version.id)).toBe(false);
    expect(await isConflict(version.id, installed)).toBe(true);
    expect(await isConflict(version.id, null)).toBe(true);
  });

  test('tells which dependencies are still missing or switched off afterwards', async () => {
    const { project: chainwork } = await find('chainwork', '3.1.1');
    const flint = await given('fabric', 'flint-api', '0.96.4');
    await content.bulk.setEnabled('fabric', [flint], false);
    services.modrinth.trouble(`/data/${chainwork.id}`, { status: 404 });
    expect(await install('fabric', ['lanterns-everywhere', '2.1.0'])).toMatchObject({
      success: true,
      dependenciesInstalled: [],
      unmetNeeds: [
        { name: 'Chainwork', failure: { reason: 'http', status: 404 } },
        { name: 'Flint API', reason: 'switched-off' },
      ],
    });
    expect(await install('fabric', ['glass-garden', '1.1.0'])).toMatchObject({
      unmetNeeds: [{ name: expect.any(String), reason: 'no-compatible-version' }],
    });
  });

  test.each([
    ['quilt', 'qvIfYCYJ', 'alreadyInstalledRequired'],
    ['quilt', 'other', 'unresolvable'],
    ['fabric', 'qvIfYCYJ', 'unresolvable'],
  ] as const)('a need for Fabric API on %s with project %s: %s', async (id, installed, list) => {
    const item = await given(id, 'chainwork', '3.1.1');
    saveContentManifest(id, { schemaVersion: 1, content: [{ ...item, projectId: installed }] });
    const { project, version } = await find('flint-api', '0.96.4');
    const dependencies = [{ projectId: 'P7dR8mSH', type: 'required' as const }];
    const wanted = { ...version, dependencies };
    const found = await content.mods.resolveDependencies(id, wanted, project);
    expect(found[list]).toMatchObject([{ dep: dependencies[0] }]);
  });

  test('puts each kind of content into its own folder, also dependencies', async () => {
    const pack = ['stained-lanterns', '1.2'] as [string, string];
    await install('fabric', pack, { contentType: 'resourcepack' });
    expect(filesOf('fabric')).toEqual([
      'mods/chainwork-3.1.1.jar',
      'mods/flint-api-0.96.4.jar',
      'mods/lanterns-everywhere-2.1.0.jar',
      'resourcepacks/stained-lanterns-1.2.zip',
    ]);
    await given('fabric', 'golden-hour', 'r5.2', 'shader');
    await given('fabric', 'fair-weather', '3.0', 'datapack');
    expect(filesOf('fabric')).toContain('shaderpacks/golden-hour-r5.2.zip');
    expect(filesOf('fabric')).toContain('datapacks/fair-weather-3.0.zip');
    const { project, version } = await find('almanac', '9.0.0');
    await content.mods.install('fabric', { ...version, loaders: ['datapack'] }, project);
    expect(filesOf('fabric')).toContain('datapacks/almanac-9.0.0.jar');

    expect(await install('vanilla', pack, { contentType: 'resourcepack' })).toMatchObject({
      dependenciesInstalled: [],
    });
    expect(await install('vanilla', ['golden-hour', 'r5.2'], { contentType: 'shader' })).toEqual({
      success: false,
      error: "Content type 'shader' is not supported on vanilla instances",
    });
    expect(filesOf('vanilla')).toEqual(['resourcepacks/stained-lanterns-1.2.zip']);
  });

  test('another version takes the place of the old one only when it is complete', async () => {
    // Quilt also looks for mods in subfolders of "mods".
    instances.fabric!.gameType = 'quilt';
    const old = await given('fabric', 'lanterns-everywhere', '2.0.0');
    await given('fabric', 'flint-api', '0.96.4');
    put('fabric', 'mods/extra/sorted.jar', readFileSync(path.join(root, 'fabric', old.filePath)));
    const manifest = loadContentManifest('fabric');
    Object.assign(manifest.content[0]!, { filePath: 'mods/extra/sorted.jar' });
    saveContentManifest('fabric', manifest);
    put('fabric', 'mods/extra/sorted.jar.disabled');
    rmSync(path.join(root, 'fabric', old.filePath));

    const before = filesOf('fabric');
    const wanted = await find('lanterns-everywhere', '2.1.0');
    const update = () =>
      content.mods.install('fabric', wanted.version, wanted.project, {
        installDependencies: false,
      });
    const wrongBytes = Buffer.alloc(wanted.version.files[0]!.size);
    for (const [trouble, error] of [
      [{ status: 404 }, '404'],
      [{ body: wrongBytes }, 'Hash mismatch'],
    ] as const) {
      services.modrinth.trouble('/data', trouble);
      // The launcher was killed during an earlier attempt.
      put('fabric', 'mods/extra/lanterns-everywhere-2.1.0.jar.download.tmp');
      expect(await update()).toMatchObject({
        success: false,
        error: expect.stringContaining(error),
      });
      expect(filesOf('fabric')).toEqual(before);
      expect(loadContentManifest('fabric')).toEqual(manifest);
      services.modrinth.recover();
    }

    expect(await update()).toMatchObject({ success: true });
    expect(filesOf('fabric')).toEqual([
      'mods/extra/lanterns-everywhere-2.1.0.jar',
      'mods/flint-api-0.96.4.jar',
    ]);
    expect(entriesOf('fabric')).toEqual(filesOf('fabric'));
  });

  test('a version that is there is not fetched again, unless its file is gone', async () => {
    const { filePath } = await given('fabric', 'flint-api', '0.96.4');
    const downloads = () => services.modrinth.requestsTo('/data').length;
    const before = downloads();
    await given('fabric', 'flint-api', '0.96.4');
    expect(downloads()).toBe(before);
    rmSync(path.join(root, 'fabric', filePath));
    await given('fabric', 'flint-api', '0.96.4');
    expect(filesOf('fabric')).toEqual([filePath]);
  });

  test('a file of the player that has the same name stays', async () => {
    put('fabric', 'mods/flint-api-0.96.4.jar', 'built at home');
    await given('fabric', 'flint-api', '0.96.4');
    expect(entriesOf('fabric')).toEqual([
      'mods/flint-api-0.96.4.jar',
      'mods/flint-api-0.96.4 (2).jar',
    ]);
    const own = path.join(root, 'fabric', 'mods/flint-api-0.96.4.jar');
    expect(readFileSync(own, 'utf8')).toBe('built at home');
  });

  test('another version of a world lies beside the one that was played', async () => {
    const { filePath: played } = await given('vanilla', WORLD, '1.0', 'world');
    put('vanilla', `${played}/region/r.1.1.mca`, 'a castle');
    const other = await given('vanilla', WORLD, '1.1', 'world');
    expect(other).toMatchObject({ filePath: `${played} (2)`, fileHash: {} });
    expect(entriesOf('vanilla')).toEqual([`${played} (2)`]);
    expect(filesOf('vanilla')).toContain(`${played}/region/r.1.1.mca`);
    expect(filesOf('vanilla').filter((file) => file.includes('download'))).toEqual([]);
  });

  test('a world that was deleted in the game no longer counts as installed', async () => {
    const mod = await given('fabric', 'flint-api', '0.96.4');
    const world = await given('fabric', WORLD, '1.0', 'world');
    for (const { filePath } of [mod, world]) {
      rmSync(path.join(root, 'fabric', filePath), { recursive: true });
    }
    const { content: listed } = await content.manifest.get('fabric');
    // The player may only have given the mod's file another name.
    expect(listed).toEqual([mod]);
  });

  test.runIf(platformInfo.isLinux)('a world stays while a game has it open', async () => {
    const { projectId, source, filePath } = await given('vanilla', WORLD, '1.0', 'world');
    const before = filesOf('vanilla');
    const close = await openWorld(path.join(root, 'vanilla', filePath));
    try {
      expect(await content.mods.remove('vanilla', projectId, source)).toEqual({
        success: false,
        error: expect.stringContaining('currently open in Minecraft'),
      });
      expect(filesOf('vanilla')).toEqual(expect.arrayContaining(before));
      expect(entriesOf('vanilla')).toEqual([filePath]);
    } finally {
      await close();
    }
  });

  test('the same file from the other platform is refused', async () => {
    await given('fabric', 'flint-api', '0.96.4');
    const refusal = {
      success: false,
      error: 'This mod is already installed from another source',
      errorCode: 'duplicate_source',
    };
    expect(await install('fabric', ['flint-api', '0.96.4', 'curseforge'])).toEqual(refusal);
    forgetHashes('fabric');
    expect(await install('fabric', ['flint-api', '0.96.4', 'curseforge'])).toEqual(refusal);
  });

  test.each([
    ['and in use is refused', {}, 1, { errorCode: 'duplicate_source' }],
    ['but switched off is installed', { enabled: false }, 0, { success: true }],
    ['but for another loader is installed', { loaders: ['forge'] }, 0, { success: true }],
    ['but under another name is installed', { name: 'Flint' }, 0, { success: true }],
  ])(
    'a mod that is there already from the other platform %s',
    async (_how, change, questions, result) => {
      const item = await given('fabric', 'flint-api', '0.92.0');
      saveContentManifest('fabric', { schemaVersion: 1, content: [{ ...item, ...change }] });
      services.curseforge.requests.length = 0;
      expect(await install('fabric', ['flint-api', '0.96.4', 'curseforge'])).toMatchObject(result);
      expect(services.curseforge.requestsTo('/v1/fingerprints')).toHaveLength(questions);
    },
  );

  test('a file that can be downloaded only from CurseForge’s own pages is refused', async () => {
    const withheld = ['gilded-compass', '1.0.9', 'curseforge'] as const;
    expect(await install('fabric', [...withheld])).toEqual({
      success: false,
      error: 'Download URL not available (distribution restricted)',
    });
    const { project, version } = await find(...withheld);
    services.curseforge.trouble('/v1/mods', { status: 410 });
    expect(await content.mods.install('fabric', version, project)).toMatchObject({
      failure: { reason: 'http', status: 410 },
    });
  });

  test.each(['../../outside.jar', '/etc/outside.jar', 'C:outside.jar'])(
    'a file name that leads out of the instance is refused: %j',
    async (filename) => {
      const { project, version } = await find('flint-api', '0.96.4');
      const file = { ...version.files[0]!, filename };
      const odd = { ...version, files: [file] };
      expect(await content.mods.install('fabric', odd, project)).toMatchObject({ success: false });
      expect(filesOf('fabric')).toEqual([]);
    },
  );

  test('several at once wait for each other', async () => {
    const wanted = [
      ['lanterns-everywhere', '2.1.0'],
      ['chainwork', '3.1.1'],
      ['almanac', '9.0.0'],
    ] as [string, string][];
    const results = await Promise.all(wanted.map((mod) => install('fabric', mod)));
    expect(results.every(({ success }) => success)).toBe(true);
    expect(entriesOf('fabric').sort()).toEqual(filesOf('fabric'));
    expect(filesOf('fabric')).toHaveLength(4);
  });
});

test('an instance that is deleted during an installation gets no new manifest', async () => {
  const { project, version } = await find('flint-api', '0.96.4');
  const deleted = Promise.withResolvers<void>();
  services.modrinth.trouble('/data', { until: deleted.promise });
  services.modrinth.requests.length = 0;
  const installing = content.mods.install('quilt', version, project);
  await until(() => expect(services.modrinth.requestsTo('/data')).not.toEqual([]));
  delete instances.quilt;
  deleted.resolve();
  expect(await installing).toEqual({ success: false, error: 'Instance not found' });
  expect(existsSync(path.join(root, 'quilt.json'))).toBe(false);
});

describe('switching', () => {
  test('gives the file another name, in its own folder', async () => {
    const { projectId, source, filePath } = await given('fabric', 'flint-api', '0.96.4');
    expect(await content.mods.toggle('fabric', projectId, source)).toEqual({ success: true });
    expect(filesOf('fabric')).toEqual([`${filePath}.disabled`]);
    expect(loadContentManifest('fabric').content).toMatchObject([
      { enabled: false, filePath: `${filePath}.disabled` },
    ]);
    expect(await content.mods.toggle('fabric', projectId, source)).toEqual({ success: true });
    expect(filesOf('fabric')).toEqual([filePath]);
    expect(await content.mods.toggle('fabric', 'unknown', source)).toEqual({
      success: false,
      error: 'Content not found in manifest',
    });
  });

  test('never overwrites another copy that has the new name already', async () => {
    const item = await given('fabric', 'flint-api', '0.96.4');
    put('fabric', `${item.filePath}.disabled`, 'another build');
    const before = loadContentManifest('fabric');
    expect(await content.mods.toggle('fabric', item.projectId, item.source)).toEqual({
      success: false,
      error: `${item.filePath}.disabled exists already`,
    });
    expect(await content.bulk.setEnabled('fabric', [item], false)).toMatchObject({
      ok: 0,
      failed: [{ name: 'Flint API' }],
    });
    const other = path.join(root, 'fabric', `${item.filePath}.disabled`);
    expect(readFileSync(other, 'utf8')).toBe('another build');
    expect(loadContentManifest('fabric')).toEqual(before);

    // Nor does an update clear it away.
    await content.manifest.refresh('fabric');
    await given('fabric', 'flint-api', '0.92.0');
    expect(readFileSync(other, 'utf8')).toBe('another build');
  });

  test('acts on the copy that the path names', async () => {
    const item = await given('fabric', 'flint-api', '0.96.4');
    const second = { ...item, filePath: 'mods/b.jar', filename: 'b.jar' };
    put('fabric', 'mods/b.jar');
    saveContentManifest('fabric', { schemaVersion: 1, content: [item, second] });
    await content.mods.toggle('fabric', item.projectId, item.source, 'mods/b.jar');
    expect(filesOf('fabric')).toEqual(['mods/b.jar.disabled', item.filePath]);
    const { projectId, source } = item;
    await content.mods.remove('fabric', projectId, source, 'mods/b.jar.disabled');
    expect(filesOf('fabric')).toEqual([item.filePath]);
  });

  test('acts on no other file in place of one that is gone, if no platform knows them', async () => {
    const item = await given('fabric', 'flint-api', '0.96.4');
    put('fabric', 'mods/b.jar');
    // All files of a modpack that no platform knows have an empty project id.
    const unknown = { ...item, projectId: '' };
    const files = [unknown, { ...unknown, filePath: 'mods/b.jar' }];
    saveContentManifest('fabric', { schemaVersion: 1, content: files });
    const remove = () => content.mods.remove('fabric', '', item.source, 'mods/b.jar');
    // A double click sends the request twice.
    expect([await remove(), await remove()]).toMatchObject([{ success: true }, { success: false }]);
    expect(filesOf('fabric')).toEqual([item.filePath]);
  });
});

describe('many items', () => {
  test('each succeeds or fails for itself, and none while a game runs', async () => {
    const mods = [
      await given('fabric', 'flint-api', '0.96.4'),
      await given('fabric', 'chainwork', '3.1.1'),
    ];
    const world = await given('fabric', WORLD, '1.0', 'world');
    const unknown = { projectId: 'unknown', source: 'modrinth' } as const;
    running = ['fabric'];
    const refusal = { ok: 0, failed: [], errorCode: 'instance_running' };
    expect(await content.bulk.setEnabled('fabric', mods, false)).toEqual(refusal);
    expect(await content.bulk.remove('fabric', mods)).toEqual(refusal);
    running = [];
    expect(await content.bulk.setEnabled('fabric', [...mods, world, unknown], false)).toMatchObject(
      {
        ok: 2,
        failed: [{ error: 'not_found' }, { error: 'unsupported_content_type' }],
      },
    );
    // By now the paths are old.
    expect(await content.bulk.remove('fabric', [...mods, world])).toEqual({ ok: 3, failed: [] });
    expect(filesOf('fabric')).toEqual([]);
    expect(entriesOf('fabric')).toEqual([]);
    expect(await content.bulk.remove('fabric', 'no list' as never)).toEqual({ ok: 0, failed: [] });
  });

  test('can be removed while a world is copied, but worlds only afterwards', async () => {
    const mods = [
      await given('fabric', 'flint-api', '0.96.4'),
      await given('fabric', 'chainwork', '3.1.1'),
    ];
    const world = await given('fabric', WORLD, '1.0', 'world');
    const another = await given('other', WORLD, '1.0', 'world');
    const worldFiles = filesOf('other');
    let removed: Promise<unknown> | undefined;
    await withWorldsLock('fabric', async () => {
      expect(await content.bulk.remove('fabric', mods.slice(1))).toEqual({ ok: 1, failed: [] });
      const { projectId, source } = mods[0]!;
      expect(await content.mods.remove('fabric', projectId, source)).toEqual({ success: true });
      removed = content.bulk.remove('fabric', [world]);
      // Had the removal not waited, it would be done before this later one.
      await content.bulk.remove('other', [another]);
      expect(filesOf('fabric')).toEqual(worldFiles);
    });
    expect(await removed).toEqual({ ok: 1, failed: [] });
    expect(filesOf('fabric')).toEqual([]);
  });

  test('are not copied to an instance that has them from the other platform', async () => {
    for (const mod of ['flint-api', 'chainwork']) {
      await install('fabric', [mod, mod === 'chainwork' ? '3.1.1' : '0.96.4', 'curseforge']);
    }
    await given('other', 'flint-api', '0.92.0');
    const { content: mods } = loadContentManifest('fabric');
    services.curseforge.requests.length = 0;
    expect(await content.bulk.copyToInstance('fabric', 'other', mods)).toMatchObject({
      ok: 1,
      skipped: [{ name: 'Flint API', error: 'duplicate_source' }],
    });
    expect(services.curseforge.requestsTo('/v1/fingerprints')).toHaveLength(1);
  });

  test('are copied to another instance beside what is there', async () => {
    const items = [
      await given('fabric', 'flint-api', '0.96.4'),
      await given('fabric', 'chainwork', '3.1.1'),
      await given('fabric', 'almanac', '9.0.0'),
      await given('fabric', 'long-night', '1.3.0'),
    ];
    await content.bulk.setEnabled('fabric', [items[2]!], false);
    put('other', items[0]!.filePath, 'built at home');
    await given('other', 'long-night', '1.3.0');
    expect(await content.bulk.copyToInstance('fabric', 'other', items)).toEqual({
      ok: 3,
      failed: [],
      skipped: [expect.objectContaining({ error: 'already_installed' })],
    });
    expect(filesOf('other')).toEqual([
      'mods/almanac-9.0.0.jar.disabled',
      'mods/chainwork-3.1.1.jar',
      'mods/flint-api-0.96.4 (2).jar',
      'mods/flint-api-0.96.4.jar',
      'mods/long-night-1.3.0.jar',
    ]);
    const { content: copies } = loadContentManifest('other');
    const chainwork = copies.find(({ name }) => name === 'Chainwork');
    expect(chainwork).toMatchObject({ origin: 'user', dependencies: [{ installed: true }] });
    expect(await content.bulk.copyToInstance('fabric', 'fabric', items)).toMatchObject({
      errorCode: 'instance_not_found',
    });
  });
});

test('two enabled mods with the same id are found as duplicates', async () => {
  const item = await given('fabric', 'flint-api', '0.96.4');
  put('fabric', 'mods/old.jar', await bytesOf('flint-api', '0.92.0'));
  await given('fabric', 'chainwork', '3.1.1');
  const old = { ...item, filePath: 'mods/old.jar', filename: 'old.jar' };
  const manifest = loadContentManifest('fabric');
  saveContentManifest('fabric', { ...manifest, content: [...manifest.content, old] });
  const [group, ...others] = await content.mods.findDuplicates('fabric');
  expect(others).toEqual([]);
  expect(group).toMatchObject({
    modId: 'flint_api',
    name: 'Flint API',
    files: [{ filename: item.filename }, { filename: 'old.jar' }],
  });
  await content.bulk.setEnabled('fabric', [old], false);
  expect(await content.mods.findDuplicates('fabric')).toEqual([]);
});

describe('a repair', () => {
  test('downloads broken and missing files, and drops entries that nobody can download', async () => {
    const whole = await given('fabric', 'long-night', '1.3.0');
    const damaged = await given('fabric', 'flint-api', '0.96.4');
    const missing = await given('fabric', 'chainwork', '3.1.1');
    await content.bulk.setEnabled('fabric', [damaged], false);
    const right = filesOf('fabric');
    put('fabric', `${damaged.filePath}.disabled`, 'half a jar');
    rmSync(path.join(root, 'fabric', missing.filePath));
    const manifest = loadContentManifest('fabric');
    const local = { ...whole, filePath: 'mods/gone.jar', versionId: '', source: 'local' as const };
    saveContentManifest('fabric', { ...manifest, content: [...manifest.content, local] });

    const report = await content.manifest.verifyAndRepair('fabric');
    expect(report).toMatchObject({
      success: true,
      verified: 4,
      healthy: 1,
      repaired: 2,
      removed: 1,
    });
    expect(report.details).toMatchObject([
      { status: 'healthy' },
      { status: 'repaired', reason: 'hash-mismatch' },
      { status: 'repaired', reason: 'missing' },
      { status: 'removed', reason: 'no-source-info' },
    ]);
    expect(filesOf('fabric')).toEqual(right);
    services.modrinth.requests.length = 0;
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ healthy: 3 });
    expect(services.modrinth.requests).toEqual([]);
  });

  test('notices an emptied mod of which only one hash is known', async () => {
    const items = [
      await given('fabric', 'flint-api', '0.96.4'),
      await given('fabric', 'chainwork', '3.1.1'),
    ];
    const known = items.map((item) => ({ ...item, fileHash: { sha1: item.fileHash.sha1 } }));
    saveContentManifest('fabric', { schemaVersion: 1, content: known });
    put('fabric', items[0]!.filePath, '');
    const report = { healthy: 1, repaired: 1 };
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject(report);
    expect(readFileSync(path.join(root, 'fabric', items[0]!.filePath))).not.toHaveLength(0);
  });

  test('notices zeros in a mod that has kept its length and its time', async () => {
    const { filePath, size } = await given('fabric', 'flint-api', '0.96.4');
    const file = path.join(root, 'fabric', filePath);
    await content.updates.scanAndIdentify('fabric');
    const { atime, mtime } = statSync(file);
    writeFileSync(file, Buffer.alloc(size));
    utimesSync(file, atime, mtime);
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ repaired: 1 });
    expect(readFileSync(file)).toEqual(await bytesOf('flint-api', '0.96.4'));
  });

  test.each(['modrinth', 'curseforge'] as const)(
    'leaves alone a mod from %s that has updated itself',
    async (platform) => {
      await install('fabric', ['flint-api', '0.92.0', platform], { installDependencies: false });
      const spare = await given('fabric', 'chainwork', '3.1.1');
      const [{ filePath }] = loadContentManifest('fabric').content as [ContentItem];
      const repairBeside = async (file: string, slug: string, number: string) => {
        rmSync(path.join(root, 'fabric', 'mods'), { recursive: true });
        put('fabric', file, await bytesOf(slug, number));
        await content.manifest.verifyAndRepair('fabric');
        return filesOf('fabric');
      };
      const others = [filePath, spare.filePath];
      // While the newer version is switched off, the old one is downloaded again.
      const off = 'mods/flint.jar.disabled';
      expect(await repairBeside(off, 'flint-api', '0.96.4')).toEqual([...others, off].sort());
      const own = 'mods/flint.jar';
      expect(await repairBeside(own, 'flint-api', '0.96.4')).toEqual([spare.filePath, own].sort());
      expect(entriesOf('fabric')).toEqual([spare.filePath]);
    },
  );

  test('keeps a mod that has updated itself under its old name, but not in a linked modpack', async () => {
    const { filePath } = await given('fabric', 'flint-api', '0.92.0');
    const file = path.join(root, 'fabric', filePath);
    const updated = await bytesOf('flint-api', '0.96.4');
    writeFileSync(file, updated);
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ healthy: 1 });
    expect(readFileSync(file)).toEqual(updated);
    const { content: items } = loadContentManifest('fabric');
    expect(items).toMatchObject([{ filePath, versionNumber: '0.96.4', size: updated.length }]);

    // A file that is no version of this mod for this loader is replaced by the listed version.
    const forForge = await bytesOf('flint-api', '0.92.0-forge');
    for (const other of [await bytesOf('chainwork', '3.1.1'), forForge, 'half a jar']) {
      put('fabric', entriesOf('fabric')[0]!, other);
      expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ repaired: 1 });
      expect(loadContentManifest('fabric').content).toMatchObject([{ versionNumber: '0.96.4' }]);
      expect(filesOf('fabric')).toEqual(entriesOf('fabric'));
    }

    const [item] = loadContentManifest('fabric').content as [ContentItem];
    const modpackLink = { status: 'linked' } as ModpackLink;
    const ofPack = [{ ...item, origin: 'modpack' as const }];
    saveContentManifest('fabric', { schemaVersion: 1, content: ofPack, modpackLink });
    put('fabric', item.filePath, await bytesOf('flint-api', '0.92.0'));
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ repaired: 1 });
  });

  test('keeps a mod that has updated itself only if it fits the game version, and lists its dependencies', async () => {
    const { filePath } = await given('fabric', 'lanterns-everywhere', '2.1.0');
    put('fabric', filePath, await bytesOf('lanterns-everywhere', '1.4.2'));
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ repaired: 1 });
    const { version } = await find('lanterns-everywhere', '2.2.0-beta.1');
    put('fabric', filePath, await bytesOf('lanterns-everywhere', '2.2.0-beta.1'));
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ healthy: 1 });
    const { id: versionId, gameVersions, releaseType } = version;
    const dependencies = version.dependencies.map(({ projectId, type }) => ({ projectId, type }));
    const updated = { filePath, versionId, gameVersions, releaseType, dependencies };
    expect(loadContentManifest('fabric').content).toMatchObject([updated]);
  });

  test('lets worlds be copied while it downloads', async () => {
    const item = await given('fabric', 'flint-api', '0.96.4');
    put('fabric', item.filePath, 'half a jar');
    const answer = Promise.withResolvers<void>();
    services.modrinth.trouble('/data', { until: answer.promise });
    services.modrinth.requests.length = 0;
    const repairing = content.manifest.verifyAndRepair('fabric');
    await until(() => expect(services.modrinth.requestsTo('/data')).toHaveLength(1));
    await withWorldsLock('fabric', answer.resolve);
    expect(await repairing).toMatchObject({ repaired: 1 });
  });

  test('without a network leaves everything as it is', async () => {
    const item = await given('fabric', 'flint-api', '0.96.4');
    rmSync(path.join(root, 'fabric', item.filePath));
    const manifest = loadContentManifest('fabric');
    getApiResponseCache().clear();
    services.modrinth.trouble('/', { status: 400 });
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({
      success: false,
      details: [{ status: 'failed', reason: 'download-failed' }],
    });
    const { projectId, source } = item;
    const reinstall = () => content.manifest.reinstallMissing('fabric', projectId, source);
    await expect(reinstall()).rejects.toThrow('Modrinth API error');
    expect(loadContentManifest('fabric')).toEqual(manifest);
    services.modrinth.recover();
    expect(await reinstall()).toMatchObject({ success: true });
  });
});

test.runIf(platformInfo.isLinux)(
  'updating, deleting and switching a file that the running game holds fails with that reason',
  async () => {
    const { filePath: before, ...flint } = await given('fabric', 'flint-api', '0.92.0');
    // Devices in /dev/pts can't be deleted or renamed, like a file on Windows that a program has open.
    symlinkSync('/dev/pts', path.join(root, 'fabric/held'));
    const filePath = 'held/ptmx';
    const held = [{ ...flint, filePath, fileHash: {} }];
    saveContentManifest('fabric', { schemaVersion: 1, content: held });
    const { projectId, source } = flint;
    const attempts = async () => [
      await install('fabric', ['flint-api', '0.96.4'], { filePath, installDependencies: false }),
      await content.mods.remove('fabric', projectId, source, filePath),
      await content.mods.toggle('fabric', projectId, source, filePath),
    ];
    expect(await attempts()).toMatchObject([
      { failure: { reason: 'io' } },
      { error: expect.stringContaining('E') },
      { error: expect.stringContaining('E') },
    ]);
    running = ['fabric'];
    expect(await attempts()).toMatchObject([
      { failure: { reason: 'held_by_game' } },
      { error: 'instance_running' },
      { error: 'instance_running' },
    ]);
    expect(filesOf('fabric')).toEqual([before]);
  },
);

describe('a pack that the player has edited', () => {
  const edited = zip({ 'pack.mcmeta': '{}', 'stone.png': 'painted at home' });
  const textOf = (file: string) => readFileSync(path.join(root, 'fabric', file));

  test.each([
    ['golden-hour', 'r5.1', 'r5.2', 'shader'],
    ['fair-weather', '2.4', '3.0', 'datapack'],
  ] as const)('stays beside the new version of %s', async (slug, before, after, type) => {
    const old = await given('fabric', slug, before, type);
    put('fabric', old.filePath, await edited);
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ healthy: 1 });
    const { filePath } = await given('fabric', slug, after, type);
    expect(textOf(old.filePath)).toEqual(await edited);
    expect(loadContentManifest('fabric').content).toMatchObject([
      { filePath, source: 'modrinth' },
      { filePath: old.filePath, source: 'local', versionId: '' },
    ]);

    // An edited copy that is only kept beside the original stays, too.
    put('fabric', `${filePath}.disabled`, await edited);
    const { filePath: back } = await given('fabric', slug, before, type);
    expect(back).toBe(old.filePath.replace('.zip', ' (2).zip'));
    expect(filesOf('fabric')).toEqual([back, old.filePath, `${filePath}.disabled`].sort());
  });

  test('may lie unpacked beside the original while that is updated', async () => {
    const old = await given('fabric', 'golden-hour', 'r5.1', 'shader');
    put('fabric', `${old.filePath}.disabled/shaders/final.fsh`, 'unpacked');
    const { filePath } = await given('fabric', 'golden-hour', 'r5.2', 'shader');
    expect(loadContentManifest('fabric').content).toMatchObject([{ filePath }]);
    expect(textOf(`${old.filePath}.disabled/shaders/final.fsh`).toString()).toBe('unpacked');
  });

  // Root can read every file, and so can everybody on Windows.
  test.runIf(process.getuid?.())('is replaced when it can’t be read', async () => {
    const { filePath } = await given('fabric', 'golden-hour', 'r5.1', 'shader');
    chmodSync(path.join(root, 'fabric', filePath), 0);
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ repaired: 1 });
    expect(textOf(filePath)).toEqual(await bytesOf('golden-hour', 'r5.1'));
  });

  test('is replaced when it is damaged, a mod, or part of a linked modpack', async () => {
    const pack = await given('fabric', 'golden-hour', 'r5.1', 'shader');
    const mod = await given('fabric', 'chainwork', '3.1.1');
    const damaged = Buffer.from(await edited);
    // All lengths are right, but not the checksum of an entry.
    damaged[damaged.indexOf('PK\x01\x02') + 16]! ^= 1;
    const repair = async (bytes: Buffer, change = {}) => {
      put('fabric', pack.filePath, bytes);
      put('fabric', mod.filePath, bytes);
      const manifest = { ...loadContentManifest('fabric'), ...change };
      saveContentManifest('fabric', manifest);
      return content.manifest.verifyAndRepair('fabric');
    };
    expect(await repair(damaged)).toMatchObject({ repaired: 2 });
    expect(await repair(await edited)).toMatchObject({ healthy: 1, repaired: 1 });
    const ofPack = loadContentManifest('fabric').content.map((item) => ({
      ...item,
      origin: 'modpack',
    }));
    for (const [status, report] of [
      ['linked', { repaired: 2 }],
      ['unlinked', { healthy: 1, repaired: 1 }],
    ] as const) {
      const change = { modpackLink: { status }, content: ofPack };
      expect(await repair(await edited, change)).toMatchObject(report);
    }
  });

  test('is copied to an instance that has the original, but only once', async () => {
    const { filePath, ...item } = await given('fabric', 'golden-hour', 'r5.1', 'shader');
    await given('other', 'golden-hour', 'r5.1', 'shader');
    put('fabric', filePath, await edited);
    put('fabric', 'resourcepacks/own.zip', 'mine');
    put('other', 'resourcepacks/own.zip', 'another');
    await content.manifest.refresh('fabric');
    const wanted = [{ ...item, filePath }, ...loadContentManifest('fabric').content.slice(1)];
    const copy = () => content.bulk.copyToInstance('fabric', 'other', wanted);
    expect(await copy()).toEqual({ ok: 2, failed: [], skipped: [] });
    expect(filesOf('other')).toEqual([
      'resourcepacks/own (2).zip',
      'resourcepacks/own.zip',
      filePath.replace('.zip', ' (2).zip'),
      filePath,
    ]);
    const ids = loadContentManifest('other').content.map(({ projectId }) => projectId);
    expect(new Set(ids).size).toBe(4);
    expect(await copy()).toMatchObject({ ok: 0, skipped: [{}, {}] });
  });
});

describe('after an update, the game uses the new version of a pack', () => {
  const at = (file: string) => path.join(root, 'fabric', file);
  const updateAll = async () => {
    for (const [slug, before, after, type] of [
      ['paper-blocks', '4.0', '4.1', 'resourcepack'],
      ['golden-hour', 'r5.1', 'r5.2', 'shader'],
    ] as const) {
      await given('fabric', slug, before, type);
      await given('fabric', slug, after, type);
    }
  };

  test.each([
    [
      'options.txt',
      'a:1\r\nresourcePacks:["vanilla","file/paper-blocks-4.0.zip","file/§b.zip"]\r\n' +
        'incompatibleResourcePacks:["file/paper\\u002dblocks-4.0.zip"]\r\nz:"4.0"',
      /paper(?:-|\\u002d)blocks-4.0/g,
      'paper-blocks-4.1',
    ],
    ['options.txt', 'resourcePacks:["paper-blocks-4.0.zip"]\n', '4.0', '4.1'],
    [
      'optionsshaders.txt',
      '#§\nshaderPack=golden-hour-r5.1.zip\nx=golden-hour-r5.1.zip',
      '5.1',
      '5.2',
    ],
    ['config/iris.properties', 'shaderPack = golden-hour-r5.1.zip\r\na=b', '5.1', '5.2'],
  ])('%s names it, and is otherwise unchanged', async (file, text, before, after) => {
    for (const encoding of ['utf8', 'latin1'] as const) {
      put('fabric', file, Buffer.from(text, encoding));
      await updateAll();
      expect(readFileSync(at(file), encoding)).toBe(text.replace(before, after));
      rmSync(at('.'), { recursive: true });
      saveContentManifest('fabric', { schemaVersion: 1, content: [] });
    }
  });

  const onPosix = test.skipIf(platformInfo.isWindows);
  onPosix('a shader keeps its settings; links and read-only files stay as they are', async () => {
    const text = 'resourcePacks:["file/paper-blocks-4.0.zip"]';
    const shared = put('other', 'options.txt', text);
    mkdirSync(at('.'));
    symlinkSync(shared, at('options.txt'));
    const shader = 'shaderPack=golden-hour-r5.1.zip';
    chmodSync(put('fabric', 'optionsshaders.txt', shader), 0o444);
    put('fabric', 'shaderpacks/golden-hour-r5.1.zip.txt', 'SUN=2');
    await updateAll();
    expect(lstatSync(at('options.txt')).isSymbolicLink()).toBe(true);
    expect(readFileSync(shared, 'utf8')).toBe(text.replace('4.0', '4.1'));
    expect(readFileSync(at('optionsshaders.txt'), 'utf8')).toBe(shader);
    expect(readFileSync(at('shaderpacks/golden-hour-r5.2.zip.txt'), 'utf8')).toBe('SUN=2');
  });
});

describe('files that the player has added by hand', () => {
  beforeEach(async () => {
    put('fabric', 'mods/renamed.jar', await bytesOf('flint-api', '0.96.4'));
    put('fabric', 'mods/a/b/c/copy.jar', await bytesOf('flint-api', '0.96.4'));
    put('fabric', 'mods/own.jar.disabled');
    put('fabric', 'resourcepacks/deep/ignored.zip');
    put('fabric', 'mods/notes.txt');
    put('fabric', 'mods/._renamed.jar');
  });

  test('are recognised, and can be taken into the manifest', async () => {
    const { missingContent, unmanagedContent } = await content.manifest.syncWithDisk('fabric');
    expect(missingContent).toEqual([]);
    expect(
      unmanagedContent.map(({ filePath, identified }) => [filePath, identified?.name]),
    ).toEqual([
      ['mods/own.jar.disabled', undefined],
      ['mods/renamed.jar', 'Flint API'],
      ['mods/a/b/c/copy.jar', 'Flint API'],
    ]);
    const identity = unmanagedContent[1]!.identified!;
    const adopt = (file: string) => content.manifest.importUnmanaged('fabric', file, identity);
    expect(await adopt('../other/mods/a.jar')).toBe(false);
    expect(await adopt('mods/renamed.jar')).toBe(true);
    expect(entriesOf('fabric')).toEqual(['mods/renamed.jar']);
    expect(await content.updates.scanAndIdentify('fabric')).toMatchObject({
      identified: [{ source: 'modrinth' }, { source: 'modrinth' }],
      unidentified: [{ filePath: 'mods/own.jar.disabled' }],
    });
  });

  test('enter the manifest, and gain a name when a platform learns of them', async () => {
    services.modrinth.trouble('/', { status: 400 });
    services.curseforge.trouble('/', { status: 400 });
    expect(await content.manifest.refresh('fabric')).toMatchObject({ added: 0, addedLocal: 3 });
    services.modrinth.recover();
    rmSync(path.join(root, 'fabric', 'mods/own.jar.disabled'));
    installing = ['fabric'];
    expect(await content.manifest.refresh('fabric')).toMatchObject({ upgraded: 0, removed: 0 });
    expect(await getContentManager().reconcileInstalling('fabric')).toMatchObject({
      upgraded: 2,
      removed: 1,
      manifest: {
        content: [
          { filePath: 'mods/renamed.jar', name: 'Flint API', loaders: ['fabric', 'quilt'] },
          { filePath: 'mods/a/b/c/copy.jar', name: 'Flint API', source: 'modrinth' },
        ],
      },
    });
    installing = [];
    expect(await content.manifest.refresh('fabric')).toMatchObject({ added: 0, addedLocal: 0 });
  });

  test('are not installed a second time', async () => {
    const flint = await given('other', 'flint-api', '0.92.0');
    put('quilt', 'mods/renamed.jar', await bytesOf('flint-api', '0.96.4'));
    expect(await content.bulk.copyToInstance('other', 'quilt', [flint])).toMatchObject({
      skipped: [{ error: 'already_installed' }],
    });

    rmSync(path.join(root, 'fabric/mods/a'), { recursive: true });
    const { project, version } = await find('lanterns-everywhere', '2.1.0');
    const { missingRequired } = await content.mods.resolveDependencies('fabric', version, project);
    expect(missingRequired).toMatchObject([{}, { project: { name: 'Flint API' } }]);
    const options = { preresolvedDependencies: missingRequired };
    expect(await content.mods.install('fabric', version, project, options)).toMatchObject({
      dependenciesInstalled: [{ name: 'Chainwork' }],
    });
  });

  test('are looked up only once, and a cancelled installation doesn’t wait for the answer', async () => {
    const { project, version } = await find('chainwork', '3.1.1');
    const asked = () => services.modrinth.requestsTo('/v2/version_files').length;
    services.modrinth.requests.length = 0;
    services.modrinth.trouble('/v2/version_files', 'hang', 1);
    const cancelling = new AbortController();
    const options = { installDependencies: false, abortSignal: cancelling.signal };
    const installed = getContentManager().installContent('fabric', version, project, options);
    await until(() => expect(asked()).toBe(1));
    cancelling.abort();
    await expect(installed).rejects.toThrow('aborted');
    expect(filesOf('fabric')).not.toContain('mods/chainwork-3.1.1.jar');

    await content.manifest.refresh('fabric');
    const before = asked();
    await given('fabric', 'chainwork', '3.1.1');
    expect(asked()).toBe(before);
  });

  test('are listed in folders where the game doesn’t look, but don’t count as installed', async () => {
    rmSync(path.join(root, 'fabric/mods/renamed.jar'));
    await content.manifest.refresh('fabric');
    const copy = 'mods/a/b/c/copy.jar';
    expect(entriesOf('fabric')).toContain(copy);
    const { project, version } = await find('lanterns-everywhere', '2.1.0');
    const { missingRequired } = await content.mods.resolveDependencies('fabric', version, project);
    expect(missingRequired).toMatchObject([{}, { project: { name: 'Flint API' } }]);
    const flint = await given('other', 'flint-api', '0.96.4');
    expect(await content.bulk.copyToInstance('other', 'fabric', [flint])).toMatchObject({ ok: 1 });
    await content.mods.remove('fabric', flint.projectId, flint.source, flint.filePath);
    await given('fabric', 'flint-api', '0.92.0');
    expect(filesOf('fabric')).toEqual(expect.arrayContaining([copy, 'mods/flint-api-0.92.0.jar']));
    expect(await content.mods.findDuplicates('fabric')).toEqual([]);
  });

  test('are all listed when they are copies of one mod, and an update replaces the enabled one', async () => {
    // Quilt also looks for mods in subfolders of "mods".
    instances.fabric!.gameType = 'quilt';
    expect(await content.manifest.refresh('fabric')).toMatchObject({ added: 2, addedLocal: 1 });
    const copies = loadContentManifest('fabric').content.filter(({ source }) => source !== 'local');
    expect(await content.mods.findDuplicates('fabric')).toMatchObject([
      { files: [{ filename: 'copy.jar' }, { filename: 'renamed.jar' }] },
    ]);
    await content.bulk.setEnabled('fabric', [copies[0]!], false);
    const { filename } = await given('fabric', 'flint-api', '0.92.0');
    expect(entriesOf('fabric')).toEqual([
      'mods/own.jar.disabled',
      'mods/renamed.jar.disabled',
      `mods/a/b/c/${filename}`,
    ]);
  });
});

describe('a mod of a modpack still belongs to the modpack', () => {
  const jar = 'mods/flint-api-0.96.4.jar';
  const placeOf = (filePath: string): string => path.join(root, 'fabric', filePath);
  const ofPack = { origin: 'modpack', packEnabled: false } as const;

  beforeEach(async () => {
    const item = await given('fabric', 'flint-api', '0.96.4');
    saveContentManifest('fabric', { schemaVersion: 1, content: [{ ...item, ...ofPack }] });
    services.modrinth.requests.length = 0;
  });

  test('when its file was damaged', async () => {
    put('fabric', jar, 'damaged');
    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ repaired: 1 });
    expect(loadContentManifest('fabric').content).toMatchObject([ofPack]);
  });

  test.each([
    ['switched off', `${jar}.disabled`, false],
    ['renamed', 'mods/api.jar', true],
    ['sorted into a folder and switched off', 'mods/libraries/api.jar.disabled', false],
  ])('when its file was %s by hand', async (_how, filePath, enabled) => {
    mkdirSync(path.dirname(placeOf(filePath)), { recursive: true });
    renameSync(placeOf(jar), placeOf(filePath));
    put('fabric', 'mods/own.jar');
    const [before] = loadContentManifest('fabric').content;
    const renamed = { ...before, filePath, filename: path.basename(filePath), enabled };

    expect(await content.manifest.verifyAndRepair('fabric')).toMatchObject({ healthy: 1 });
    expect(services.modrinth.requestsTo('/data')).toEqual([]);
    expect(loadContentManifest('fabric').content).toEqual([renamed]);
    renameSync(placeOf(filePath), placeOf(jar));
    const { manifest } = await content.manifest.refresh('fabric');
    expect(manifest.content).toMatchObject([before!, { name: 'own', origin: 'user' }]);
  });

  test('when the whole folder was away for a while', async () => {
    const before = loadContentManifest('fabric');
    renameSync(placeOf('mods'), placeOf('mods-away'));
    expect(await content.manifest.refresh('fabric')).toMatchObject({ removed: 0 });
    renameSync(placeOf('mods-away'), placeOf('mods'));
    await content.manifest.refresh('fabric');
    expect(loadContentManifest('fabric')).toEqual(before);
  });

  test('when an empty folder stood in the place of the one that was away', async () => {
    const before = loadContentManifest('fabric');
    renameSync(placeOf('mods'), placeOf('mods-away'));
    put('fabric', 'mods/own.jar');
    expect(await content.manifest.refresh('fabric')).toMatchObject({ removed: 1, addedLocal: 1 });
    rmSync(placeOf('mods'), { recursive: true });
    renameSync(placeOf('mods-away'), placeOf('mods'));
    renameSync(placeOf(jar), placeOf('mods/api.jar'));
    await content.manifest.refresh('fabric');
    renameSync(placeOf('mods/api.jar'), placeOf(jar));
    await content.manifest.refresh('fabric');
    expect(loadContentManifest('fabric')).toMatchObject(before);
  });

  // Where letter case makes no difference, the link would be the file itself.
  test.runIf(platformInfo.isLinux)('when only the letter case of its name changed', async () => {
    const before = loadContentManifest('fabric');
    symlinkSync(placeOf(jar), placeOf(jar.toUpperCase().replace('MODS', 'mods')));
    Object.assign(platformInfo, { isLinux: false });
    try {
      await content.manifest.refresh('fabric');
    } finally {
      Object.assign(platformInfo, { isLinux: true });
    }
    expect(loadContentManifest('fabric')).toEqual(before);
  });
});

test('mods can be switched while a platform takes its time to tell what a file is', async () => {
  const { projectId, source, filePath } = await given('fabric', 'chainwork', '3.1.1');
  put('fabric', 'mods/renamed.jar', await bytesOf('flint-api', '0.96.4'));
  const answered = Promise.withResolvers<void>();
  services.modrinth.trouble('/v2', { until: answered.promise });
  services.modrinth.requests.length = 0;
  const refreshed = content.manifest.refresh('fabric');
  await until(() => expect(services.modrinth.requestsTo('/v2/version_files')).not.toEqual([]));
  expect(await content.mods.toggle('fabric', projectId, source)).toEqual({ success: true });
  renameSync(path.join(root, 'fabric/mods/renamed.jar'), path.join(root, 'fabric/mods/other.jar'));
  answered.resolve();
  expect((await refreshed).manifest.content).toMatchObject([
    { filePath: `${filePath}.disabled`, enabled: false },
    { filePath: 'mods/other.jar', name: 'Flint API' },
  ]);
});

test('mods can be switched, renamed and removed during a slow download, which respects that', async () => {
  const lanterns = await given('fabric', 'lanterns-everywhere', '2.0.0');
  const { projectId, source, filePath } = await given('fabric', 'chainwork', '3.1.1');
  const flint = await given('fabric', 'flint-api', '0.96.4');
  const update = async (slug: string, number: string) => {
    const { version, project } = await find(slug, number);
    const arrived = Promise.withResolvers<void>();
    services.modrinth.trouble('/data', { until: arrived.promise }, 1);
    services.modrinth.requests.length = 0;
    const options = { installDependencies: false };
    const installed = content.mods.install('fabric', version, project, options);
    await until(() => expect(services.modrinth.requestsTo('/data')).not.toEqual([]));
    return { installed, arrive: arrived.resolve };
  };

  let { installed, arrive } = await update('lanterns-everywhere', '2.1.0');
  expect(await content.mods.toggle('fabric', projectId, source)).toEqual({ success: true });
  await content.mods.toggle('fabric', lanterns.projectId, lanterns.source);
  await content.mods.remove('fabric', flint.projectId, flint.source);
  arrive();
  expect(await installed).toMatchObject({ success: true, item: { enabled: false } });
  const files = ['mods/lanterns-everywhere-2.1.0.jar.disabled', `${filePath}.disabled`];
  expect(filesOf('fabric')).toEqual(files.toSorted());
  expect(entriesOf('fabric')).toEqual(files);

  ({ installed, arrive } = await update('lanterns-everywhere', '2.0.0'));
  renameSync(path.join(root, 'fabric', files[0]!), path.join(root, 'fabric/mods/lights.jar'));
  arrive();
  expect(await installed).toMatchObject({ success: true });
  files[0] = 'mods/lanterns-everywhere-2.0.0.jar';
  expect(filesOf('fabric')).toEqual(files.toSorted());
  expect(entriesOf('fabric')).toEqual(files);

  ({ installed, arrive } = await update('lanterns-everywhere', '2.1.0'));
  await content.mods.remove('fabric', lanterns.projectId, lanterns.source);
  arrive();
  expect(await installed).toMatchObject({ failure: { reason: 'cancelled' } });
  expect(filesOf('fabric')).toEqual([`${filePath}.disabled`]);
});

test('an instance that was unlinked from its modpack is the player’s own', async () => {
  const modpackLink = { status: 'linked', name: 'Pack' } as ModpackLink;
  saveContentManifest('fabric', { schemaVersion: 1, content: [], modpackLink });
  instances.fabric!.modpackInfo = { projectId: 'p', versionId: 'v', source: 'modrinth' };
  expect(await content.manifest.setModpackLocked('fabric', true)).toBe(true);
  expect(await content.manifest.unlinkModpack('fabric')).toBe(true);
  expect(await content.manifest.getModpackLink('fabric')).toMatchObject({
    status: 'unlinked',
    locked: true,
    unlinkedAt: expect.any(String),
  });
  expect(instances.fabric!.modpackInfo).toBeUndefined();
  expect(await content.manifest.unlinkModpack('other')).toBe(false);
  expect(await content.manifest.getModpackLink('other')).toBeNull();
});
