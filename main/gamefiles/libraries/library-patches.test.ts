/*
 * Checks what `patchLibraryList` makes of a library list, first with small patches written in the
 * tests, then with the set from `builtInPatches`. The helper `patch` completes partial patches
 * into a set and runs them for one fixed Mac and game. Some tests of the built-in set pass the
 * patched list on to `resolveLibraries` and `resolveNatives`, which shows the URLs and paths that
 * come out at the end. The tests of that group share the global `endpointTable`, so its maker
 * address is set before each of them and put back after it.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { LibraryEntry } from '../../../bridge/records/version-json.ts';
import { endpointTable, replaceEndpoints } from '../../core/endpoints.ts';
import { builtInPatches } from './built-in-patches.ts';
import { patchLibraryList, type LibraryPatch } from './library-patches.ts';
import type { Platform } from './platform.ts';
import { resolveLibraries, resolveNatives } from './resolve-libraries.ts';

/**
 * `patchLibraryList` puts the game's `gameArch` in place of this `arch` before it checks the rules
 * of a patch. The resolve functions, however, get the host as it stands here.
 */
const MAC: Platform = { os: 'osx', arch: 'arm64', version: '23.1.0' };
/**
 * A patch with `minJava` is compared with `majorVersion`; the last test replaces that number to
 * play games with an older Java.
 */
const GAME = {
  gameArch: 'arm64',
  javaVersion: { component: 'java-runtime-gamma', majorVersion: 17 },
};
/**
 * Serves as main jar and as classifier alike. Where a test must see that a record was replaced, it
 * changes `sha1` to 'cd'.
 */
const file = { url: 'https://files.example/x', sha1: 'ab', size: 1 };

/**
 * The defaults stand before the spread of `one`. A patch whose `rules` list is empty applies on
 * this platform, so a test needs to name just the parts it is about.
 */
function patch(libraries: LibraryEntry[], ...patches: Omit<LibraryPatch, 'id' | 'rules'>[]) {
  const set = {
    formatVersion: 1,
    updatedAt: '',
    patches: patches.map((one) => ({ id: 'test', rules: [], ...one })),
  };
  return patchLibraryList(libraries, set, MAC, GAME);
}

describe('patchLibraryList', () => {
  // Each row holds a title, the library, the overrides and the expected library. In the first,
  // '^1' fits version 1, and only the third field of 'g:a:1:x@zip' changes, so the classifier and
  // the extension survive. In the second and third, `artifact` has no effect, because an override
  // replaces a main jar but never adds one. New classifiers are let in when the library has
  // natives or classifiers of its own, which is why the second library gets them and the plain one
  // doesn't.
  it.each<[string, LibraryEntry, LibraryPatch['libraryOverrides'], LibraryEntry]>([
    [
      'replaces records and removes natives',
      {
        name: 'g:a:1:x@zip',
        natives: { osx: 'natives-osx' },
        downloads: { artifact: file, classifiers: { 'natives-osx': file } },
      },
      [
        {
          match: { name: 'g:a', versionMatches: '^1' },
          override: {
            version: '2',
            artifact: { ...file, sha1: 'cd' },
            natives: null,
            classifiers: null,
          },
        },
      ],
      { name: 'g:a:2:x@zip', downloads: { artifact: { ...file, sha1: 'cd' } } },
    ],
    [
      'lays natives over those that are there',
      { name: 'g:a:1', natives: { osx: 'old', linux: 'same' } },
      [
        {
          match: { name: 'g:a' },
          override: { artifact: file, natives: { osx: 'new' }, classifiers: { new: file } },
        },
      ],
      {
        name: 'g:a:1',
        natives: { osx: 'new', linux: 'same' },
        downloads: { classifiers: { new: file } },
      },
    ],
    [
      'gives no natives to a plain library',
      { name: 'g:a:1' },
      [
        {
          match: { name: 'g:a' },
          override: { artifact: file, natives: { osx: 'new' }, classifiers: { new: file } },
        },
      ],
      { name: 'g:a:1' },
    ],
    [
      'drops an empty download record',
      { name: 'g:a:1', downloads: { classifiers: { old: file } } },
      [{ match: { name: 'g:a' }, override: { classifiers: null } }],
      { name: 'g:a:1' },
    ],
    [
      'takes the first override that fits',
      { name: 'g:a:1' },
      [
        { match: { name: 'g:a', versionMatches: '^2' }, override: { version: '3' } },
        { match: { name: 'g:a' }, override: { version: '4' } },
        { match: { name: 'g:a' }, override: { version: '5' } },
      ],
      { name: 'g:a:4' },
    ],
  ])('%s', (_, library, libraryOverrides, expected) => {
    // The caller's list must stay as it was: an override builds a new object, and this copy would
    // reveal a change made in place.
    const before = structuredClone(library);
    expect(patch([library], { libraryOverrides: libraryOverrides! })).toEqual([expected]);
    expect(library).toEqual(before);
  });

  // The first entry is passed over since 'g:a' is there. The second adds 'g:b', and only that lets
  // the third one in, so the order of the entries matters.
  it('adds libraries one after the other', () => {
    const added = patch([{ name: 'g:a:1' }], {
      additionalLibraries: [
        { onlyIfMissing: 'g:a', library: { name: 'g:no:1' } },
        { onlyIfPresent: 'g:a', onlyIfMissing: 'g:b', library: { name: 'g:b:1' } },
        { onlyIfPresent: 'g:b', library: { name: 'g:b:1:natives' } },
      ],
    });
    expect(added.map(({ name }) => name)).toEqual(['g:a:1', 'g:b:1', 'g:b:1:natives']);
  });

  // One row for each place where a classifier is looked for: the end of the coordinate, the values
  // of `natives` and the keys of `downloads.classifiers`.
  it.each<[string, LibraryEntry]>([
    ['its coordinate', { name: 'g:a:1:natives-new' }],
    ['its natives', { name: 'g:a:1', natives: { osx: 'natives-new' } }],
    ['its records', { name: 'g:a:1', downloads: { classifiers: { 'natives-new': file } } }],
  ])('skips a patch for a library with a classifier in %s', (_, library) => {
    // Both conditions must hold for the same library, not for two different ones.
    const anyLibrary = { nameMatches: '^g:', hasNativeClassifier: 'natives-new' };
    const additionalLibraries = [{ library: { name: 'g:b:1' } }];
    const patches = { skipIf: [{ anyLibrary }], additionalLibraries };
    expect(patch([library], patches)).toEqual([library]);
    // The coordinate must end in ':natives-new', so 'natives-newer' doesn't count. The patch then
    // applies, and its added library makes two.
    expect(patch([{ name: 'g:a:1:natives-newer' }], patches)).toHaveLength(2);
  });
});

describe('the built-in patches', () => {
  // Read while the tests are collected, before any hook runs, so this is the original address that
  // `afterEach` restores.
  const { MAKER_MAVEN_URL } = endpointTable;
  beforeEach(() => replaceEndpoints({ MAKER_MAVEN_URL: 'https://maven.example/releases' }));
  afterEach(() => replaceEndpoints({ MAKER_MAVEN_URL }));

  // The same coordinate occurs twice, once for the jar and once with natives. A match looks at
  // group, artifact and version, so an override that fits one entry also fits the other.
  const OLD_LWJGL3: LibraryEntry[] = [
    { name: 'org.lwjgl:lwjgl:3.2.2', downloads: { artifact: file } },
    {
      name: 'org.lwjgl:lwjgl:3.2.2',
      natives: { osx: 'natives-macos' },
      downloads: { artifact: file, classifiers: { 'natives-macos': file } },
    },
    { name: 'ca.weblite:java-objc-bridge:1.0.0', downloads: { artifact: file } },
  ];

  it('turn LWJGL 3 into one with natives for Apple silicon', () => {
    const patched = patchLibraryList(OLD_LWJGL3, builtInPatches(), MAC, GAME);
    const [libraries, natives] = [resolveLibraries(patched, MAC), resolveNatives(patched, MAC)];
    const central = `${endpointTable.MAVEN_CENTRAL_URL}org/lwjgl/`;
    // The new natives are libraries of their own, with the classifier in the coordinate. They come
    // out of `resolveLibraries`, and nothing is left to unpack.
    expect(natives).toEqual([]);
    // Two entries of the list become lwjgl 3.3.3, so the URLs are compared without repeats.
    expect([...new Set(libraries.map(({ url }) => url))]).toEqual([
      `${central}lwjgl/3.3.3/lwjgl-3.3.3.jar`,
      'https://maven.example/releases/ca/weblite/java-objc-bridge/1.1-trw.1/java-objc-bridge-1.1-trw.1.jar',
      `${central}lwjgl-tinyfd/3.3.3/lwjgl-tinyfd-3.3.3.jar`,
      `${central}lwjgl/3.3.3/lwjgl-3.3.3-natives-macos-arm64.jar`,
      `${central}lwjgl-tinyfd/3.3.3/lwjgl-tinyfd-3.3.3-natives-macos-arm64.jar`,
    ]);
  });

  // Here the natives still have to be unpacked: the platform library keeps its `natives` entry,
  // with another version and classifier.
  it('give LWJGL 2 natives for Apple silicon', () => {
    const old: LibraryEntry[] = [
      { name: 'org.lwjgl.lwjgl:lwjgl:2.9.2-nightly-20140822', downloads: { artifact: file } },
      { name: 'org.lwjgl.lwjgl:lwjgl_util:2.9.4-nightly-20150209', downloads: { artifact: file } },
      {
        name: 'org.lwjgl.lwjgl:lwjgl-platform:2.9.2-nightly-20140822',
        natives: { osx: 'natives-osx' },
        extract: { exclude: ['META-INF/'] },
      },
    ];
    const patched = patchLibraryList(old, builtInPatches(), MAC, GAME);
    expect(patched[0]!.name).toBe('org.lwjgl.lwjgl:lwjgl:2.9.4-nightly-20150209');
    // This library already has the version that the first one is raised to, and it stays
    // untouched.
    expect(patched[1]).toEqual(old[1]);
    // The `extract` rules come from the old entry: an override carries over the fields it doesn't
    // know.
    expect(resolveNatives(patched, MAC)).toMatchObject([
      {
        path: 'org/lwjgl/lwjgl/lwjgl-platform/2.9.4-trw.2/lwjgl-platform-2.9.4-trw.2-natives-macos-arm64.jar',
        extractRules: { exclude: ['META-INF/'] },
      },
    ]);
  });

  // In the second row the host is still Apple silicon. The game's architecture decides, so a game
  // that runs as x64 keeps its Intel libraries.
  it.each<[string, Platform, string]>([
    ['an Intel Mac', { ...MAC, arch: 'x64' }, 'x64'],
    ['a game that runs as x64', MAC, 'x64'],
    ['Linux', { ...MAC, os: 'linux' }, 'arm64'],
  ])('change nothing on %s', (_, host, gameArch) => {
    const game = { ...GAME, gameArch };
    expect(patchLibraryList(OLD_LWJGL3, builtInPatches(), host, game)).toEqual(OLD_LWJGL3);
  });

  // The added coordinate ends in the classifier that the LWJGL 3 patch looks for, so that patch is
  // skipped as a whole. The bridge still changes, since `skipIf` is checked for each patch
  // separately.
  it('leave LWJGL 3 alone that has the natives already, but not the rest', () => {
    const libraries = [...OLD_LWJGL3, { name: 'org.lwjgl:lwjgl:3.3.1:natives-macos-arm64' }];
    const patched = patchLibraryList(libraries, builtInPatches(), MAC, GAME);
    expect(patched.map(({ name }) => name)).toEqual([
      'org.lwjgl:lwjgl:3.2.2',
      'org.lwjgl:lwjgl:3.2.2',
      'ca.weblite:java-objc-bridge:1.1-trw.1',
      'org.lwjgl:lwjgl:3.3.1:natives-macos-arm64',
    ]);
  });

  // The columns are the Java version, the expected bridge and the expected LWJGL. Java 16 is
  // enough for the newer bridge but not for LWJGL 3.3.3, which comes with 17.
  it.each([
    [8, '1.0.0', '3.2.2'],
    [16, '1.1', '3.2.2'],
    [17, '1.1', '3.3.3'],
  ])('without libraries of the maker, use public ones that work with Java %d', (...expected) => {
    const [majorVersion, bridge, lwjgl] = expected;
    replaceEndpoints({ MAKER_MAVEN_URL: '' });
    const libraries = [
      ...OLD_LWJGL3,
      { name: 'org.lwjgl:lwjgl-glfw:3.2.2' },
      { name: 'net.java.dev.jna:jna:4.4.0' },
      { name: 'org.lwjgl.lwjgl:lwjgl:2.9.0' },
    ];
    const game = { ...GAME, javaVersion: { ...GAME.javaVersion, majorVersion } };
    const patched = patchLibraryList(libraries, builtInPatches(), MAC, game);
    const names = patched.map(({ name }) => name);
    // Overrides keep a library's position and additions go to the end, so places 2 to 5 hold the
    // bridge and the three libraries added above.
    expect(names.slice(2, 6)).toEqual([
      `ca.weblite:java-objc-bridge:${bridge}`,
      `org.lwjgl:lwjgl-glfw:${lwjgl}`,
      'net.java.dev.jna:jna:5.12.1',
      'org.lwjgl.lwjgl:lwjgl:2.9.0',
    ]);
    const natives = 'org.lwjgl:lwjgl-glfw:3.3.3:natives-macos-arm64';
    expect(names.includes(natives)).toBe(majorVersion === 17);
  });
});
