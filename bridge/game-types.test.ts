/*
 * Pins down how game types are recognised from library coordinates and version ids, and which
 * loaders, content types and purposes go with each type. Most expectations follow from the
 * `GAME_TYPES` table and its order, so a new or moved entry there can change the lists expected
 * here.
 */
import { expect, it } from 'vitest';
import {
  contentLoadersFor,
  contentTypeOf,
  detectGameTypeFromLibraries,
  fabricSlotGameTypes,
  GAME_TYPE_BY_PACK_LOADER,
  gameTypeFromVersionId,
  gameTypesForProjectType,
  hasVersionSource,
  isFabricMetaGameType,
  moddedRemoteGameTypes,
} from './game-types.ts';

// The rows for Legacy Fabric, Babric and Ornithe put Fabric's loader first, and the derived type
// must win all the same. A signature counts only at the start of a coordinate, so the
// "com.example" row finds nothing. Upper and lower case make no difference.
it.each([
  [['net.fabricmc:fabric-loader:0.16.9'], 'fabric'],
  [['net.fabricmc:fabric-loader:0.16.9', 'net.legacyfabric:intermediary:1.8.9'], 'legacy-fabric'],
  [['net.fabricmc:fabric-loader:0.16.9', 'babric:intermediary:b1.7.3'], 'babric'],
  [['net.fabricmc:fabric-loader:0.16.9', 'net.ornithemc:calamus:1.3.2'], 'ornithe'],
  [['org.quiltmc:quilt-loader:0.27.1'], 'quilt'],
  [['org.ow2.asm:asm:9.7', 'net.minecraftforge:forge:1.20.1-47.3.0'], 'forge'],
  [['net.neoforged.fancymodloader:loader:4.0.0'], 'neoforge'],
  [['net.neoforged:forge:1.20.1-47.1.0'], 'neoforge'],
  [['optifine:OptiFine:1.20.1_HD_U_I6'], 'optifine'],
  [['com.mumfrey:liteloader:1.12.2'], 'liteloader'],
  [['net.minecraftforge:minecraftforge:9.11.1.1345'], 'forge'],
  [['Net.MinecraftForge:Forge:1.8'], 'forge'],
  // The order of the libraries decides, where the loaders don't build on each other.
  [['com.mumfrey:liteloader:1.12.2', 'net.minecraftforge:forge:1.12.2'], 'liteloader'],
  [['optifine:OptiFine:1.12.2', 'net.minecraftforge:forge:1.12.2'], 'forge'],
  [['com.example:net.minecraftforge:forge'], undefined],
  [[], undefined],
])('recognises %j as %s', (libraries, type) => {
  expect(detectGameTypeFromLibraries(libraries)).toBe(type);
});

// Several ids contain more than one hint: "1.21.1-neoforge-21.1.77" also contains "forge", and the
// LiteLoader id names Forge, too. These rows fail if the order of the checks changes.
it.each([
  ['1.21.1-neoforge-21.1.77', 'neoforge'],
  ['1.20.1-forge-47.3.0', 'forge'],
  ['fabric-loader-0.16.9-1.21.1', 'fabric'],
  ['quilt-loader-0.27.1-1.21.1', 'quilt'],
  ['1.20.1-OptiFine_HD_U_I6', 'optifine'],
  ['1.12.2-LiteLoader1.12.2-1.12.2-forge-14.23.5', 'liteloader'],
  ['1.21.1', undefined],
])('recognises the version id %s as %s', (id, type) => {
  expect(gameTypeFromVersionId(id)).toBe(type);
});

// OptiFine has two content loaders but can't take mods, so its list for installing is empty. An
// unknown id gets empty lists, not an error.
it.each([
  ['optifine', ['optifine', 'forge'], []],
  ['quilt', ['quilt', 'fabric'], ['quilt', 'fabric']],
  ['vanilla', [], []],
  ['no such type', [], []],
])('the content loaders of %s are %j, and %j for installing', (id, all, forInstall) => {
  expect(contentLoadersFor(id)).toEqual(all);
  expect(contentLoadersFor(id, { forInstall: true })).toEqual(forInstall);
});

// One loader outside the special set is enough to keep the project's own type, as "fabric" and
// "iris" do here. The row without loaders matters because `every` is true for an empty array.
it.each([
  ['mod', ['datapack'], 'datapack'],
  ['mod', ['datapack', 'fabric'], 'mod'],
  ['shader', ['canvas', 'vanilla'], 'resourcepack'],
  ['shader', ['vanilla', 'iris'], 'shader'],
  ['shader', [], 'shader'],
] as const)('a version of a %s for %j is a %s', (type, loaders, kind) => {
  expect(contentTypeOf({ type }, { loaders })).toBe(kind);
});

it('hands out copies of the loader lists', () => {
  // If the function returned the table's own array, this push would change the answer of every
  // later call.
  contentLoadersFor('fabric').push('changed');
  expect(contentLoadersFor('fabric')).toEqual(['fabric']);
});

it('lists the game types for each purpose', () => {
  // The order is that of `GAME_TYPES`. Vanilla drops out by its family, as do the local types
  // OptiFine, LiteLoader and Custom.
  expect(moddedRemoteGameTypes()).toEqual([
    'fabric',
    'legacy-fabric',
    'babric',
    'ornithe',
    'forge',
    'neoforge',
    'quilt',
  ]);
  expect(fabricSlotGameTypes()).toEqual(['fabric', 'legacy-fabric', 'babric']);
  // Legacy Fabric, Babric and Ornithe are absent because their entries list only mods.
  expect(gameTypesForProjectType('modpack').map((type) => type.id)).toEqual([
    'fabric',
    'forge',
    'neoforge',
    'quilt',
  ]);
  expect(gameTypesForProjectType('shader').map((type) => type.id)).toEqual(['optifine']);
  // Ornithe and OptiFine have no `packLoaderId`, so the map has no key for them. Sorting makes the
  // check independent of the table's order.
  expect([...GAME_TYPE_BY_PACK_LOADER.keys()].toSorted()).toEqual([
    'babric',
    'fabric',
    'forge',
    'legacy-fabric',
    'liteloader',
    'neoforge',
    'quilt',
  ]);
  // OptiFine is false because its family is "local", and the unknown id because it has no family
  // at all.
  expect(['vanilla', 'forge', 'optifine', 'no such type'].map(hasVersionSource)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // Ornithe and Quilt share Fabric's family although neither has the `fabricSlot` flag.
  expect(['ornithe', 'quilt', 'forge'].map(isFabricMetaGameType)).toEqual([true, true, false]);
});
