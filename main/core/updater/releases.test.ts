/*
 * Tests how manifests are fetched and read, which stable releases are offered, and how failures
 * are sorted into kinds. Two local servers, started anew for each test, play the two sources of
 * manifests, and the endpoints are pointed at them beforehand. Retries run without delay, since
 * the pause handed to fetchReleaseManifest only notes how long it should have been.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { FetchError, MismatchError } from '../../base/network/fetch-error.ts';
import { replaceEndpoints } from '../endpoints.ts';
import {
  evaluateCrossChannelOffer,
  hasUpdateSources,
  isChannelSwitchAllowed,
  macDownloadUrl,
} from './channels.ts';
import {
  fetchReleaseManifest,
  ManifestHttpError,
  parseReleaseManifest,
} from './release-manifest.ts';
import { classifyUpdaterError } from './updater-errors.ts';

let first: StandIn;
let second: StandIn;
const waits: number[] = [];
const pause = async (ms: number) => waits.push(ms);

beforeEach(async () => {
  [first, second] = [await new StandIn('first').start(), await new StandIn('second').start()];
  replaceEndpoints({
    UPDATER_MANIFEST_BASE_URL: first.url,
    UPDATER_FEED_BASE_URL: second.url,
    UPDATER_RELEASES_URL: 'https://host.example/releases',
  });
  // Emptied in place, because `pause` keeps adding to this same array in later tests.
  waits.length = 0;
});
afterEach(() => Promise.all([first.stop(), second.stop()]));

test('the second source serves when the first has nothing usable', async () => {
  // "4.1" isn't full semver, so parseReleaseManifest throws and the second source is asked within
  // the same round, without a wait.
  first.get('/beta/releases.json', { latest: '4.1' });
  second.get('/beta/releases.json', { latest: '4.1.0-beta.1', notes: 'New' });
  expect(await fetchReleaseManifest('beta', pause)).toEqual({
    latest: '4.1.0-beta.1',
    notes: 'New',
  });
  const [request] = first.requests;
  expect(request?.query.get('ts')).toMatch(/^\d+$/);
  // fetchFresh passes no headers itself, only `cache: 'no-store'`. The server must still see both
  // of these.
  expect(request?.headers).toMatchObject({ 'cache-control': 'no-cache', pragma: 'no-cache' });
});

// The first server has no manifest in these cases, and its failure doesn't count: that of the
// second, asked last, decides about another round. A 503 or a lost connection is retried, while a
// missing or unreadable manifest ends it after one round.
test.each([
  ['a server in trouble', () => second.trouble('/', { status: 503 }), 3, 'network'],
  ['no connection', () => second.stop(), 3, 'network'],
  ['a missing manifest', () => {}, 1, 'unknown'],
  ['a broken one', () => second.get('/stable/releases.json', 'no JSON'), 1, 'unknown'],
])('%s', async (_name, prepare, rounds, kind) => {
  await prepare();
  const failure = await fetchReleaseManifest('stable', pause).catch((error: unknown) => error);
  // Each round asks the first server once, so its requests count the rounds.
  expect(first.requests).toHaveLength(rounds);
  // The wait of 0 before the first attempt never reaches `pause`, so three rounds leave two
  // entries.
  expect(waits).toEqual(rounds === 3 ? [2000, 8000] : []);
  expect(classifyUpdaterError(failure)).toBe(kind);
});

test.each([
  [null, 'Manifest is not a JSON object'],
  [{}, 'Manifest missing "latest"'],
  [{ latest: '4.1' }, 'Manifest "latest" is not valid semver: 4.1'],
])('the manifest %j is refused', (value, message) => {
  expect(() => parseReleaseManifest(value, 'stable')).toThrow(message);
});

test('without both addresses, a copy never looks for releases', () => {
  expect(hasUpdateSources()).toBe(true);
  replaceEndpoints({ UPDATER_RELEASES_URL: '' });
  expect(hasUpdateSources()).toBe(false);
  const noManifest = { UPDATER_MANIFEST_BASE_URL: '', UPDATER_FEED_BASE_URL: '' };
  replaceEndpoints({ ...noManifest, UPDATER_RELEASES_URL: 'https://host.example/releases' });
  expect(hasUpdateSources()).toBe(false);
});

test('a manifest keeps what can be read of it', () => {
  // The invalid minimum and the numeric date are dropped without failing the whole manifest. The
  // channel stays although stable was asked for, since a mismatch is only logged.
  const value = { latest: '4.1.0', minimumSupportedVersion: 'x', releasedAt: 5, channel: 'beta' };
  expect(parseReleaseManifest(value, 'stable')).toEqual({ latest: '4.1.0', channel: 'beta' });
});

test.each([
  ['stable', '4.0.0', '4.0.0', '4.2.0', undefined, 'on-stable'],
  ['beta', '4.0.0', '4.1.0-beta.1', 'x', undefined, 'invalid-stable'],
  ['beta', '4.0.0', '4.2.0-beta.3', '4.1.0', undefined, 'not-newer-than-channel'],
  ['beta', '4.2.0-beta.3', '', '4.1.0', undefined, 'not-newer-than-installed'],
  ['beta', '4.2.0-beta.3', '4.2.0-beta.3', '4.2.0', '4.3.0', 'below-policy-minimum'],
  ['beta', '4.2.0-beta.3', '4.2.0-beta.3', '4.2.0', '4.2.0-beta.1', 'eligible'],
] as const)(
  'who has %s %s of %s is offered %s: %s %s',
  (channel, installed, latest, latestStable, minimumSupported, reason) => {
    const versions = { channel, installed, latest, latestStable, minimumSupported };
    expect(evaluateCrossChannelOffer(versions)).toEqual({ offer: reason === 'eligible', reason });
  },
);

test('nobody gets into the nightly channel', () => {
  expect(isChannelSwitchAllowed('stable', 'nightly')).toBe(false);
  expect(isChannelSwitchAllowed('beta', 'stable')).toBe(true);
});

test('the disk image for the machine is chosen', () => {
  // The x64 image stands before the arm64 one, so simply taking the first .dmg would fail here.
  const files = ['a.zip', 'b-x64.dmg', 'b-arm64.dmg'].map((url) => ({ url }));
  expect(macDownloadUrl({ version: '4.1.0', files }, 'stable', 'arm64')).toBe(
    'https://host.example/releases/download/v4.1.0/b-arm64.dmg',
  );
  expect(macDownloadUrl({ version: '4.1.0', files: [] }, 'stable')).toBeUndefined();
});

// The same code can mean two things: EACCES is a network problem when `connect` failed, but a disk
// problem when `open` did. A 429 is of the kind "network" too, although fetchReleaseManifest
// doesn't retry it.
test.each([
  [new ManifestHttpError(429), 'network'],
  [new ManifestHttpError(404), 'unknown'],
  [new FetchError('http-4xx', 'HTTP 404'), 'unknown'],
  [new FetchError('timeout', 'Stalled'), 'network'],
  [new DOMException('Aborted', 'AbortError'), 'network'],
  [new DOMException('Too late', 'TimeoutError'), 'network'],
  [new Error('connect ECONNREFUSED 127.0.0.1:1'), 'network'],
  [Object.assign(new Error('firewall'), { code: 'EACCES', syscall: 'connect' }), 'network'],
  [new MismatchError('Hash', 'a', 'b'), 'verification'],
  [new Error('sha512 checksum mismatch'), 'verification'],
  [Object.assign(new Error('no space'), { code: 'ENOSPC' }), 'disk'],
  [Object.assign(new Error('no rights'), { code: 'EACCES', syscall: 'open' }), 'disk'],
  [new Error('The archive entry is damaged'), 'unknown'],
])('%s is of the kind %s', (error, kind) => {
  expect(classifyUpdaterError(error)).toBe(kind);
});
