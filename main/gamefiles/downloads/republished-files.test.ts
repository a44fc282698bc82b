/*
 * Sets up an assets folder in which another version's index lies at the path this version needs.
 * Each case varies the hash or the kept copy, then runs the two steps in turn: the check for
 * missing files, which compares sizes only, and the exchange, which compares hashes. That is why
 * the two can disagree about a damaged copy.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { hashOf } from '../../../tests/services/archives.ts';
import { ASSETS_DIR } from '../../core/paths.ts';
import { missingFiles } from './needed-files.ts';
import { bringBackOwnFiles, keptCopy, republishedFiles } from './republished-files.ts';

const folder = path.join(ASSETS_DIR, 'indexes');
const place = path.join(folder, '17.json');
const own = 'its own index';
const other = 'another version’s index';

// Backups from one case would change the file count of the next, so the folder is emptied each
// time.
beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  writeFileSync(place, other);
});

test.each<[string, { sha1?: string; kept?: string; isThere: boolean; played: string }]>([
  ['that is kept comes back', { kept: own, isThere: true, played: own }],
  ['that was never kept is missing', { isThere: false, played: other }],
  ['whose kept copy was cut short is missing', { kept: 'its', isThere: false, played: other }],
  [
    'whose kept copy is damaged stays away',
    { kept: own.toUpperCase(), isThere: true, played: other },
  ],
  ['without a hash is never kept', { sha1: '', isThere: false, played: other }],
  ['never comes from another folder', { sha1: '/../../secret', isThere: false, played: other }],
])('an index %s', async (_, { sha1 = hashOf(own), kept, isThere, played }) => {
  // The expected size is 13. A kept `its` has 3 bytes and counts as missing, while the upper-case
  // copy also has 13 and is only found out by its hash.
  const assetIndex = { id: '17', url: '', sha1, size: own.length };
  const version = { id: '1.21', assetIndex } as ResolvedVersion;
  if (kept) writeFileSync(`${place}.${sha1}`, kept);
  // This file has the right content and size, so the check would accept it if the hash with `../`
  // were used in a path.
  writeFileSync(path.join(ASSETS_DIR, 'secret'), own);

  const needed = republishedFiles(version).map((file) => ({ ...file, kept: keptCopy(file) }));
  expect(await missingFiles(needed)).toEqual(isThere ? [] : [place]);
  await bringBackOwnFiles(version);
  expect(readFileSync(place, 'utf8')).toBe(played);
  expect(readFileSync(`${place}.${hashOf(other)}`, 'utf8')).toBe(other);
  // The index and the backup of the other one make 2; a kept copy is the third, and it stays after
  // being copied back.
  expect(readdirSync(folder)).toHaveLength(kept ? 3 : 2);
});
