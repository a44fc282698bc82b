import { expect, test } from 'vitest';
import type { Platform } from '../libraries/platform.ts';
import {
  compareJavaVersions,
  isComponentName,
  javaMajorFromVersionName,
  runtimeFor,
} from './components.ts';

test.each([
  ['1.8.0_51', 8],
  ['8u202', 8],
  ['17.0.8', 17],
  ['21', 21],
  ['snapshot', null],
])('the major version of %s is %s', (name, major) => {
  expect(javaMajorFromVersionName(name)).toBe(major);
});

test.each([
  ['17.0.9+9', '17.0.10+7', -1],
  ['17.0.10+7', '17.0.10', 1],
  ['8.0.392+8', '8.0.392+8', 0],
  ['1.8.0_51', '1.8.0_5', 1],
  ['25.0.1+8', '25+36', 1],
  ['17.0.8.1+1', '17.0.8+7', 1],
  ['21.0.2+13-LTS', '21.0.2+9', 1],
  ['8u312', '8u51', 1],
  ['8u312', '8.0.321+7', -1],
  ['1.8.0_312', '8u312', 0],
])('%s against %s gives %i', (a, b, order) => {
  expect(compareJavaVersions(a, b)).toBe(order);
});

test.each([
  ['java-runtime-gamma', true],
  ['jre_8.1', true],
  ['', false],
  ['.', false],
  ['..', false],
  ['.staging', false],
  ['a/b', false],
  ['a\\b', false],
  [undefined, false],
])('%j as the name of a runtime: %s', (name, accepted) => {
  expect(isComponentName(name)).toBe(accepted);
});

test.each<[Platform['os'], string, string, string | undefined, string]>([
  ['osx', 'arm64', 'arm64', undefined, 'java-runtime-gamma'],
  ['osx', 'arm64', 'x64', undefined, 'java-runtime-gamma@intel'],
  ['osx', 'arm64', 'x64', 'jre-legacy', 'jre-legacy@intel'],
  ['windows', 'arm64', 'x64', undefined, 'java-runtime-gamma@intel'],
  ['osx', 'x64', 'x64', undefined, 'java-runtime-gamma'],
  ['linux', 'arm64', 'x64', undefined, 'java-runtime-gamma'],
])('on %s %s a game for %s, with %s chosen, runs in %s', (os, arch, gameArch, chosen, expected) => {
  const javaVersion = { component: 'java-runtime-gamma-snapshot', majorVersion: 17 };
  const host = { os, arch, version: '' };
  expect(runtimeFor({ javaVersion, gameArch, libraries: [] }, { chosen, host })).toBe(expected);
});

const LWJGL_2 = 'org.lwjgl.lwjgl:lwjgl:2.9.4-nightly-20150209';
const FORGE_FOR_1_12 = [LWJGL_2, 'net.minecraftforge:forge:1.12.2-14.23.5.2859'];

test.each<[string, string[], string, { host?: string; gameArch?: string; chosen?: string }]>([
  ['Forge for 1.16.5', ['cpw.mods:modlauncher:8.0.9'], 'jre-legacy-older', {}],
  ['its last builds', ['cpw.mods:modlauncher:8.1.3'], 'jre-legacy', {}],
  ['Forge for 1.15.2', ['cpw.mods:modlauncher:5.1.2'], 'jre-legacy', {}],
  ['Forge for 1.6.4', ['net.minecraftforge:minecraftforge:9.11.1.1345'], 'jre-legacy-older', {}],
  ['another Java', ['cpw.mods:modlauncher:8.0.9'], 'jre-next', { chosen: 'jre-next' }],
  ['Forge for 1.12.2', FORGE_FOR_1_12, 'jre-legacy', {}],
  ['the same on older Macs', FORGE_FOR_1_12, 'jre-legacy-older', { host: 'osx x64' }],
  ['OptiFine there', [LWJGL_2, 'optifine:OptiFine:1'], 'jre-legacy-older', { host: 'osx x64' }],
  ['the plain game there', [LWJGL_2], 'jre-legacy', { host: 'osx x64' }],
  ['Forge with Rosetta', FORGE_FOR_1_12, 'jre-legacy-older@intel', { host: 'osx arm64' }],
  ['without it', FORGE_FOR_1_12, 'jre-legacy', { host: 'osx arm64', gameArch: 'arm64' }],
])('%s, %j, runs in %s', (_, names, expected, { host = 'linux x64', gameArch = 'x64', chosen }) => {
  const [os, arch] = host.split(' ') as [Platform['os'], string];
  const javaVersion = { component: 'jre-legacy', majorVersion: 8 };
  const version = { javaVersion, gameArch, libraries: names.map((name) => ({ name })) };
  expect(runtimeFor(version, { chosen, host: { os, arch, version: '' } })).toBe(expected);
});
