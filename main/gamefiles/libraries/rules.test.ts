/*
 * These tests check which machines a rule list lets through, how releases are ordered, and which
 * `Platform` the names from Node become. Three sample machines are shared by the tests, so
 * changing a release or an architecture there shifts the expected results of many rows.
 */
import { describe, expect, it } from 'vitest';
import type { Rule } from '../../../bridge/records/version-json.ts';
import { platformOf, type Platform } from './platform.ts';
import { compareOsVersions, rulesAllow } from './rules.ts';

const WINDOWS: Platform = { os: 'windows', arch: 'x64', version: '10.0.19045' };
const MAC: Platform = { os: 'osx', arch: 'arm64', version: '23.1.0' };
/**
 * The suffix is there on purpose: expressions can find "amd64" in it, while the comparison reads
 * the last part, "0-18-amd64", as 0.
 */
const LINUX: Platform = { os: 'linux', arch: 'x64', version: '6.1.0-18-amd64' };

const allow = (rule: Omit<Rule, 'action'> = {}): Rule => ({ action: 'allow', ...rule });
const disallow = (rule: Omit<Rule, 'action'> = {}): Rule => ({ action: 'disallow', ...rule });

describe('rulesAllow', () => {
  // Each row lists the machines that pass, and so also shows who is refused. A range without a
  // system name applies to all three: below 10.0.22000 lie Windows and Linux (6 < 10), but not the
  // Mac (23). The maximum itself is excluded, the minimum included. `.*.*.*` matches any text, yet
  // passes nowhere, because three repetitions are too many.
  it.each<[string, Rule[] | undefined, Platform[]]>([
    ['no rules', undefined, [WINDOWS, MAC, LINUX]],
    ['an empty list', [], [WINDOWS, MAC, LINUX]],
    ['all but one system', [allow(), disallow({ os: { name: 'osx' } })], [WINDOWS, LINUX]],
    ['one system only', [allow({ os: { name: 'osx' } })], [MAC]],
    ['only a refusal', [disallow({ os: { name: 'osx' } })], []],
    ['the last match decides', [disallow({ os: { name: 'osx' } }), allow()], [WINDOWS, MAC, LINUX]],
    ['an unknown action', [{ action: 'permit' }], []],
    ['an architecture', [allow({ os: { arch: 'arm64' } })], [MAC]],
    ['a release', [allow({ os: { name: 'windows', version: '^10\\.' } })], [WINDOWS]],
    ['part of a release', [allow({ os: { version: 'amd64' } })], [LINUX]],
    ['one of two releases', [allow({ os: { version: '^(?:10|11)\\.\\d+' } })], [WINDOWS]],
    ['a digit', [allow(), disallow({ os: { version: '^23\\.1\\.\\d$' } })], [WINDOWS, LINUX]],
    ['a repeated repetition', [allow({ os: { version: '^(\\d+)+' } })], []],
    ['many repetitions', [allow({ os: { version: '.*.*.*' } })], []],
    ['below a release', [allow({ os: { versionRange: { max: '10.0.22000' } } })], [WINDOWS, LINUX]],
    ['below itself', [allow({ os: { versionRange: { max: '10.0.19045' } } })], [LINUX]],
    ['from itself on', [allow({ os: { versionRange: { min: '10.0.19045' } } })], [WINDOWS, MAC]],
  ])('%s', (_, rules, allowed) => {
    // `filter` keeps the order of the array, so the expected lists must name Windows, Mac and
    // Linux in that order.
    expect([WINDOWS, MAC, LINUX].filter((platform) => rulesAllow(rules, platform))).toEqual(
      allowed,
    );
  });

  it.each<[Record<string, boolean> | undefined, boolean]>([
    [undefined, false],
    [{}, false],
    [{ demo: false, size: true }, false],
    [{ demo: true, size: true }, false],
    [{ demo: true, size: false }, true],
  ])('matches the features %j: %s', (features, expected) => {
    // `size: false` must be given as false; leaving it out is no match.
    const rules = [allow({ features: { demo: true, size: false } })];
    expect(rulesAllow(rules, LINUX, features)).toBe(expected);
  });
});

// Missing parts count as 0, and so does a part without leading digits: "x.2" against "0.1" ties at
// 0, then 2 beats 1.
it.each([
  ['10.0.19045', '10.0.22000', -1],
  ['10.1', '10.0.22000', 1],
  ['10', '10.0.0', 0],
  ['6.1.0-18', '6.1.0', 0],
  ['x.2', '0.1', 1],
])('compares the releases %s and %s', (a, b, expected) => {
  expect(compareOsVersions(a, b)).toBe(expected);
});

it('knows the machines that the game runs on', () => {
  expect(platformOf('darwin', 'arm64', '23.1.0')).toEqual(MAC);
  expect(platformOf('win32', 'ia32', '10.0').arch).toBe('x86');
  expect(() => platformOf('freebsd', 'x64', '14')).toThrow('Unsupported platform: freebsd x64');
  expect(() => platformOf('linux', 'riscv64', '6')).toThrow('Unsupported platform: linux riscv64');
});
