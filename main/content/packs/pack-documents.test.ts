/*
 * Checks how three modpack formats are read once their documents are parsed: tarnpack manifests,
 * mrpack indexes and CurseForge manifests. The tarnpack tests start from one sound manifest and
 * change it a little for each case. The others feed small literals to the functions that choose a
 * loader, a file's state or an icon. Casts let those literals leave out fields that the functions
 * don't use.
 */
import { expect, it } from 'vitest';
import { curseforgePrimaryLoader, type CurseforgeManifest } from './curseforge-manifest.ts';
import {
  mrpackClientFiles,
  mrpackFileState,
  mrpackLoader,
  type MrpackFile,
  type MrpackIndex,
} from './mrpack-index.ts';
import { namedIcon } from './tarnpack-icon.ts';
import { validateTarnpackManifest } from './tarnpack-manifest.ts';

/**
 * Switched off on purpose: a validator that set `enabled` to true everywhere would be noticed.
 */
const file = {
  path: 'mods/a.jar',
  enabled: false,
  source: 'modrinth',
  contentType: 'mod',
  projectId: 'p',
  versionId: 'v',
  hashes: { sha1: 'h' },
};
/**
 * A function, so that each test gets a new manifest: validation changes the object it is given.
 * The `file` entry inside is shared, though.
 */
const sound = () => ({
  formatVersion: 1,
  game: 'minecraft',
  name: 'Pack',
  minecraft: { gameType: 'ornithe', minecraftVersion: '1.7.10' },
  files: [file],
});

// Each case replaces whole top-level fields, since the spread is shallow. `{ gameType: 'fabric' }`
// therefore loses the sound game version as well, which is what its message is about.
it.each([
  [{ formatVersion: 2 }, 'Unsupported tarnpack format version: 2'],
  [{ game: 'chess' }, 'Unsupported game: chess'],
  [{ name: '' }, 'Invalid tarnpack: missing name'],
  [{ minecraft: undefined }, 'Invalid tarnpack: missing minecraft section'],
  [{ minecraft: { gameType: 'fabric' } }, 'Invalid tarnpack: missing minecraft version'],
  [
    { minecraft: { gameType: 'optifine', minecraftVersion: '1.20' } },
    'Unsupported tarnpack loader: optifine',
  ],
  [{ files: {} }, 'Invalid tarnpack: files must be an array'],
  [{ files: [{ ...file, path: '../a' }] }, 'Refusing unsafe traversal segment in path: ../a'],
  [{ files: [{ ...file, source: 'local' }] }, 'Invalid tarnpack file source: local'],
  [{ files: [{ ...file, contentType: 'world' }] }, 'Invalid tarnpack file content type: world'],
  [{ files: [{ ...file, versionId: '' }] }, 'Invalid tarnpack file ids for mods/a.jar'],
  [{ files: [{ ...file, hashes: {} }] }, 'Invalid tarnpack file hashes for mods/a.jar'],
  [{ icon: { kind: 'file', value: '/a.png' } }, 'Refusing unsafe absolute path: /a.png'],
])('a tarnpack with %j is refused', (changes, message) => {
  expect(() => validateTarnpackManifest({ ...sound(), ...changes })).toThrow(message);
});

it('a tarnpack’s invalid icon and dangerous arguments are dropped', () => {
  // Without the switch, a file must come out as enabled. The second file keeps its explicit false.
  const { enabled: _, ...withoutSwitch } = file;
  const icon = { kind: 'builtin', value: 'a b' };
  const settings = { jvmArgs: ['-Xss2M', '-javaagent:a.zip'], gameArgs: ['--proxyHost', 'a'] };
  const manifest = { ...sound(), files: [withoutSwitch, file], icon, settings };
  validateTarnpackManifest(manifest);
  // Compares the input itself, as the validator works in place. `toEqual` ignores keys that are
  // undefined, so a dropped field may be either deleted or unset.
  expect(manifest).toEqual({
    ...sound(),
    files: [{ ...file, enabled: true }, file],
    settings: { jvmArgs: ['-Xss2M'] },
  });
});

// The path ending in `.DISABLED` is off although clients require it, and its backslash becomes
// "/".
it.each([
  ['mods/a.jar', undefined, { path: 'mods/a.jar', enabled: true }],
  ['mods/a.jar', 'required', { path: 'mods/a.jar', enabled: true }],
  ['mods/a.jar', 'optional', { path: 'mods/a.jar', enabled: false }],
  ['mods\\a.jar.DISABLED', 'required', { path: 'mods/a.jar', enabled: false }],
  ['mods/a.jar', 'unsupported', undefined],
] as const)('%s of an mrpack, %s for clients: %j', (path, client, expected) => {
  const entry = { path, env: client && { client }, hashes: {}, downloads: [] } as MrpackFile;
  const [kept] = mrpackClientFiles({ files: [entry] });
  // An unsupported file is filtered out, so `kept` is undefined and the state is never asked for.
  expect(kept && mrpackFileState(kept)).toEqual(expected);
});

// In `forge-1.20.1-47.2.0-1.20.1` the game version goes from both ends, leaving 47.2.0. In
// `neo-forge-1.20.1` it is all there is, so it stays. Ids without a character after a hyphen are
// ignored, even a primary one.
it.each([
  [[{ id: 'FORGE-47.2.0' }], { name: 'forge', version: '47.2.0' }],
  [[{ id: 'forge-1' }, { id: 'neoforge-2', primary: true }], { name: 'neoforge', version: '2' }],
  [[{ id: 'neoforge-1.20.1-47.1.106' }], { name: 'neoforge', version: '47.1.106' }],
  [[{ id: 'forge-1.20.1-47.2.0-1.20.1' }], { name: 'forge', version: '47.2.0' }],
  [[{ id: 'neo-forge-1.20.1' }], { name: 'neoforge', version: '1.20.1' }],
  [[{ id: 'legacy-fabric-0.15.3' }], { name: 'legacy-fabric', version: '0.15.3' }],
  [[{ id: 'rift-1' }], { name: 'rift', version: '1' }],
  [[{ id: 'forge-', primary: true }, { id: '' }, { id: null }], undefined],
  [undefined, undefined],
])('the loader of a CurseForge pack that lists %j: %j', (modLoaders, expected) => {
  const minecraft = { version: '1.20.1', modLoaders };
  expect(curseforgePrimaryLoader({ minecraft } as CurseforgeManifest)).toEqual(expected);
});

// Fabric wins although rift is listed first, because a loader the launcher knows goes before
// others. Rift is taken only when it stands alone. Loaders with an empty or null version don't
// count.
it.each([
  [
    { rift: '1', 'fabric-loader': '0.15.3' },
    { name: 'fabric', version: '0.15.3' },
  ],
  [{ rift: '1' }, { name: 'rift', version: '1' }],
  [{ 'neo-forge': '20.4.80-beta-1.20.4' }, { name: 'neoforge', version: '20.4.80-beta' }],
  [{ forge: '', neoforge: null }, undefined],
])('the loader of an mrpack that lists %j: %j', (loaders, expected) => {
  // The game version here is what gets cut from `20.4.80-beta-1.20.4`.
  const dependencies = { minecraft: '1.20.4', ...loaders } as MrpackIndex['dependencies'];
  expect(mrpackLoader(dependencies)).toEqual(expected);
});

// A plain name or a web address passes unchanged. Data addresses, relative paths and values that
// aren't text give undefined instead of an error.
it.each([
  ['Grass', 'Grass'],
  ['https://cdn.example/a.png', 'https://cdn.example/a.png'],
  ['data:image/svg+xml;base64,PHN2Zy8+', undefined],
  ['../a.png', undefined],
  [{}, undefined],
])('as its icon, a pack may name %j: %j', (icon, expected) => {
  expect(namedIcon(icon)).toBe(expected);
});
