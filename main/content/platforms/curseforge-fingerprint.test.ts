/*
 * Checks file digests and CurseForge fingerprints against fixed values, and the ways of computing
 * them against each other. Each test writes to `file` in a new temporary folder, which is removed
 * afterwards.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hashFile } from '../../base/files/hash.ts';
import {
  curseforgeFingerprintBuffer,
  curseforgeFingerprintCached,
  hashFileForIdentification,
} from './curseforge-fingerprint.ts';

let folder: string;
let file: string;
// The fingerprint cache outlives a test and is keyed by path, so each test gets its own folder.
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'hash-'));
  file = path.join(folder, 'file');
});
afterEach(() => rmSync(folder, { recursive: true }));

test.each([
  [
    'abc',
    {
      md5: '900150983cd24fb0d6963f7d28e17f72',
      sha1: 'a9993e364706816aba3e25717850c26c9cd0d89d',
      sha256: 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
    },
  ],
  // The published value for a million times "a", which takes several reads.
  ['a'.repeat(1_000_000), { sha1: '34aa973cd4c4daa4f61eeb2bdbad27316534016f' }],
])('the digests of a file are right (%#)', async (content, digests) => {
  writeFileSync(file, content);
  const algorithms = Object.keys(digests) as ('md5' | 'sha1' | 'sha256')[];
  expect(await hashFile(file, algorithms)).toEqual(digests);
});

// `Hello, world` keeps 11 bytes without its blank: two full words and a rest of three.
test.each([
  // From another implementation of MurmurHash2.
  ['', 1540447798],
  ['a', 626045324],
  ['abc', 1621425345],
  ['abcd', 3376380438],
  ['Hello, world', 494548628],
])('the fingerprint of %j is %i', (text, fingerprint) => {
  expect(curseforgeFingerprintBuffer(Buffer.from(text))).toBe(fingerprint);
});

test('white space doesn’t change a fingerprint', () => {
  const print = (text: string): number => curseforgeFingerprintBuffer(Buffer.from(text));
  expect(print('a b\r\n\tc')).toBe(print('abc'));
  expect(print(' \n')).toBe(print(''));
});

test('a file too large for memory gets the same hashes and fingerprint', async () => {
  // About 1.5 MB, far below the default threshold, so the first call reads it into memory. The
  // limit of 1000 bytes then forces the path that reads in pieces, twice.
  writeFileSync(file, Array.from({ length: 200_001 }, (_, n) => `${n}\n`).join(' '));
  const fromMemory = await hashFileForIdentification(file);
  expect(await hashFileForIdentification(file, 1000)).toEqual(fromMemory);
});

test('a changed file gets a new fingerprint', async () => {
  writeFileSync(file, 'one');
  const first = await curseforgeFingerprintCached(file);
  writeFileSync(file, 'two');
  // Both texts have three bytes, so only the modification time can reveal the change. Setting it
  // explicitly keeps two quick writes from sharing one.
  utimesSync(file, 1, 1);
  expect(await curseforgeFingerprintCached(file)).not.toBe(first);
});
