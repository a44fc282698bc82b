/*
 * Packs small jars with chosen entries, passes them to `readModMetadata` and compares what comes
 * back. A fresh temporary folder holds the jar during each test and is removed afterwards. The
 * cases cover the fields taken from each format, the choice among several descriptions in one jar,
 * and input that must end as `library` or `unknown` instead of an error.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { GameType } from '../../../bridge/game-types.ts';
import { zip, type Entries } from '../../../tests/services/archives.ts';
import { readModMetadata } from './read-mod-metadata.ts';

let folder: string;
beforeEach(() => void (folder = mkdtempSync(path.join(tmpdir(), 'mods-'))));
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Gives the metadata itself for a mod, otherwise the bare kind, so a test can compare with
 * `'unknown'` directly. Each call overwrites the same `mod.jar`, so await one call before starting
 * the next.
 */
async function read(entries: Entries, preferred?: GameType) {
  const file = path.join(folder, 'mod.jar');
  writeFileSync(file, await zip(entries));
  const answer = await readModMetadata(file, preferred);
  return answer.kind === 'mod' ? answer.metadata : answer.kind;
}

const FABRIC = 'fabric.mod.json';
const QUILT = 'quilt.mod.json';
const FORGE = 'META-INF/mods.toml';
const NEOFORGE = 'META-INF/neoforge.mods.toml';
const MANIFEST = 'META-INF/MANIFEST.MF';

/**
 * `schema_version` must stay first: a later test replaces the first "1" in this text to get an
 * unsupported layout. The object in `provides` isn't a text, so only `light` is expected among the
 * additional ids.
 */
const quiltMod = JSON.stringify({
  schema_version: 1,
  quilt_loader: {
    id: 'lamp',
    version: '2',
    provides: ['light', { id: 'lantern' }],
    metadata: { name: 'Lamp', contributors: { Ann: 'Owner', Bob: '' }, icon: { '64': 'big.png' } },
  },
});

test('the mod files of all loaders are read', async () => {
  const fabricMod = {
    id: 'lamp',
    description: 'Light\nfor all',
    authors: ['Ann', { name: 'Bob' }, {}, 7],
    contact: { homepage: 'https://example.com' },
    icon: 'icon.png',
    provides: ['light'],
  };
  // As people write it: with a mark in front and a real line break inside a text.
  const text = `\ufeff${JSON.stringify(fabricMod).replace('\\n', '\n')}`;
  expect(await read({ [FABRIC]: text })).toEqual({
    id: 'lamp',
    name: 'lamp',
    version: '',
    description: 'Light\nfor all',
    authors: ['Ann', 'Bob'],
    homepage: 'https://example.com',
    iconPath: 'icon.png',
    loader: 'fabric',
    additionalIds: ['light'],
  });
  expect(await read({ [QUILT]: quiltMod })).toMatchObject({
    name: 'Lamp',
    authors: ['Ann', 'Bob'],
    iconPath: 'big.png',
    loader: 'quilt',
    additionalIds: ['light'],
  });
  // The top-level keys must precede `[[mods]]`, or TOML would count them as part of that table.
  // The comma at the end of `authors` leaves an empty name, which is dropped.
  const toml = [
    'logoFile = "logo.png"\nauthors = "Ann, Bob,"',
    '[[mods]]\nmodId = "lamp"\nversion = "${file.jarVersion}"\ndisplayURL = "https://example.com"',
    '[[mods]]\nmodId = "lantern"',
  ].join('\n');
  // Long attributes go on in the next line; what follows an empty one belongs to single files.
  const manifest = 'Implementation-Version: 1.2\r\n .3\r\n\r\nImplementation-Version: 9\r\n';
  expect(await read({ [MANIFEST]: manifest, [FORGE]: toml })).toMatchObject({
    version: '1.2.3',
    authors: ['Ann', 'Bob'],
    iconPath: 'logo.png',
    loader: 'forge',
    additionalIds: ['lantern'],
  });
  // Without a manifest there is no version to insert, so the placeholder stays as written.
  expect(await read({ [FORGE]: toml })).toMatchObject({ version: '${file.jarVersion}' });
});

/**
 * The loader comes second among the dependencies, so the search has to go past `minecraft` to find
 * it.
 */
const needs = (loader: string) =>
  `[[mods]]\nmodId = "lamp"\n[[dependencies.lamp]]\nmodId = "minecraft"\n[[dependencies.lamp]]\nmodId = "${loader}"`;

// The preferred loader's file moves to the front and the others keep their order. For `babric`,
// `fabric.mod.json` therefore comes before `mods.toml`, which would otherwise win and give
// `forge`.
test.each<[what: string, entries: Entries, preferred: GameType | undefined, loader: GameType]>([
  ['that of the instance first', { [QUILT]: quiltMod, [FABRIC]: '{"id":"a"}' }, 'quilt', 'quilt'],
  ['Fabric first by default', { [QUILT]: quiltMod, [FABRIC]: '{"id":"a"}' }, undefined, 'fabric'],
  ['Fabric for its family', { [FORGE]: needs('x'), [FABRIC]: '{"id":"a"}' }, 'babric', 'fabric'],
  [
    'the next one if a file is damaged',
    { [NEOFORGE]: 'not = toml = at all', [FABRIC]: '{"id":"a"}' },
    'forge',
    'fabric',
  ],
  ['the one that the mod needs', { [FORGE]: needs('NeoForge') }, 'forge', 'neoforge'],
  ['the instance’s if the mod needs none', { [FORGE]: needs('other') }, 'neoforge', 'neoforge'],
  ['Forge for a mods.toml on the plain game', { [FORGE]: needs('other') }, 'vanilla', 'forge'],
])('the loader of a mod: %s', async (_what, entries, preferred, loader) => {
  expect(await read(entries, preferred)).toMatchObject({ loader });
});

test('libraries and other files are no mods', async () => {
  expect(await read({ [MANIFEST]: 'FMLModType: GameLibrary\n' })).toBe('library');
  expect(await read({ [FABRIC]: '{"id":""}' })).toBe('unknown');
  expect(await read({ [QUILT]: quiltMod.replace('1', '2') })).toBe('unknown');
  // These two cases bypass `read`, which would write a valid archive first.
  writeFileSync(path.join(folder, 'text.jar'), 'no archive');
  expect(await readModMetadata(path.join(folder, 'text.jar'))).toEqual({ kind: 'unknown' });
  expect(await readModMetadata(path.join(folder, 'missing.jar'))).toEqual({ kind: 'unknown' });
});

// The first text is 13 bytes over the limit of 1,048,576, though its JSON is valid and names a
// mod. The second has 1,000,008 bytes, so it passes the limit and reaches the search for unescaped
// line breaks. No line measures time: a slow search would show only as a test timeout.
test.each([
  ['is too large', { [FABRIC]: `{"id":"lamp"}${' '.repeat(1024 * 1024)}` }],
  ['has a text without an end', { [FABRIC]: `{"id":"${'\\"'.repeat(500_000)}` }],
])('a mod’s description that %s is passed over quickly', async (_what, entries: Entries) => {
  expect(await read(entries)).toBe('unknown');
  // Fabric's file is tried before Quilt's here, so this also shows that one bad entry doesn't
  // spoil the rest of the jar.
  expect(await read({ ...entries, [QUILT]: quiltMod })).toMatchObject({ loader: 'quilt' });
});
