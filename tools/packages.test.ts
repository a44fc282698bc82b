/*
 * Runs bringPackagesUpToDate in a temporary folder where a small script takes the place of npm,
 * which the code under test finds through `npm_execpath`. Each test first writes the lock file
 * with `want`; the script then turns it into the list of installed packages, and the function
 * compares the two. `root` is shared by the helpers and the tests, and is made anew before each
 * test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bringPackagesUpToDate } from './packages.mjs';

const { arch: cpu, platform: os } = process;

/**
 * The script drops `native` unless it was told version 99.1.0, which can only come from
 * `brings-node`. `part-of-another` names no `os`, so leaving it out doesn't count as missing.
 */
const WANTED = {
  '': {},
  'node_modules/plain': {},
  'node_modules/brings-node': { version: '99.1.0', optional: true, os, bin: { node: 'bin/node' } },
  'node_modules/native': { optional: true, os: [os], cpu: [cpu] },
  'node_modules/of-another-system': { optional: true, os: ['another'] },
  'node_modules/of-another-library': { optional: true, os: [os], libc: ['another'] },
  'node_modules/part-of-another': { optional: true },
};

/** Stands in for npm, which silently leaves out packages that are too new for its Node.js. */
const NPM = `
  const { readFileSync, writeFileSync } = require('node:fs');
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  for (const name in packages) if (/another|unknown/.test(name)) delete packages[name];
  if (process.version !== 'v99.1.0') delete packages['node_modules/native'];
  writeFileSync('node_modules/.package-lock.json', JSON.stringify({ packages }));
`;

let root: string;
const npm = () => path.join(root, 'npm.cjs');

beforeEach(() => {
  // The space in the name checks that paths reach npm in one piece.
  root = mkdtempSync(path.join(tmpdir(), 'some packages-'));
  mkdirSync(path.join(root, 'node_modules'));
  writeFileSync(npm(), NPM);
  vi.stubEnv('npm_execpath', npm());
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

function want(packages: object): void {
  writeFileSync(path.join(root, 'package-lock.json'), JSON.stringify({ packages }));
}

test('on an old Node.js, packages are installed that need the newer Node.js among them', async () => {
  want(WANTED);
  await bringPackagesUpToDate(root);
  // Nothing is missing now, so npm isn't asked again.
  rmSync(npm());
  await bringPackagesUpToDate(root);
});

test('the error names packages that this system needs and npm has left out', async () => {
  want({ ...WANTED, 'node_modules/unknown': { optional: true, os: [os] } });
  // The `$` makes sure that no package for another system is named after it.
  await expect(bringPackagesUpToDate(root)).rejects.toThrow(/needs: node_modules\/unknown$/);
});

test('packages may also be installed by Yarn, which leaves no list of them', async () => {
  want(WANTED);
  // An empty script succeeds but writes no list.
  writeFileSync(npm(), '');
  await bringPackagesUpToDate(root);
});
