/*
 * Checks how an OptiFine installer is recognised and which version description is built from it.
 * The first half writes small jars to disk and reads them back through `detectOptifineInstaller`.
 * The second half passes plain objects to `buildOptifineVersionJson`, so it needs no jar.
 */
import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { jar, type Entries } from '../../../tests/services/archives.ts';
import { buildOptifineVersionJson, detectOptifineInstaller } from './optifine.ts';

const INSTALLER: Entries = { 'optifine/Installer.class': '' };

async function detect(entries: Entries, manifest = '') {
  // Each call overwrites the same file, so calls must be awaited one after the other.
  const file = path.join(tmpdir(), `optifine-${process.pid}.jar`);
  writeFileSync(
    file,
    await jar({ ...entries, ...(manifest && { 'META-INF/MANIFEST.MF': manifest }) }),
  );
  return detectOptifineInstaller(file);
}

const PLAIN = { modCompatible: false };

// The control character ends the version in the first case. A slash doesn't end it, so "HD/../x"
// is read whole and then fails the check of the edition.
test.each<[string, Entries, object | undefined]>([
  [
    'of today is read',
    {
      'net/optifine/Config.class': '\u0001OptiFine_1.20.1_HD_U_I6\u0001',
      'Config.class': 'OptiFine_9',
    },
    {
      ...PLAIN,
      mcVersion: '1.20.1',
      edition: 'HD_U_I6',
      optifineVersion: 'OptiFine_1.20.1_HD_U_I6',
    },
  ],
  [
    'whose first class says nothing is read',
    { 'net/optifine/Config.class': 'x', 'notch/net/optifine/Config.class': 'OptiFine_1.12.2' },
    { ...PLAIN, mcVersion: '1.12.2', edition: '', optifineVersion: 'OptiFine_1.12.2' },
  ],
  ['without a version is refused', { 'Config.class': 'OptiFine' }, undefined],
  ['whose version leaves its folder is refused', { 'Config.class': 'OptiFine_.._HD' }, undefined],
  ['with a strange edition is refused', { 'Config.class': 'OptiFine_1.20.1_HD/../x' }, undefined],
  [
    'with a strange wrapper is refused',
    { 'Config.class': 'OptiFine_1.20.1_HD', 'launchwrapper-of.txt': '../../2' },
    undefined,
  ],
])('an installer %s', async (_, entries, info) => {
  expect(await detect({ ...INSTALLER, ...entries })).toEqual(info);
  // Without the installer class, even a jar with a good version is refused.
  expect(await detect(entries)).toBeUndefined();
});

// Upper and lower case and the blanks after the colon don't matter, but the tweaker must be in the
// `optifine` package.
test.each([
  ['FMLModType: LIBRARY', true],
  ['tweakclass:  optifine.OptiFineForgeTweaker', true],
  ['TweakClass: another.Tweaker', false],
])('knows by "%s" whether Forge can load it: %s', async (manifest, modCompatible) => {
  const entries = { ...INSTALLER, 'Config.class': 'OptiFine_1.20.1_HD' };
  expect(await detect(entries, manifest)).toMatchObject({ modCompatible });
});

const info = { ...PLAIN, mcVersion: '1.12.2', edition: 'HD_U_G5', optifineVersion: '' };
const tweak = ['--tweakClass', 'optifine.OptiFineTweaker'];

test('adds OptiFine to either form of arguments', () => {
  const old = { id: '1.12.2', minecraftArguments: '--username ${auth_player_name}' };
  expect(buildOptifineVersionJson(info, old)).toMatchObject({
    id: '1.12.2-optifine-HD_U_G5',
    inheritsFrom: '1.12.2',
    jar: '1.12.2',
    minecraftArguments: `--username \${auth_player_name} ${tweak.join(' ')}`,
  });
  // `arguments` holds just the addition, because merging joins it to the parent's.
  // `minecraftArguments` replaces the parent's, so there the game's own text must be repeated.
  const now = buildOptifineVersionJson(info, { id: '1.20.1', arguments: { game: [] } });
  expect(now.arguments).toEqual({ game: tweak });
  expect(now).not.toHaveProperty('minecraftArguments');
});

// The wrapper 1.5 counts as present although OptiFine would add 1.12: versions are left out of the
// comparison.
test.each([
  ['2.3', [], 'optifine:launchwrapper-of:2.3-1.12.2_HD_U_G5'],
  [undefined, [], 'net.minecraft:launchwrapper:1.12'],
  [undefined, [{ name: 'net.minecraft:launchwrapper:1.5' }], undefined],
])('with wrapper %s, OptiFine adds to %j: %s', (launchwrapperVersion, libraries, name) => {
  const wanted = { ...info, ...(launchwrapperVersion && { launchwrapperVersion }) };
  const version = buildOptifineVersionJson(wanted, { id: '1.12.2', libraries });
  expect(version.libraries?.map((library) => library.name)).toEqual([
    'optifine:OptiFine:1.12.2_HD_U_G5',
    ...(name ? [name] : []),
  ]);
});
