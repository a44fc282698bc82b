/*
 * Checks the rules that match a project's versions to an instance by content type, game version
 * and loader. Tables give partial instances or versions and two helpers fill in the rest, so a row
 * shows only what matters to it. Where several reasons could apply, the tests also fix which one
 * is reported. Others cover the choice of a version to install and the defaults for a new
 * instance.
 */
import { expect, test } from 'vitest';
import type { ContentType } from '../../bridge/records/content.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { sampleInstance, sampleProjectVersion } from '../base/testing/sample-records.ts';
import {
  contentMismatch,
  formatLoaderList,
  incompatibilityReason,
  instanceCompatibility,
  instanceLoaders,
  newInstanceDefaultsFor,
  pickBestVersion,
  unsupportedText,
} from './compatibility.ts';

/**
 * Has the same game version as the helper below, so a case that names no version can fail only by
 * type or loader.
 */
const instance = (fields: Partial<InstanceRecord>) =>
  sampleInstance({ minecraftVersion: '1.20.1', ...fields });

const version = (id: string, loaders: string[], gameVersions = ['1.20.1']) =>
  sampleProjectVersion({ id, loaders, gameVersions });

// Loaders listed on the instance win over its game type, so the first row has no Quilt. NeoForge
// takes Forge mods on 1.20.1 but not on 1.21.1.
test.each<[Partial<InstanceRecord>, string[]]>([
  [{ modLoaders: ['Fabric'], gameType: 'quilt' }, ['fabric']],
  [{ gameType: 'quilt' }, ['quilt', 'fabric']],
  [{ gameType: 'babric' }, ['babric', 'fabric']],
  [{ gameType: 'neoforge' }, ['neoforge', 'forge']],
  [{ gameType: 'neoforge', minecraftVersion: '1.21.1' }, ['neoforge']],
  [{ gameType: 'custom' }, ['custom']],
])('an instance with %o takes mods for %j', (fields, loaders) => {
  expect(instanceLoaders(instance(fields))).toEqual(loaders);
});

test.each<[ContentType, Partial<InstanceRecord>, string | undefined]>([
  ['mod', { gameType: 'fabric' }, undefined],
  ['mod', { gameType: 'quilt' }, undefined],
  ['mod', { gameType: 'forge' }, 'Loader mismatch (instance is Forge)'],
  ['mod', { gameType: 'vanilla' }, 'Vanilla instance - mods require a loader'],
  ['mod', { gameType: 'optifine' }, 'Loader mismatch (instance is OptiFine)'],
  ['mod', { gameType: 'fabric', minecraftVersion: '1.19.2' }, 'No release for Minecraft 1.19.2'],
  ['resourcepack', { gameType: 'vanilla' }, undefined],
  ['shader', { gameType: 'optifine' }, undefined],
  ['shader', { gameType: 'vanilla' }, 'Not compatible with this instance'],
  ['modpack', { gameType: 'fabric' }, 'Modpacks create their own instance'],
])('whether a %s made for Fabric and 1.20.1 fits an instance with %o', (type, fields, reason) => {
  // The capital letter in the loader's name shows that case doesn't matter.
  const answer = instanceCompatibility(instance(fields), type, [version('a', ['Fabric'])]);
  expect(answer).toEqual(reason ? { compatible: false, reason } : { compatible: true });
});

test.each<[string, Partial<InstanceRecord>, string]>([
  ['of his own is told to give it a loader', {}, 'under "Installation"'],
  [
    'that is built in is told to create a new one',
    { type: 'latest-release' },
    'create a new instance',
  ],
  [
    'of a modpack is told to create a new one',
    { modpackInfo: { projectId: 'a', versionId: 'b', source: 'modrinth' } },
    'create a new instance',
  ],
])('a player who adds mods or shaders to a plain instance %s', (_, fields, advice) => {
  for (const type of ['mod', 'shader'] as const) {
    expect(unsupportedText(instance(fields), type).body).toContain(advice);
  }
});

test('the plain game takes a shader that is a resource pack', () => {
  const versions = [version('b', ['iris']), version('a', ['vanilla'])];
  // One fitting version is enough: the one for Iris is refused, the other is taken.
  expect(instanceCompatibility(instance({}), 'shader', versions)).toEqual({ compatible: true });
  expect(pickBestVersion(versions, 'shader', instance({}))?.id).toBe('a');
});

test('a project without versions fits nowhere', () => {
  expect(incompatibilityReason('mod', instance({}), [])).toBe('No versions available');
});

test('an installed item is out of place by its game version first, then by its loader', () => {
  const fabric = instance({ gameType: 'fabric' });
  // An empty list of game versions counts as fitting, so the loader is checked next.
  expect(contentMismatch(fabric, 'mod', [], ['forge'])).toEqual({ type: 'loader' });
  expect(contentMismatch(fabric, 'mod', ['1.21'], ['forge'])).toEqual({ type: 'gameVersion' });
  expect(contentMismatch(fabric, 'mod', ['1.20.1'], ['DataPack'])).toBeUndefined();
  // Loaders matter only for mods, so Iris is no mismatch here.
  expect(contentMismatch(fabric, 'shader', [], ['iris'])).toBeUndefined();
  expect(contentMismatch(fabric, 'mod')).toBeUndefined();
  const liteloader = instance({ gameType: 'liteloader' });
  // LiteLoader skips the loader check but not the one for the game version, as the next case
  // shows.
  expect(contentMismatch(liteloader, 'mod', ['1.20.1'], ['forge'])).toBeUndefined();
  expect(contentMismatch(liteloader, 'mod', ['1.21'], ['forge'])).toEqual({ type: 'gameVersion' });
  const ownClient = instance({ gameType: 'custom', minecraftVersion: 'PvP' });
  // A custom client returns before either check, although "PvP" matches no game version.
  expect(contentMismatch(ownClient, 'mod', ['1.20.1'], ['forge'])).toBeUndefined();
});

test('the best version is a release of the kind that was asked for', () => {
  const versions = [
    version('for another game', ['fabric'], ['1.21']),
    version('pack', ['datapack']),
    { ...version('beta', ['fabric']), releaseType: 'beta' as const },
    version('release', ['fabric']),
  ];
  const best = (type: ContentType, gameType: InstanceRecord['gameType']) =>
    pickBestVersion(versions, type, instance({ gameType }))?.id;
  // The data pack and the beta fit too, but the loader is matched first and then a release is
  // preferred.
  expect(best('mod', 'fabric')).toBe('release');
  // No version is for Forge, but a data pack runs with any loader, so it is the fallback.
  expect(best('mod', 'forge')).toBe('pack');
  expect(best('datapack', 'fabric')).toBe('pack');
  expect(pickBestVersion(versions.slice(0, 1), 'mod', instance({}))).toBeUndefined();
});

test('the best version of a map is the one for the instance’s own game version, if there is one', () => {
  const versions = ['1.19', '1.18', '1.20.1'].map((game) => version(game, [], [game]));
  const best = (minecraftVersion: string) =>
    pickBestVersion(versions, 'world', instance({ minecraftVersion }))?.id;
  expect(best('1.20.1')).toBe('1.20.1');
  expect(best('1.18')).toBe('1.18');
  // All three maps are older and fit, but none is for 1.20.4. The first in the list wins, not the
  // closest, 1.20.1.
  expect(best('1.20.4')).toBe('1.19');
});

// Fabric is preferred whatever the order of the list. Without a known loader a mod falls back to
// vanilla and a shader to Fabric, while a data pack gets vanilla even if it names Fabric.
test.each<[ContentType, string[], string]>([
  ['mod', ['Forge', 'Fabric'], 'fabric'],
  ['mod', ['rift'], 'vanilla'],
  ['shader', ['iris'], 'fabric'],
  ['datapack', ['fabric'], 'vanilla'],
])('a new instance for a %s with %o gets the loader "%s"', (type, loaders, loader) => {
  // Versions are compared by number, so 1.20.10 beats 1.20.9, and the snapshot is left out.
  const gameVersions = ['1.20.1', '1.20.10', '1.20.9', '24w14a'];
  const wanted = version('a', loaders, gameVersions);
  expect(newInstanceDefaultsFor([wanted], type)).toEqual({ minecraftVersion: '1.20.10', loader });
});

// The first project version with a release of the game is used, so the second row skips to the
// next version and takes its highest release. Without any release, the first version's snapshots
// count.
test.each([
  [[['26.2-snapshot-1', '26.1'], ['1.21']], '26.1'],
  [[['26.2-snapshot-1'], ['26.1.1', '26.1']], '26.1.1'],
  [[['26.2-snapshot-2', '26.2-snapshot-1'], []], '26.2-snapshot-2'],
])('of versions for %j, a new instance gets %s', (games, minecraftVersion) => {
  const versions = games.map((gameVersions) => version('a', ['fabric'], gameVersions));
  expect(newInstanceDefaultsFor(versions, 'mod')).toMatchObject({ minecraftVersion });
});

test('loaders are listed by their names', () => {
  expect(formatLoaderList(['FABRIC', 'rift', 'datapack'])).toBe('Fabric, Rift, Data Pack');
});
