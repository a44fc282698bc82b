/*
 * Runs `LibraryPatchStore` against a local server, a temporary folder and a clock that the tests
 * move by hand. Each test gets a new store with nothing in memory, so its first call has to look
 * at the file. The `updatedAt` of the result tells which source it came from, and the number of
 * requests tells whether the server was asked.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { endpointTable, replaceEndpoints } from '../../core/endpoints.ts';
import { LibraryPatchStore } from './patch-store.ts';

const HOUR = 60 * 60 * 1000;
const NOW = Date.UTC(2027, 0, 1);
const NEWER = '2026-12-01T00:00:00Z';
const OLDER = '2020-01-01T00:00:00Z';

const { LIBRARY_PATCHES_URL } = endpointTable;
const setOf = (updatedAt: string) => ({ formatVersion: 1, updatedAt, patches: [] });

let folder: string;
let file: string;
let metadata: StandIn;
let now: number;
let store: LibraryPatchStore;

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'patches-'));
  file = path.join(folder, 'library-patches.json');
  metadata = await new StandIn('metadata').start();
  // 'fetched' isn't a date, but a fetched set is used without a look at its date.
  metadata.get('/library-patches.json', setOf('fetched'));
  replaceEndpoints({ LIBRARY_PATCHES_URL: `${metadata.url}/library-patches.json` });
  now = NOW;
  // The store reads the clock through this function, so a later change of `now` reaches it.
  store = new LibraryPatchStore({ file, now: () => now });
});

afterEach(async () => {
  replaceEndpoints({ LIBRARY_PATCHES_URL });
  await metadata.stop();
  rmSync(folder, { recursive: true });
});

const writeStored = (hoursAgo: number, updatedAt: string) =>
  writeFileSync(file, JSON.stringify({ fetchedAt: NOW - hoursAgo * HOUR, data: setOf(updatedAt) }));

// A copy lasts 24 hours, so 23 pass and 25 don't. The one with the older date is fresh, yet it
// loses to the built-in set and the server is asked.
it.each([
  ['fresh', () => writeStored(23, NEWER), NEWER, 0],
  ['a day old', () => writeStored(25, NEWER), 'fetched', 1],
  ['older than the built-in one', () => writeStored(1, OLDER), 'fetched', 1],
  ['damaged', () => writeFileSync(file, '{"fetchedAt": 1, "data": {'), 'fetched', 1],
  ['missing', () => {}, 'fetched', 1],
])('asks for patches only if needed: the copy is %s', async (_, prepare, updatedAt, requests) => {
  prepare();
  expect((await store.getPatches()).updatedAt).toBe(updatedAt);
  expect(metadata.requests).toHaveLength(requests);
});

it('asks once a day and keeps what it got', async () => {
  await store.getPatches();
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    fetchedAt: NOW,
    data: setOf('fetched'),
  });
  // One millisecond before the day is over the patches still come from memory; at exactly 24 hours
  // they are requested again.
  now += 24 * HOUR - 1;
  await store.getPatches();
  expect(metadata.requests).toHaveLength(1);
  now += 1;
  await store.getPatches();
  expect(metadata.requests).toHaveLength(2);
});

it.each([
  ['the newer copy on disk', () => writeStored(25, NEWER), NEWER],
  [
    'the built-in patches, when the copy is older',
    () => writeStored(1, OLDER),
    '2026-08-04T00:28:36Z',
  ],
  ['the built-in patches, without a copy', () => {}, '2026-08-04T00:28:36Z'],
])('falls back for a quarter of an hour on %s', async (_, prepare, updatedAt) => {
  prepare();
  // The answer is JSON, but `isPatchSet` accepts format version 1 alone, so it counts as a failed
  // request.
  metadata.trouble('/', { body: { formatVersion: 2, patches: [] } });
  expect((await store.getPatches()).updatedAt).toBe(updatedAt);
  now += HOUR / 4 - 1;
  expect((await store.getPatches()).updatedAt).toBe(updatedAt);
  expect(metadata.requests).toHaveLength(1);
  metadata.recover();
  now += 1;
  expect((await store.getPatches()).updatedAt).toBe('fetched');
});
