/*
 * Checks how a version's description becomes launchable: the merge with its parents, the defaults
 * filled in, the errors raised, and the choice of libraries and processor. The first tests take
 * real-looking manifests from test services, the later ones pass small hand-made descriptions to
 * the same resolver. The services, the temporary folder and the cache are made once and shared by
 * all tests. The endpoints must be replaced before the cache fetches anything, or the requests
 * would go to the usual addresses.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { LibraryEntry, VersionJson } from '../../../bridge/records/version-json.ts';
import { startServices, type Services } from '../../../tests/services/all.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { builtInPatches } from '../libraries/built-in-patches.ts';
import type { Platform } from '../libraries/platform.ts';
import { latestFabricMetaLoader } from './fabric-meta.ts';
import { mergeVersions } from './merge-versions.ts';
import { VersionCache, type VersionSource } from './version-cache.ts';
import { VersionResolver, type ResolverOptions } from './version-resolver.ts';

const LINUX: Platform = { os: 'linux', arch: 'x64', version: '6.1' };
const MAC: Platform = { os: 'osx', arch: 'arm64', version: '23.1' };

let services: Services;
let home: string;
let cache: VersionCache;

beforeAll(async () => {
  services = await startServices();
  replaceEndpoints(services.endpoints);
  home = mkdtempSync(path.join(tmpdir(), 'resolver-'));
  // Both folders of the cache lie under the temporary home, so removing that one folder at the end
  // clears everything the tests have stored.
  cache = new VersionCache({ versionsDir: path.join(home, 'versions'), manifestsDir: home });
});
afterAll(async () => {
  await services.stop();
  rmSync(home, { recursive: true });
});

/**
 * By default the patches are a promise that fails. On the Linux host the resolver returns the
 * libraries before it asks for patches, so a test that passes with these defaults also shows that
 * none were fetched. Tests about patches override the host and both functions.
 */
function resolver(options: Partial<ResolverOptions> = {}): VersionResolver {
  return new VersionResolver({
    host: LINUX,
    getPatches: () => Promise.reject(new Error('not needed')),
    arePatchesDisabled: () => false,
    ...options,
  });
}

const resolve = (version: VersionJson) => resolver().resolve(version, cache);

async function newestOf(gameType: string): Promise<VersionSource> {
  // The second vanilla entry is the one the table below expects, 1.20.4. For the loaders it is the
  // first entry of their own manifest.
  if (gameType === 'vanilla') return (await cache.getVanillaManifest()).versions[1]!;
  return (await cache.getModdedManifest(gameType)).versions[0]!;
}

// The column `java` is taken out and compared apart, because the result holds it inside
// `javaVersion`. The Babric row names two versions: the game asks for 8, which is below the 17
// that the resolver demands for Babric, so 17 becomes `javaVersion` and 8 is kept as
// `gameJavaVersion`.
test.each([
  [
    'vanilla',
    { id: '1.20.4', jar: '1.20.4', mainClass: 'net.minecraft.client.main.Main', java: 17 },
  ],
  [
    'fabric',
    {
      id: 'fabric-loader-0.15.3-23w51b',
      jar: '23w51b',
      mainClass: 'net.fabricmc.loader.impl.launch.knot.KnotClient',
      java: 17,
    },
  ],
  [
    'legacy-fabric',
    {
      id: 'fabric-loader-0.15.3-1.12.2',
      jar: '1.12.2',
      mainClass: 'net.fabricmc.loader.impl.launch.knot.KnotClient',
      java: 8,
    },
  ],
  [
    'babric',
    {
      id: 'fabric-loader-0.15.3-b1.7.3',
      jar: 'b1.7.3',
      mainClass: 'net.fabricmc.loader.impl.launch.knot.KnotClient',
      gameJavaVersion: { component: 'jre-legacy', majorVersion: 8 },
      java: 17,
    },
  ],
  [
    'ornithe',
    {
      id: 'fabric-loader-0.15.3-1.12.2-ornithe-gen2',
      jar: '1.12.2-vanilla',
      mainClass: 'net.fabricmc.loader.impl.launch.knot.KnotClient',
      java: 8,
    },
  ],
])('a %s version becomes launchable', async (gameType, { java, ...expected }) => {
  const version = await resolve(await cache.getVersionJson(await newestOf(gameType)));
  expect(version).toMatchObject({ ...expected, gameType, gameArch: 'x64' });
  expect(version.javaVersion.majorVersion).toBe(java);
  expect(version.clientDownload?.url).toMatch(/client\.jar$/);
  // Holds for versions with and without `assets` of their own, since the resolver falls back to
  // the id of the asset index.
  expect(version.assetIndex.id).toBe(version.assets);
  // What the game can't start without, however the parent lists its arguments.
  expect(version.arguments.game).toContain('${auth_player_name}');
  expect(version.arguments.jvm).toContain('${classpath}');
  if (gameType !== 'vanilla') {
    // A child's arguments follow its parent's, so the loader's own JVM argument has to be the last
    // one.
    expect(version.arguments.jvm.at(-1)).toMatch(/^-DFabricMcEmu/);
    // The libraries of the child come before those of the parent, so the loader's first library
    // leads the merged list.
    expect(version.libraries[0]!.name).toBe('org.ow2.asm:asm:9.6');
  }
});

test('a loader without builds for a game version is no failure, however its service says so', async () => {
  // If one of the three calls rejected, `Promise.all` would reject too and the test would fail.
  // Three times undefined therefore means that each kind of answer was understood as "no builds".
  const answers = ['fabric', 'quilt', 'ornithe'].map((loader) =>
    latestFabricMetaLoader(loader, 'b1.7.3'),
  );
  expect(await Promise.all(answers)).toEqual([undefined, undefined, undefined]);
});

test('a beta that leads the list of Quilt is not what players get', async () => {
  expect(await latestFabricMetaLoader('quilt', '1.20.4')).toBe('0.15.3');
  const { versions } = await cache.getModdedManifest('quilt');
  // The manifest is narrowed to one game version, because each game version has a recommended
  // loader of its own. The beta stays in the list and keeps its first place, but the mark goes to
  // 0.15.3, the same build that `latestFabricMetaLoader` returns.
  const forGame = versions.filter(({ minecraft }) => minecraft === '1.20.4');
  expect(forGame.map(({ loader, recommended }) => [loader, recommended])).toEqual([
    ['0.16.0-beta.1', false],
    ['0.15.3', true],
    ['0.15.2', false],
  ]);
});

test('Ornithe gets its newer libraries, in place of the old ones and besides them', async () => {
  const version = await resolve(await cache.getVersionJson(await newestOf('ornithe')));
  const names = version.libraries.map((library) => library.name);
  expect(names).toContain('org.apache.logging.log4j:log4j-core:2.22.0');
  // The replaced 1.12 is still listed after 1.13, but flagged as off the class path.
  // `toMatchObject` also compares the length of an array, so a third launchwrapper would fail
  // here.
  const launchwrappers = version.libraries.filter(({ name }) => name.includes(':launchwrapper:'));
  expect(launchwrappers).toMatchObject([
    { name: 'net.minecraft:launchwrapper:1.13' },
    { name: 'net.minecraft:launchwrapper:1.12', includeInClasspath: false },
  ]);
});

describe('merging', () => {
  // The ids are only defaults: a test may override them, since its own fields are spread last.
  const merged = (parent: Partial<VersionJson>, child: Partial<VersionJson>) =>
    mergeVersions({ id: 'parent', ...parent }, { id: 'child', ...child });

  // Each row holds a parent, a child and the arguments expected from the two. The new form is a
  // pair of lists and is joined, parent first. The old form is one string and is not joined: the
  // child's string "b" wins over the parent's list, and the parent's string is used only if the
  // child brings no arguments.
  test.each<[string, Partial<VersionJson>, Partial<VersionJson>, object]>([
    [
      'lists of arguments follow each other',
      { arguments: { game: ['a'], jvm: ['j'] } },
      { arguments: { game: ['b'] } },
      { arguments: { game: ['a', 'b'], jvm: ['j'], 'default-user-jvm': [] } },
    ],
    [
      'the child’s arguments in the old form replace the parent’s',
      { arguments: { game: ['a'] } },
      { minecraftArguments: 'b' },
      { minecraftArguments: 'b' },
    ],
    [
      'the parent’s arguments in the old form are inherited',
      { minecraftArguments: 'a' },
      {},
      { minecraftArguments: 'a' },
    ],
  ])('%s', (_, parent, child, expected) => {
    const { arguments: lists, minecraftArguments } = merged(parent, child);
    // `toEqual` ignores keys that are undefined. A row that expects only `minecraftArguments` thus
    // also proves that no lists are left beside it.
    expect({ arguments: lists, minecraftArguments }).toEqual(expected);
  });

  // Mixed forms end up as lists. The parent's string is split at spaces and line breaks, and the
  // blanks at both ends must not yield empty arguments: three words remain, and the child's
  // "--tweak" becomes the fourth.
  test('the child’s list of arguments follows the parent’s in the old form', () => {
    const { minecraftArguments, arguments: lists } = merged(
      { minecraftArguments: ' --username ${auth_player_name}\n--demo ' },
      { arguments: { game: ['--tweak'], jvm: ['-Dx'] } },
    );
    expect(minecraftArguments).toBeUndefined();
    expect(lists?.game).toEqual(['--username', '${auth_player_name}', '--demo', '--tweak']);
    // The old form says nothing about the JVM, so the usual JVM arguments have to be supplied, or
    // the game would start without a class path. Only the last three are compared; the child's
    // "-Dx" comes after them.
    expect(lists?.jvm?.slice(-3)).toEqual(['-cp', '${classpath}', '-Dx']);
  });

  // Libraries compete by group, name and classifier, not by version. Version 2 of "g:shared"
  // displaces version 1, both plain and for Linux, while the Windows natives have no rival and
  // stay. "asm" displaces "asm-all" although the names differ. "g:tool:2" is itself off the class
  // path, so it displaces nothing.
  test('the child’s libraries push the parent’s off the class path', () => {
    const { libraries } = merged(
      {
        libraries: [
          { name: 'org.ow2.asm:asm-all:5.2' },
          { name: 'g:shared:1' },
          { name: 'g:shared:1:natives-linux' },
          { name: 'g:shared:1:natives-windows' },
          { name: 'g:tool:1' },
        ],
      },
      {
        libraries: [
          { name: 'org.ow2.asm:asm:9.6' },
          { name: 'g:shared:2' },
          { name: 'g:shared:2:natives-linux' },
          { name: 'g:tool:2', includeInClasspath: false },
        ],
      },
    );
    expect(libraries?.filter((library) => library.includeInClasspath !== false)).toEqual([
      { name: 'org.ow2.asm:asm:9.6' },
      { name: 'g:shared:2' },
      { name: 'g:shared:2:natives-linux' },
      { name: 'g:shared:1:natives-windows' },
      { name: 'g:tool:1' },
    ]);
    // Nothing is dropped from the list: 5 from the parent and 4 from the child make 9. Five are on
    // the class path, and the other four are "asm-all", two of "g:shared:1" and "g:tool:2".
    expect(libraries).toHaveLength(9);
  });

  test('downloads are replaced by kind, and jar mods are not inherited', () => {
    const file = (url: string) => ({ url, sha1: '', size: 1 });
    const version = merged(
      {
        downloads: { client: file('a'), server: file('b') },
        jar: 'other',
        jarMods: { base: { url: '', sha1: '' }, files: [] },
        inheritsFrom: 'x',
      },
      { downloads: { client: file('c') } },
    );
    // The child's client "c" replaces "a", while the server "b" is inherited because the child
    // names none. The comparison is of the whole object, so a leftover `jarMods` or `inheritsFrom`
    // would fail it.
    expect(version).toEqual({
      id: 'child',
      jar: 'other',
      libraries: [],
      downloads: { client: file('c'), server: file('b') },
    });
  });
});

describe('resolving', () => {
  const assetIndex = { id: '5', url: '', sha1: '', size: 1 };
  // The least that the resolver accepts: without a main class or an asset index it throws.
  const complete: VersionJson = { id: 'own', mainClass: 'Main', assetIndex };

  test('fills in what a bare description leaves out', async () => {
    expect(await resolve(complete)).toEqual({
      id: 'own',
      type: 'release',
      gameType: 'vanilla',
      mainClass: 'Main',
      arguments: { game: [], jvm: [], defaultUserJvm: [] },
      libraries: [],
      jar: 'own',
      assets: '5',
      assetIndex,
      javaVersion: { component: 'jre-legacy', majorVersion: 8 },
      gameArch: 'x64',
    });
    // No library points to a loader here, so the jar mods alone decide that the game type is
    // "custom".
    const jarMods = { base: { url: '', sha1: '' }, files: ['a.jar'] };
    expect(await resolve({ ...complete, jarMods })).toMatchObject({ gameType: 'custom', jarMods });
  });

  // The change is spread over the complete description, so an undefined value removes a field. A
  // version that names itself as its parent is not reported as a circle: it was never stored, so
  // the search for the parent fails first.
  test.each<[object, string, string]>([
    [{ assetIndex: undefined }, 'INVALID_VERSION_JSON', 'Version own has no asset index'],
    [{ mainClass: ' ' }, 'INVALID_VERSION_JSON', 'Version own has no main class (raw: " ")'],
    [{ inheritsFrom: 'own' }, 'VERSION_NOT_FOUND', 'Parent version not found: own'],
    [{ inheritsFrom: '1.0-vanilla' }, 'VERSION_NOT_FOUND', 'Parent version not found: 1.0-vanilla'],
  ])('refuses %o', async (change, code, message) => {
    await expect(resolve({ ...complete, ...change })).rejects.toMatchObject({ code, message });
  });

  test('refuses versions that extend each other', async () => {
    const circle = { ...complete, id: 'a', inheritsFrom: 'b' };
    const stored: Record<string, VersionJson> = { a: circle, b: { id: 'b', inheritsFrom: 'a' } };
    // Only the reading of stored versions is replaced; the rest comes from the real cache through
    // the prototype. Both parents are found this way, so no version list is needed. The walk goes
    // from a to b and back to a, which is why the message names a.
    const reader = Object.assign(Object.create(cache) as VersionCache, {
      readStoredVersion: async (id: string) => stored[id],
    });
    await expect(resolver().resolve(circle, reader)).rejects.toMatchObject({
      code: 'CIRCULAR_DEPENDENCY',
      message: 'Circular dependency detected: a',
    });
  });

  // The columns after the name are the host, the architecture of a Java the player has chosen,
  // whether patches are disabled, and whether the library must change. Only macOS with arm64 and
  // patches enabled gives true. In the second row the chosen x64 outweighs the arm64 of the host.
  test.each<[string, Platform, string | undefined, boolean, boolean]>([
    ['a Mac of today', MAC, undefined, false, true],
    ['a game for the older processor', MAC, 'x64', false, false],
    ['an older Mac', { ...MAC, arch: 'x64' }, undefined, false, false],
    ['a player who wants none', MAC, undefined, true, false],
    ['another system', { ...LINUX, arch: 'arm64' }, undefined, false, false],
  ])('patches the libraries for %s: $4', async (_, host, gameArch, disabled, isPatched) => {
    // The match names no version, so it fits "g:a:1", and the override turns that into "g:a:2".
    const patch = {
      id: 'newer',
      rules: [],
      minJava: 17,
      libraryOverrides: [{ match: { name: 'g:a' }, override: { version: '2' } }],
    };
    const options: ResolverOptions = {
      host,
      getPatches: async () => ({ formatVersion: 1, updatedAt: '', patches: [patch] }),
      arePatchesDisabled: () => disabled,
    };
    // Java 17 meets the patch's `minJava` of 17, so that condition does not hold the patch back in
    // any row.
    const javaVersion = { component: 'java-runtime-gamma', majorVersion: 17 };
    const version = { ...complete, javaVersion, libraries: [{ name: 'g:a:1' }] };
    const { libraries } = await resolver(options).resolve(version, cache, { gameArch });
    expect(libraries).toEqual([{ name: isPatched ? 'g:a:2' : 'g:a:1' }]);
  });

  // The old way to list natives: one entry with a classifier for each system and no word about the
  // processor.
  const oldNatives: LibraryEntry = {
    name: 'org.lwjgl.lwjgl:lwjgl-platform:2.9.1',
    natives: { linux: 'natives-linux', osx: 'natives-osx', windows: 'natives-windows' },
  };
  // The newer way: the natives are a library of their own, with the classifier as the last part of
  // the name.
  const newNatives = (classifier: string) => ({ name: `org.lwjgl:lwjgl:3.3.3:${classifier}` });

  // The last column is the architecture the game has to run as. A Mac falls back to x64 if LWJGL
  // still has no natives for arm64 after patching. ARM Windows falls back too, but its libraries
  // are not patched at all. On Linux the architecture stays as it is.
  test.each<[string, LibraryEntry[], { disabled?: boolean; host?: Platform }, string]>([
    ['an old version that patches help', [oldNatives], {}, 'arm64'],
    ['an old version without patches', [oldNatives], { disabled: true }, 'x64'],
    [
      'an old version that no patch fits',
      [{ ...oldNatives, name: 'org.lwjgl.lwjgl:lwjgl-platform:2.9.3' }],
      {},
      'x64',
    ],
    ['a version for Intel', [newNatives('natives-macos')], { disabled: true }, 'x64'],
    [
      'a version for both processors',
      [newNatives('natives-macos'), newNatives('natives-macos-arm64')],
      { disabled: true },
      'arm64',
    ],
    ['a version without LWJGL', [{ name: 'g:a:1' }], {}, 'arm64'],
    ['an old version on Windows', [oldNatives], { host: { ...MAC, os: 'windows' } }, 'x64'],
    ['an old version on Linux', [oldNatives], { host: { ...MAC, os: 'linux' } }, 'arm64'],
  ])('on ARM, %s runs as $3', async (_, libraries, { disabled = false, host = MAC }, gameArch) => {
    const options: ResolverOptions = {
      host,
      // These are the patches that ship with the program, so the rows depend on which LWJGL
      // versions they cover: 2.9.1 is covered, 2.9.3 is not.
      getPatches: async () => builtInPatches(),
      arePatchesDisabled: () => disabled,
    };
    const version = await resolver(options).resolve({ ...complete, libraries }, cache);
    expect(version.gameArch).toBe(gameArch);
    // With x64 the libraries must come out as they were listed, even if patches were tried before
    // the fallback.
    if (gameArch === 'x64') expect(version.libraries).toEqual(libraries);
  });
});
