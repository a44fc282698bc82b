/*
 * Tests `VersionCache` against test services that run locally and can be told to refuse, delay or
 * alter their answers. The services are shared by all tests, while each test gets its own folder,
 * clock and cache. A second cache on the same folder shows what survives on disk, since it knows
 * nothing of what the first holds in memory. The first group covers lists of versions, the second
 * the descriptions of single versions.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { hashOf } from '../../../tests/services/archives.ts';
import { startServices, type Services } from '../../../tests/services/all.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { until } from '../../../tests/until.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { fabricMetaProfileUrl } from './fabric-meta.ts';
import { VersionCache } from './version-cache.ts';

/** An answer that isn't asked for again, so that no test waits. */
const REFUSED = { status: 403 };

const MINUTE = 60_000;

let services: Services;
let home: string;
let clock: ManualClock;
let cache: VersionCache;

// The endpoints must be replaced before a cache sends its first request, or it would go to the
// real services.
beforeAll(async () => {
  services = await startServices();
  replaceEndpoints(services.endpoints);
});
afterAll(() => services.stop());

// A fresh folder keeps one test's stored copies from answering the requests of the next.
beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'versions-'));
  clock = new ManualClock();
  cache = newCache();
});
// The services outlive the test, so their troubles must be taken back here.
afterEach(() => {
  for (const service of [services.mojang, services.fabricMeta, services.forge, services.neoforge]) {
    service.recover();
  }
  rmSync(home, { recursive: true });
});

/** As after a new start of the program. */
function newCache(): VersionCache {
  return new VersionCache({
    versionsDir: path.join(home, 'versions'),
    manifestsDir: path.join(home, 'manifests'),
    // The clock is looked up at each call, so moving it also ages what a cache already holds.
    now: () => clock.now(),
  });
}

/**
 * A refusal takes the place of a lost connection: the services keep running, but none of them
 * gives a usable answer.
 */
function goOffline(): void {
  for (const service of [services.mojang, services.fabricMeta, services.forge, services.neoforge]) {
    service.trouble('/', REFUSED);
  }
}

const versionFile = (id: string) => path.join(home, 'versions', id, `${id}.json`);

describe('lists of versions', () => {
  // The columns are the game type and then the id, type and release time expected of the first
  // build in the list.
  test.each([
    ['fabric', 'fabric-loader-0.15.3-23w51b', 'snapshot', '2023-12-18T12:53:32+00:00'],
    ['legacy-fabric', 'fabric-loader-0.15.3-1.12.2', 'release', '2017-09-18T08:39:46+00:00'],
    ['babric', 'fabric-loader-0.15.3-b1.7.3', 'release', '2011-07-07T22:00:00+00:00'],
    ['ornithe', 'fabric-loader-0.15.3-1.12.2-ornithe-gen2', 'release', '2017-09-18T08:39:46+00:00'],
    ['quilt', 'quilt-loader-0.16.0-beta.1-1.20.4', 'release', '2023-12-07T12:56:20+00:00'],
    ['forge', '1.20.4-forge-49.0.14', 'release', ''],
    ['neoforge', '26.2-snapshot-3-neoforge-26.2.0.0-alpha.3+snapshot-3', 'snapshot', ''],
  ])('%s is listed, offline too', async (gameType, id, type, releaseTime) => {
    const list = await cache.getModdedManifest(gameType);
    expect(list.versions[0]).toMatchObject({ id, type, releaseTime });
    expect(list.supportedVersions).toContain(list.versions[0]!.minecraft);

    goOffline();
    // The new cache has nothing in memory and can't fetch, so an equal list must come from disk.
    expect(await newCache().getModdedManifest(gameType)).toEqual(list);
  });

  // "constructor" is a name that plain objects inherit: a careless lookup in a table of sources
  // would find a function there.
  test.each(['optifine', 'custom', 'vanilla', 'constructor'])(
    '%s has no list of loader versions',
    async (gameType) => {
      await expect(cache.getModdedManifest(gameType)).rejects.toMatchObject({
        message: `No manifest source for game type: ${gameType}`,
        code: 'MANIFEST_FETCH_FAILED',
      });
    },
  );

  test('a list is asked for again after five minutes, or when told so', async () => {
    const requests = () => services.mojang.requestsTo('/mc/game/').length;
    // The service also counts requests of earlier tests, so only the difference tells something.
    const before = requests();
    await cache.getVanillaManifest();
    // One millisecond before the limit, the list still counts as fresh.
    clock.advance(5 * MINUTE - 1);
    await cache.getVanillaManifest();
    expect(requests() - before).toBe(1);
    await cache.getVanillaManifest({ refresh: true });
    expect(requests() - before).toBe(2);
    // The refresh has restarted the five minutes, so a full five must pass again. At exactly five
    // the list is too old.
    clock.advance(5 * MINUTE);
    await cache.getVanillaManifest();
    expect(requests() - before).toBe(3);
  });

  test('an older list does for those who can’t wait', async () => {
    // With no stored list to fall back on, the caller gets the answer after 300 ms although he
    // wanted to wait only 10.
    services.mojang.trouble('/mc/game/', { delayMs: 300 });
    const patient = newCache().getVanillaManifestWithin(10);
    expect((await patient).versions).toHaveLength(5);
    services.mojang.recover();
    services.mojang.trouble('/mc/game/', 'hang');
    // This cache hides the shared one. It starts with an empty memory, but finds the list that the
    // patient one stored.
    const cache = newCache();
    expect(await cache.getVanillaManifestWithin(10)).toEqual(await patient);
    // A caller that has waited in vain isn't kept waiting again.
    expect(await cache.getVanillaManifestWithin(60_000)).toEqual(await patient);
  });

  // The first text breaks off and can't be parsed. The second is proper JSON, but its entry is a
  // number instead of a version.
  test.each([
    ['damaged', '{"versions": [{"id"'],
    ['strange', '{"versions": [1]}'],
  ])('a %s copy does not serve and is put aside', async (_, text) => {
    goOffline();
    const copy = path.join(home, 'manifests', 'vanilla.json');
    // Nothing has been stored yet, so the folder of the lists doesn't exist.
    mkdirSync(path.dirname(copy));
    writeFileSync(copy, text);
    await expect(cache.getVanillaManifest()).rejects.toThrow(
      'Failed to fetch vanilla version manifest',
    );
    expect(existsSync(copy)).toBe(false);
    // The text is kept under another name, since the player may have written it himself.
    expect(readFileSync(`${copy}.damaged`, 'utf8')).toBe(text);
  });

  // Some of these answers arrive without an error but list nothing, which must count as a failure
  // too. A 404 is forgiven for the old "forge" part of NeoForge's repository, but not for the
  // "neoforge" part tested here.
  test.each([
    ['forge', 'forge', '/files/maven-metadata.json', REFUSED],
    ['forge', 'forge', '/files/maven-metadata.json', { body: {} }],
    ['neoforge', 'neoforge', '/releases/neoforge/maven-metadata.xml', REFUSED],
    ['neoforge', 'neoforge', '/releases/neoforge/maven-metadata.xml', { status: 404 }],
    ['fabric', 'fabricMeta', '/fabric/v2/versions/game', { body: [] }],
  ] as const)(
    'a failed refresh of %s leaves the good copy in place (%#)',
    async (gameType, service, address, trouble) => {
      const list = await cache.getModdedManifest(gameType);
      services[service].trouble(address, trouble);
      expect(await cache.getModdedManifest(gameType, { refresh: true })).toEqual(list);
      const copy = path.join(home, 'manifests', `${gameType}.json`);
      // The copy on disk is checked as well: a cache could return the good list from memory after
      // overwriting the file.
      expect(JSON.parse(readFileSync(copy, 'utf8'))).toEqual(list);
    },
  );

  test('NeoForge stays available when the old part of its repository is gone', async () => {
    services.neoforge.trouble('/releases/forge/', { status: 404 });
    const { supportedVersions } = await cache.getModdedManifest('neoforge');
    // 1.20.1 is missing, because its builds are all in the old part.
    expect(supportedVersions).toEqual(['26.2-snapshot-3', '1.20.4']);
  });
});

describe('version descriptions', () => {
  // Fetching the list also leaves a copy of it in the manifests folder.
  const entryOf = async (id: string) => {
    const { versions } = await cache.getVanillaManifest();
    return versions.find((version) => version.id === id)!;
  };

  test('one is fetched once, kept, and marked as the launcher’s own', async () => {
    const entry = await entryOf('1.20.4');
    const version = await cache.getVersionJson(entry);
    expect(version).toMatchObject({ id: '1.20.4', assets: '5' });
    // This file marks the version as fetched by the launcher, as opposed to one the player made.
    expect(existsSync(path.join(home, 'versions', '1.20.4', '.tarnwick'))).toBe(true);

    goOffline();
    expect(await newCache().getVersionJson(entry)).toEqual(version);
  });

  test('a damaged copy is fetched anew', async () => {
    const entry = await entryOf('1.20.4');
    mkdirSync(path.dirname(versionFile('1.20.4')), { recursive: true });
    writeFileSync(versionFile('1.20.4'), '{"id": "1.20.4", "libr');
    expect(await cache.getVersionJson(entry)).toMatchObject({ assets: '5' });
  });

  test('the copy on disk wins, until a refresh succeeds', async () => {
    const entry = await entryOf('1.20.4');
    mkdirSync(path.dirname(versionFile('1.20.4')), { recursive: true });
    // The file is written before the cache first reads this version, so it isn't hidden by a copy
    // in memory.
    writeFileSync(versionFile('1.20.4'), '{"id": "1.20.4", "assets": "mine"}');
    expect(await cache.getVersionJson(entry)).toMatchObject({ assets: 'mine' });

    // The answer is proper JSON but no version. The trouble lasts for one request, so the second
    // refresh below succeeds without a recovery.
    services.mojang.trouble('/v1/packages/', { body: { error: 'try later' } }, 1);
    await expect(cache.getVersionJson(entry, { refresh: true })).rejects.toMatchObject({
      message: `Failed to fetch version JSON from ${entry.url}`,
      code: 'VERSION_JSON_FETCH_FAILED',
    });
    // The failed refresh must not have touched the file.
    expect(readFileSync(versionFile('1.20.4'), 'utf8')).toContain('mine');

    expect(await cache.getVersionJson(entry, { refresh: true })).toMatchObject({ assets: '5' });
    expect(await newCache().readStoredVersion('1.20.4')).toMatchObject({ assets: '5' });
  });

  // Each case gives the change in the published description, the files then written over the
  // stored ones, and whether the new description is offered.
  test.each<[string, Partial<VersionJson>, Record<string, string>, boolean]>([
    ['replaces an old one', { mainClass: 'Safe' }, {}, true],
    ['replaces one of an earlier launcher', { mainClass: 'Safe' }, { '.tarnwick': '' }, true],
    [
      'leaves the player’s changes',
      { mainClass: 'Safe' },
      { '1.20.4.json': '{"id": "1.20.4"}' },
      false,
    ],
    ['leaves the game’s jar as it is', { downloads: {} }, {}, false],
  ])('one that was published anew %s', async (_, change, files, isOffered) => {
    const entry = await entryOf('1.20.4');
    const version = { ...(await cache.getVersionJson(entry)), ...change };
    const { signal } = new AbortController();
    // So far the list names the description that is stored, so there is nothing to offer.
    expect(await cache.fetchRepublished('1.20.4', signal)).toBeUndefined();

    // The same bytes are hashed and served, because a second serialization might not match the
    // hash.
    const bytes = Buffer.from(JSON.stringify(version));
    services.mojang.trouble('/v1/packages/1.20.4.json', { body: bytes });
    const list = { latest: { release: '' }, versions: [{ ...entry, sha1: hashOf(bytes) }] };
    // The new hash goes into the stored list directly, so no refresh of the list is needed.
    writeFileSync(path.join(home, 'manifests', 'vanilla.json'), JSON.stringify(list));
    for (const [name, text] of Object.entries(files)) {
      // These files are written last, so that they replace what the cache stored when it fetched
      // the version.
      writeFileSync(path.join(home, 'versions', '1.20.4', name), text);
    }
    const found = await cache.fetchRepublished('1.20.4', signal);
    expect(found?.version).toEqual(isOffered ? version : undefined);
  });

  test('one that was published anew doesn’t hold up a launch for long if nobody answers', async () => {
    await cache.getVersionJson(await entryOf('1.20.4'));
    // With its marker overwritten, the version is asked for again although the list hasn't
    // changed.
    writeFileSync(path.join(home, 'versions', '1.20.4', '.tarnwick'), '');
    services.mojang.trouble('/v1/packages', 'hang');
    // Emptying the record makes the count below cover this one fetch.
    services.mojang.requests.length = 0;
    // Other timers and the network stay real, since the request must really reach the service.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    // The real timers come back even if the test fails, or later tests would wait forever.
    onTestFinished(() => void vi.useRealTimers());
    const fetching = cache.fetchRepublished('1.20.4', new AbortController().signal);
    // Time may move on only after the request has arrived; otherwise the limit might not be
    // running yet.
    await until(() => expect(services.mojang.requests).toHaveLength(1));
    vi.advanceTimersByTime(5000);
    await expect(fetching).rejects.toThrow('takes too long');
  });

  test('one takes the id under which it was asked for', async () => {
    // The address is for loader 0.15.3 but the id says 0.1.0, so the id in the result can only
    // come from the request.
    const url = fabricMetaProfileUrl('fabric', '1.20.4', '0.15.3');
    const id = 'fabric-loader-0.1.0-1.20.4';
    expect(await cache.getVersionJson({ url, id })).toMatchObject({ id });
    expect(await cache.readStoredVersion(id)).toMatchObject({ id });
  });

  test('one that the launcher saves itself counts at once; a save that fails says so', async () => {
    const entry = await entryOf('1.20.4');
    await cache.getVersionJson(entry);
    await cache.save({ id: '1.20.4', assets: 'mine' });
    // No refresh is asked for, so the copy from the earlier fetch must have given way to the saved
    // one.
    expect(await cache.getVersionJson(entry)).toEqual({ id: '1.20.4', assets: 'mine' });
    await expect(cache.save({ id: '../evil' })).rejects.toThrow('Invalid version id: ../evil');
    // A file stands where the version's folder would have to be, so the folder can't be made.
    writeFileSync(path.join(home, 'versions', 'blocked'), 'a file in place of the folder');
    await expect(cache.save({ id: 'blocked' })).rejects.toThrow();
  });

  test('one is not saved that would fill the disk', async () => {
    let list: unknown = Array.from({ length: 60_000 }, () => 0);
    // With the indentation of `toStoredText`, each zero would stand on its own line behind 184
    // blanks: about 120 kB of compact JSON would grow to some 11 MB.
    for (let depth = 0; depth < 90; depth++) list = [list];
    const id = 'indented';
    await expect(cache.save({ id, libraries: list as [] })).rejects.toThrow('is too large');
    // The refusal must come before anything is written.
    expect(cache.hasLocalVersion(id)).toBe(false);
  });

  test('an id with blanks or "+" is stored like any other', async () => {
    const { url } = await entryOf('1.20.4');
    // Blanks and "+" occur in real ids, so they must come through unchanged both when writing and
    // when reading.
    const id = 'fabric-loader-0.4.8+build.159-1.14 Pre-Release 5';
    await cache.getVersionJson({ url, id });
    expect(await cache.readStoredVersion(id)).toMatchObject({ id });
  });

  test('an id that is no plain name never becomes a path, and its version is not installed', async () => {
    const { url } = await entryOf('1.20.4');
    // Joined like an ordinary id, "../instances" would lead from the versions folder to exactly
    // this file.
    const noVersion = path.join(home, 'instances.json');
    writeFileSync(noVersion, '{"instances": []}');
    for (const id of ['../instances', '..', 'a/b', '']) {
      await expect(cache.getVersionJson({ url, id })).rejects.toThrow('Invalid version id');
    }
    // As a damaged version, the file would have been put aside.
    expect(existsSync(noVersion)).toBe(true);
    // The ids are refused before any folder is made, inside or outside the versions folder.
    expect(existsSync(path.join(home, 'versions'))).toBe(false);
    expect(existsSync(path.join(home, 'instances'))).toBe(false);
  });

  test('a version of this machine is never looked for on the network', async () => {
    const source = { url: 'local:mine', id: 'mine' };
    // Without a file of that name there is nowhere else to look, so the request fails.
    await expect(cache.getVersionJson(source)).rejects.toMatchObject({
      code: 'VERSION_JSON_FETCH_FAILED',
    });
    mkdirSync(path.dirname(versionFile('mine')), { recursive: true });
    writeFileSync(versionFile('mine'), '{"id": "mine"}');
    // Even a refresh reads the file, because a "local:" source has no address to fetch from.
    expect(await cache.getVersionJson(source, { refresh: true })).toEqual({ id: 'mine' });
  });
});
