/*
 * Checks which runtime a game is given, without any Java on the disk. Each table row describes a
 * game by its Java version, processor and libraries, and adds the computer, the player's choice or
 * the installed runtimes where they matter. The helper `find` turns these into a small imitation
 * of the installed runtimes and asks `findGameRuntime`. Most expectations look only at the wanted
 * name; the last test also checks which runtime is present.
 */
import { expect, test } from 'vitest';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import type { Platform } from '../libraries/platform.ts';
import { javaMajorFromVersionName } from './components.ts';
import { findGameRuntime } from './game-runtime.ts';

interface Given {
  chosen?: string | undefined;
  host?: Platform;
  /** Runtimes with their versions. */
  installed?: Record<string, string>;
}

/**
 * Answers all questions about runtimes from `installed`. The major version comes from the
 * version's name, so "17.0.8" gives 17, and a runtime that isn't listed gives null, which means
 * that its version is unknown. The cast lets a test state only the fields that matter to it.
 */
function find(version: Partial<ResolvedVersion>, { installed = {}, ...options }: Given) {
  const java = {
    isInstalled: (name: string) => name in installed,
    getInstalledVersion: (name: string) => installed[name] ?? null,
    findMajor: async (name: string) => javaMajorFromVersionName(installed[name] ?? ''),
    expectMajor() {},
  };
  return findGameRuntime(version as ResolvedVersion, java, options);
}

const HOST: Platform = { os: 'linux', arch: 'x64', version: '' };

test.each<[Platform['os'], string, string, string | undefined, string]>([
  ['osx', 'arm64', 'arm64', undefined, 'java-runtime-gamma'],
  ['osx', 'arm64', 'x64', undefined, 'java-runtime-gamma@intel'],
  ['osx', 'arm64', 'x64', 'java-runtime-delta', 'java-runtime-delta@intel'],
  ['windows', 'arm64', 'x64', undefined, 'java-runtime-gamma@intel'],
  ['osx', 'x64', 'x64', undefined, 'java-runtime-gamma'],
  ['linux', 'arm64', 'x64', undefined, 'java-runtime-gamma'],
])(
  'on %s %s a game for %s, with %s chosen, runs in %s',
  async (os, arch, gameArch, chosen, expected) => {
    const javaVersion = { component: 'java-runtime-gamma-snapshot', majorVersion: 17 };
    const version = { javaVersion, gameArch, libraries: [] };
    expect(await find(version, { chosen, host: { os, arch, version: '' } })).toMatchObject({
      wanted: expected,
    });
  },
);

const LWJGL_2 = 'org.lwjgl.lwjgl:lwjgl:2.9.4-nightly-20150209';
const FORGE_FOR_1_12 = [LWJGL_2, 'net.minecraftforge:forge:1.12.2-14.23.5.2859'];

// The first rows fence in the range of mod loaders that need an older build of Java 8: modlauncher
// 8.0.9 does, while 5.1.2 and 8.1.3 don't. Forge for 1.6.4 does under both of its library names.
// On macOS, LWJGL 2 together with Forge or OptiFine needs the older build as well, but only if the
// game runs as x64: LWJGL 2 alone, or a game for ARM, keeps the usual one. A runtime that the
// player chose stays, even for a loader from that range.
test.each<[string, string[], string, { host?: string; gameArch?: string; chosen?: string }]>([
  ['Forge for 1.16.5', ['cpw.mods:modlauncher:8.0.9'], 'jre-legacy-older', {}],
  ['the last builds of Forge for 1.16.5', ['cpw.mods:modlauncher:8.1.3'], 'jre-legacy', {}],
  ['Forge for 1.15.2', ['cpw.mods:modlauncher:5.1.2'], 'jre-legacy', {}],
  ['Forge for 1.6.4', ['net.minecraftforge:minecraftforge:9.11.1.1345'], 'jre-legacy-older', {}],
  ['the same anew', ['net.minecraftforge:forge:1.6.4-9.11.1.1345'], 'jre-legacy-older', {}],
  ['another Java', ['cpw.mods:modlauncher:8.0.9'], 'jre-next', { chosen: 'jre-next' }],
  ['Forge for 1.12.2', FORGE_FOR_1_12, 'jre-legacy', {}],
  ['the same on older Macs', FORGE_FOR_1_12, 'jre-legacy-older', { host: 'osx x64' }],
  ['OptiFine there', [LWJGL_2, 'optifine:OptiFine:1'], 'jre-legacy-older', { host: 'osx x64' }],
  ['the plain game there', [LWJGL_2], 'jre-legacy', { host: 'osx x64' }],
  ['Forge with Rosetta', FORGE_FOR_1_12, 'jre-legacy-older@intel', { host: 'osx arm64' }],
  ['Forge without Rosetta', FORGE_FOR_1_12, 'jre-legacy', { host: 'osx arm64', gameArch: 'arm64' }],
])(
  '%s, %j, runs in %s',
  async (_, names, expected, { host = 'linux x64', gameArch = 'x64', chosen }) => {
    const [os, arch] = host.split(' ') as [Platform['os'], string];
    const javaVersion = { component: 'jre-legacy', majorVersion: 8 };
    const version = { javaVersion, gameArch, libraries: names.map((name) => ({ name })) };
    expect(await find(version, { chosen, host: { os, arch, version: '' } })).toMatchObject({
      wanted: expected,
    });
  },
);

test.each<[string, { chosen: string; installed: Given['installed']; arch?: string }, string]>([
  [
    'a newer one that was chosen',
    { chosen: 'java-next', installed: { 'java-next': '25' } },
    'java-next',
  ],
  [
    'its own when the chosen one is too old',
    { chosen: 'java-runtime-gamma', installed: { 'java-runtime-gamma': '17.0.8' } },
    'java-runtime-delta',
  ],
  [
    'its own when the chosen one, for Intel, is too old',
    {
      chosen: 'java-runtime-gamma',
      installed: { 'java-runtime-gamma@intel': '17.0.8' },
      arch: 'arm64',
    },
    'java-runtime-delta@intel',
  ],
  [
    'a chosen one of which nobody knows the version',
    { chosen: 'java-next', installed: {} },
    'java-next',
  ],
])('a game for Java 21 runs with %s', async (_, { chosen, installed, arch = 'x64' }, expected) => {
  const javaVersion = { component: 'java-runtime-delta', majorVersion: 21 };
  const host = { ...HOST, os: arch === 'arm64' ? 'osx' : 'linux', arch } as const;
  const version = { javaVersion, gameArch: 'x64', libraries: [] };
  expect((await find(version, { chosen, installed, host })).wanted).toBe(expected);
});

// Both builds have the major version 8, so the choice must depend on the rest of the number.
// "1.8.0_51" means 8.0.51 and is old enough for this Forge; 8.0.472 is too new, so another runtime
// is wanted although Java 8 is installed.
test.each([
  ['an old build of Java 8', '1.8.0_51', 'jre-legacy'],
  ['a later build of Java 8', '8.0.472+8', 'jre-legacy-older'],
])('where %s is installed, old Forge wants $2', async (_, build, expected) => {
  const version = {
    javaVersion: { component: 'jre-legacy', majorVersion: 8 },
    gameArch: 'x64',
    libraries: [{ name: 'cpw.mods:modlauncher:8.0.9' }],
  };
  const installed = { 'jre-legacy': build };
  // `present` names the installed runtime even when a different one is wanted, as in the second
  // row.
  expect(await find(version, { installed, host: HOST })).toEqual({
    wanted: expected,
    present: 'jre-legacy',
  });
});
