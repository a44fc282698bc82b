/*
 * Checks how a version's library list becomes files to download, natives to unpack and a class
 * path. `resolveLibraries` and `resolveNatives` pick the entries for a platform and work out a
 * path and a URL for each, and `getClasspath` turns such paths into absolute ones. The platform is
 * passed in, so the results don't depend on the machine that runs the tests.
 */
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import type { LibraryEntry } from '../../../bridge/records/version-json.ts';
import { endpointTable } from '../../core/endpoints.ts';
import type { Platform } from './platform.ts';
import { getClasspath, resolveLibraries, resolveNatives } from './resolve-libraries.ts';

const platform = (os: Platform['os'], arch = 'x64'): Platform => ({ os, arch, version: '10.0' });
const LINUX = platform('linux');

const libraryAt = (at: string) => ({ name: 'g:a:1', path: at, url: '' });
const names = (libraries: { name: string }[]) => libraries.map((library) => library.name);

describe('resolveLibraries', () => {
  const artifact = { path: 'own/path.jar', url: 'https://files.example/x', sha1: 'ab', size: 1 };

  // The rows go from the most exact source to the most general: the record's own URL, the record's
  // path in the library's repository, then the path made from the coordinate. In the second and
  // third, 'http' also becomes 'https'.
  it.each<[string, Omit<LibraryEntry, 'name'>, { path: string; url: string }]>([
    [
      'the download record',
      { downloads: { artifact } },
      { path: artifact.path, url: artifact.url },
    ],
    [
      'the path of the record in the library’s own repository',
      { url: 'http://maven.example', downloads: { artifact: { ...artifact, url: '' } } },
      { path: 'own/path.jar', url: 'https://maven.example/own/path.jar' },
    ],
    [
      'the coordinate in Forge’s repository, which has moved',
      { url: 'http://files.minecraftforge.net/maven/' },
      { path: 'g/a/1/a-1.jar', url: 'https://maven.minecraftforge.net/g/a/1/a-1.jar' },
    ],
    [
      'the coordinate in the game’s repository',
      {},
      { path: 'g/a/1/a-1.jar', url: `${endpointTable.MINECRAFT_LIBRARIES_URL}g/a/1/a-1.jar` },
    ],
  ])('finds a library by %s', (_, library, expected) => {
    expect(resolveLibraries([{ name: 'g:a:1', ...library }], LINUX)).toMatchObject([expected]);
  });

  // The path and the URL of the record are still used; what the result lacks is the `artifact`
  // itself.
  it('drops a download record that names no hash', () => {
    const library = { name: 'g:a:1', downloads: { artifact: { ...artifact, sha1: '' } } };
    expect(resolveLibraries([library], LINUX)).toEqual([
      { name: 'g:a:1', path: artifact.path, url: artifact.url },
    ]);
  });

  // Without options the list is meant for the class path, so the installer's library is left out
  // while the one made here stays. For a download it is the other way round. The library with
  // `natives` is in neither list, as `resolveNatives` deals with it.
  it('selects the libraries for the class path, or for the download', () => {
    const libraries: LibraryEntry[] = [
      { name: 'g:plain:1' },
      { name: 'g:mac:1', rules: [{ action: 'allow', os: { name: 'osx' } }] },
      { name: 'g:natives:1', natives: { linux: 'natives-linux' } },
      { name: 'g:installer:1', includeInClasspath: false },
      { name: 'g:made-here:1', downloadable: false },
      { name: 'g:no-address:1', downloads: { artifact: { ...artifact, url: '' } } },
    ];
    expect(names(resolveLibraries(libraries, LINUX))).toEqual([
      'g:plain:1',
      'g:made-here:1',
      'g:no-address:1',
    ]);
    const toDownload = { forClasspath: false, skipNonDownloadable: true };
    expect(names(resolveLibraries(libraries, LINUX, toDownload))).toEqual([
      'g:plain:1',
      'g:installer:1',
    ]);
  });

  // The three jars belong to one library, and only the one that suits the processor may stay. The
  // ARM jar stands first in the list, so simply taking the first would fail for x64 and x86.
  it.each([
    ['x64', ['windows']],
    ['arm64', ['windows-arm64']],
    ['x86', ['windows']],
  ])('keeps one jar of natives for %s', (arch, kept) => {
    const classifiers = ['windows-arm64', 'windows', 'windows-arm64-extra'];
    const libraries = [
      { name: 'org.lwjgl:lwjgl:3.3.3' },
      ...classifiers.map((classifier) => ({ name: `org.lwjgl:lwjgl:3.3.3:natives-${classifier}` })),
      // Of another library, and the only one.
      { name: 'org.lwjgl:lwjgl-stb:3.3.3:natives-windows-arm64' },
    ];
    // 'windows-arm64-extra' stays for every processor. So do the natives of lwjgl-stb: the choice
    // is made within one library, and there they have no rival.
    expect(names(resolveLibraries(libraries, platform('windows', arch)))).toEqual([
      'org.lwjgl:lwjgl:3.3.3',
      ...kept.map((classifier) => `org.lwjgl:lwjgl:3.3.3:natives-${classifier}`),
      'org.lwjgl:lwjgl:3.3.3:natives-windows-arm64-extra',
      'org.lwjgl:lwjgl-stb:3.3.3:natives-windows-arm64',
    ]);
  });
});

describe('resolveNatives', () => {
  const file = { url: 'https://files.example/natives', sha1: 'ab', size: 1 };

  it.each([
    ['x86', 'natives-windows-32'],
    ['x64', 'natives-windows-64'],
    ['arm64', 'natives-windows-64'],
  ])('takes the natives of %s', (arch, classifier) => {
    // '${arch}' is plain text in single quotes, a placeholder in the version file. It becomes 32
    // for x86 and 64 for x64, and also 64 for arm64.
    const library: LibraryEntry = {
      name: 'g:a:1',
      natives: { windows: 'natives-windows-${arch}' },
      downloads: { classifiers: { [classifier]: file } },
      extract: { exclude: ['META-INF/'] },
    };
    // The classifier goes into the path, while `name` stays the plain coordinate. `extract` is
    // handed on as `extractRules`, which `extractNatives` reads.
    expect(resolveNatives([library], platform('windows', arch))).toEqual([
      {
        name: 'g:a:1',
        path: `g/a/1/a-1-${classifier}.jar`,
        artifact: file,
        extractRules: { exclude: ['META-INF/'] },
      },
    ]);
  });

  // The plain library has no natives, a:1 is ruled out on Linux, a:2 has natives for macOS only,
  // and a:3 names neither a record nor a repository. That leaves a:4; a:5 would fit as well but is
  // the same library in another version.
  it('takes the first fitting entry of a library', () => {
    const natives = { linux: 'natives-linux' };
    const libraries: LibraryEntry[] = [
      { name: 'g:plain:1' },
      {
        name: 'g:a:1',
        natives,
        rules: [{ action: 'allow', os: { name: 'osx' } }],
        url: 'https://m',
      },
      { name: 'g:a:2', natives: { osx: 'natives-osx' }, url: 'https://m' },
      { name: 'g:a:3', natives },
      { name: 'g:a:4', natives, url: 'http://maven.example' },
      { name: 'g:a:5', natives, url: 'https://maven.example' },
    ];
    const file = 'g/a/4/a-4-natives-linux.jar';
    expect(resolveNatives(libraries, LINUX)).toEqual([
      {
        name: 'g:a:4',
        path: file,
        artifact: { path: file, url: `https://maven.example/${file}`, sha1: '', size: 0 },
      },
    ]);
  });
});

describe('getClasspath', () => {
  // `path.resolve` gives an absolute path in the form of the system that runs the tests, so the
  // comparison also holds on Windows.
  const librariesDir = path.resolve('/data/libraries');

  // A repeated jar keeps its first position, and the client's path is taken as it is, not joined
  // to the folder.
  it('names every jar once and the client last', () => {
    const libraries = ['b/b.jar', 'a.jar', 'b/b.jar'].map(libraryAt);
    expect(getClasspath(libraries, librariesDir, 'client.jar')).toEqual([
      path.join(librariesDir, 'b', 'b.jar'),
      path.join(librariesDir, 'a.jar'),
      'client.jar',
    ]);
  });

  // A download record can set the path freely, as 'own/path.jar' above shows, so it is checked
  // when it is joined to the folder.
  it('refuses a path that leaves the libraries folder', () => {
    expect(() => getClasspath([libraryAt('../evil.jar')], librariesDir, 'client.jar')).toThrow(
      /^Refusing /,
    );
  });
});
