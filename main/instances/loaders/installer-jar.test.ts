/*
 * Builds small installer jars, parses them, and checks both the returned version and what was
 * unpacked into `libraries`. The `parse` helper does this for a set of entries given by name,
 * while `old` and `dataOf` make profiles for the two forms of installers. The last test needs no
 * jar: it passes plain records to `injectServerMappings`.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { whenFlushFails } from '../../../tests/failing-flush.ts';
import { jar, type Entries } from '../../../tests/services/archives.ts';
import { parseLoaderInstaller } from './installer-jar.ts';
import { injectServerMappings } from './server-mappings.ts';

/**
 * Each test gets a new folder, since several check that a file or the whole `libraries` folder is
 * absent.
 */
let folder: string;
beforeEach(() => void (folder = mkdtempSync(path.join(tmpdir(), 'installer-'))));
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Strings become entries as they are, and objects become JSON. An error of the parser rejects the
 * returned promise, which the tests of refusals rely on.
 */
async function parse(entries: Record<string, object | string>) {
  const texts = Object.entries(entries).map(([name, content]) => [
    name,
    typeof content === 'string' ? content : JSON.stringify(content),
  ]);
  const file = path.join(folder, 'installer.jar');
  writeFileSync(file, await jar(Object.fromEntries(texts) as Entries));
  const build = { rawLoaderVersion: '1.20.1-47.2.0' };
  return parseLoaderInstaller(file, build, path.join(folder, 'libraries'));
}

const profile = 'install_profile.json';
const version = { 'version.json': { id: 'x' } };
/**
 * `{ROOT}` has no leading slash, so the parser must pass it on unchanged; only `client` can name
 * an entry.
 */
const dataOf = (client: string) => ({ data: { KEY: { client, server: '{ROOT}' } } });
/**
 * Having `versionInfo` is what makes this a profile of the first form.
 */
const old = (path: string) => ({
  install: { filePath: 'forge.jar', path, minecraft: '1.5.2' },
  versionInfo: { id: 'x' },
});

// The first value is both the test's title and a part of the expected message. The case with the
// unsafe coordinate includes `forge.jar`, as the parser would otherwise stop at the missing entry
// before it checks the path.
test.each<[string, Record<string, object | string>]>([
  ['Format 1 installer missing bundled jar: forge.jar', { [profile]: old('a:b:1') }],
  ['Refusing unsafe traversal segment', { [profile]: old('a:..:../../..'), 'forge.jar': '' }],
  ['Format 2 installer missing install_profile.json', {}],
  ['Format 2 installer missing version.json', { [profile]: {} }],
  ['This is a known upstream bug.', { [profile]: { data: [] }, ...version }],
  [
    'Installer data entry missing from ZIP: /data/client.lzma',
    { [profile]: dataOf('/data/client.lzma'), ...version },
  ],
])('an unusable installer of either form is refused: %s', async (reason, entries) => {
  await expect(parse(entries)).rejects.toThrow(reason);
  // A refusal must come before anything is unpacked.
  expect(existsSync(path.join(folder, 'libraries'))).toBe(false);
});

// The name is split at its dots: `client.lzma` gives the classifier `client` and the extension
// `lzma`, while `patches` has no extension and gets `bin`.
test.each([
  ['data/client.lzma', 'client@lzma', 'client.lzma'],
  ['data/patches', 'patches@bin', 'patches.bin'],
])('the data entry %s becomes a library', async (entry, ending, file) => {
  const entries = { [profile]: dataOf(`/${entry}`), ...version, [entry]: 'content' };
  const { data, libraries } = await parse(entries);
  // The dashes of 1.20.1-47.2.0 become dots in the artifact's name, but stay in the version.
  const artifact = '1.20.1.47.2.0-installer-extracts';
  const name = `app.tarnwick.launcher:${artifact}:1.20.1-47.2.0:${ending}`;
  expect(data).toEqual({ KEY: { client: `[${name}]`, server: '{ROOT}' } });
  expect(libraries).toEqual([{ name, includeInClasspath: false, downloadable: false }]);
  const target = `app/tarnwick/launcher/${artifact}/1.20.1-47.2.0/${artifact}-1.20.1-47.2.0-${file}`;
  expect(readFileSync(path.join(folder, 'libraries', target), 'utf8')).toBe('content');
});

test('a library that the installer carries is not asked of a repository', async () => {
  const libraries = [{ name: 'a:b:1' }, { name: 'c:d:2' }];
  const parsed = await parse({
    [profile]: { libraries: [{ name: 'e:f:3' }] },
    'version.json': { id: 'x', libraries },
    'maven/a/b/1/b-1.jar': 'carried',
  });
  // Only `a:b:1` has an entry at its Maven path below `maven/`. The profile's library comes after
  // the version's own and stays off the class path, as it serves the processors.
  expect(parsed.libraries).toEqual([
    { name: 'a:b:1', downloadable: false },
    { name: 'c:d:2' },
    { name: 'e:f:3', includeInClasspath: false },
  ]);
});

test('a library that the drive may lose doesn’t count as unpacked', async () => {
  // Uses the first form because its errors reach the caller. In the second, a bundled library that
  // can't be unpacked only causes a warning and is left to be downloaded.
  const parsing = () => parse({ [profile]: old('a:b:1'), 'forge.jar': 'carried' });
  expect(await whenFlushFails('EIO', parsing)).toHaveProperty('code', 'EIO');
  expect(existsSync(path.join(folder, 'libraries/a/b/1/b-1.jar'))).toBe(false);
});

test('the server’s mappings come along only for an installer that reads them', () => {
  const mappings = 'net.minecraft:server:1.20.1:mappings@txt';
  const file = { url: 'https://maker/server.txt', sha1: 'a', size: 1 };
  const game = { id: '1.20.1', downloads: { server_mappings: file } };
  const processor = { jar: 'a:b:1', classpath: [], args: [`[${mappings}]`] };
  const reader = { id: 'x', processors: [processor] };
  const injected = injectServerMappings(reader, game);
  expect(injected.libraries).toMatchObject([
    { name: mappings, downloads: { artifact: file }, includeInClasspath: false },
  ]);
  // A second pass must return the very same object, so the library isn't added twice.
  expect(injectServerMappings(injected, game)).toBe(injected);
  expect(injectServerMappings({ id: 'x' }, game)).toEqual({ id: 'x' });
  // This game's record has no server mappings to offer, so even a version that reads them comes
  // back as it was.
  expect(injectServerMappings(reader, { id: '1.12.2' })).toBe(reader);
});
