/*
 * Runs the Modrinth and CurseForge clients against test services that serve a catalogue of made-up
 * projects, and checks both the answers and the requests behind them. Each group starts its own
 * services before its tests and stops them afterwards. Before each test, connect points the
 * endpoints at these services, ends earlier troubles, empties the request logs and makes clients
 * with an empty cache. The services and clients are variables of the whole module, so the groups
 * must run one after another. Tests bring about failures with trouble and count requests in the
 * logs.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { VersionQuery } from '../../../bridge/records/content.ts';
import { Catalogue, curseforgeId } from '../../../tests/services/catalogue/catalogue.ts';
import type { ProjectPlan, VersionPlan } from '../../../tests/services/catalogue/plans.ts';
import { startContentPlatforms } from '../../../tests/services/content-platforms.ts';
import type { StandIn } from '../../../tests/services/server.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { appSettings } from '../../core/settings.ts';
import { CurseforgeClient } from './curseforge-client.ts';
import { ModrinthClient } from './modrinth-client.ts';
import type { PlatformClient, UpdateCandidate } from './platform-client.ts';
import { TtlCache } from './response-cache.ts';

type Services = Awaited<ReturnType<typeof startContentPlatforms>>;

/**
 * Set by the group that is running. Read these only inside hooks and tests: while the groups are
 * being defined they are still undefined.
 */
let services: Services;
let modrinth: ModrinthClient;
let curseforge: CurseforgeClient;

/** Clients that know nothing yet. */
function connect({ modrinth: one, curseforge: other }: Services): void {
  // The endpoints are global to the app's modules, so they must point at this group's services
  // before a client sends anything.
  replaceEndpoints({ ...one.endpoints, ...other.endpoints });
  for (const service of [one, other]) {
    service.recover();
    // Empties the log in place, so that limits on the number of requests count only what the
    // current test causes.
    service.requests.length = 0;
  }
  // Both clients share one cache, as a new one is made on each call. An answer kept from an
  // earlier test would hide a request or a trouble.
  const cache = new TtlCache();
  modrinth = new ModrinthClient(cache);
  curseforge = new CurseforgeClient(cache, () => other.apiKey);
}

const stop = (all: Services) => Promise.all(Object.values(all).map((service) => service.stop()));

describe('a platform’s client', () => {
  beforeAll(async () => void (services = await startContentPlatforms()));
  afterAll(() => stop(services));
  beforeEach(() => connect(services));

  // Takes the best hit for a query. A query without hits gives undefined in spite of the type, and
  // the test then fails where it reads the id.
  const first = async (client: PlatformClient, query: string) =>
    (await client.search({ query })).hits[0]!;

  it('finds each type of content that the platform has', async () => {
    const search = async (client: PlatformClient, type: 'datapack' | 'world' | 'modpack') =>
      (await client.search({ type, sortBy: 'downloads', limit: 250 })).hits.map((hit) => {
        // Checked for each hit, so a platform that ignores the type fails here even if the slugs
        // happen to agree.
        expect(hit.type).toBe(type);
        return hit.slug;
      });
    // toEqual also compares the order, which must be that of the downloads.
    expect(await search(modrinth, 'datapack')).toEqual([
      'town-crier',
      'fair-weather',
      'one-more-seat',
    ]);
    expect(await search(curseforge, 'datapack')).toEqual(['fair-weather', 'one-more-seat']);
    // A type that the platform doesn't have gives an empty list, not an error.
    expect(await search(modrinth, 'world')).toEqual([]);
    expect(await search(curseforge, 'world')).toEqual(['one-island', 'the-sunken-library']);
    expect(await search(modrinth, 'modpack')).toContain('mody-dlya-zimy');
  });

  it('leaves out a record that it can’t read, and no other', async () => {
    const { id } = await first(modrinth, 'Flint API');
    const versions = await modrinth.getVersions(id);
    const hashes = versions.map(({ files }) => files[0]!.hashes.sha1!);

    /** From now on the first record of a list has another form. */
    const change = async (service: StandIn, path: string, body?: object): Promise<void> => {
      // Fetches the answer directly, past the client, so that nothing enters the cache before the
      // answer is changed.
      const response = await fetch(service.url + path, {
        headers: { 'x-api-key': services.curseforge.apiKey, 'content-type': 'application/json' },
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
      });
      const answer = (await response.json()) as Record<string, Record<string, unknown>>;
      // Modrinth's search keeps its records in hits and CurseForge in data, while the lookup by
      // hashes is itself an object with a record for each hash. Object.keys below works for all
      // three: the first key is "0" in a list and a hash in the last case.
      const records = answer.hits ?? answer.data ?? answer;
      const [key] = Object.keys(records);
      // This record has an id, but lacks the other fields and lists objects as its versions, so it
      // can't be read as a project or as a version.
      records[key!] = { id: 'new', versions: [{ game: '1.20.4' }] };
      // From here on the service gives the changed answer for this path. The query is cut off, as
      // the client may send other parameters than the fetch above.
      service.trouble(path.split('?')[0]!, { body: answer });
    };
    await change(services.modrinth, '/v2/search?limit=5');
    // Five records less the changed one leave four. If one bad record spoiled the whole answer,
    // this would fail or be empty.
    expect((await modrinth.search({ limit: 5 })).hits).toHaveLength(4);
    await change(services.curseforge, '/v1/mods/search?gameId=432&pageSize=5');
    expect((await curseforge.search({ limit: 5 })).hits).toHaveLength(4);
    await change(services.modrinth, '/v2/version_files', { hashes, algorithm: 'sha1' });
    const found = await modrinth.batchGetVersionsFromHashes(hashes, 'sha1');
    expect(found.size).toBe(hashes.length - 1);
  });

  it('searches by page, version and loader', async () => {
    // The constant's lists are readonly, so each search gets copies of them.
    const query = { type: 'mod', gameVersions: ['1.12.2'], loaders: ['forge'] } as const;
    for (const client of [modrinth, curseforge] as PlatformClient[]) {
      const { hits, totalHits } = await client.search({
        ...query,
        gameVersions: [...query.gameVersions],
        loaders: [...query.loaders],
        offset: 1,
        limit: 1,
      });
      // Two mods match. Offset 1 with limit 1 gives just the second, while the total still counts
      // both.
      expect([hits.length, totalHits]).toEqual([1, 2]);
    }
    // Without a game version CurseForge looks at no loader.
    const { hits } = await curseforge.search({ loaders: ['neoforge'], limit: 50 });
    expect(hits.map(({ slug }) => slug)).toContain('railwright');
    expect(hits.map(({ slug }) => slug)).not.toContain('old-signposts');
    const fabric = '4';
    await curseforge.search({ gameVersions: ['1.20.4'], loaders: ['quilt', 'fabric'] });
    // The request names a single loader even though two were wanted: with Quilt and Fabric it is
    // Fabric's number.
    expect(services.curseforge.requests.at(-1)?.query.get('modLoaderType')).toBe(fabric);
    await curseforge.search({ offset: 30_000 });
    // CurseForge refuses searches whose index and page size add up to more than 10,000. With the
    // default page of 20 the highest index is therefore 9980, and an offset of 30,000 is lowered
    // to it.
    expect(services.curseforge.requests.at(-1)?.query.get('index')).toBe('9980');
  });

  it('reads a project with its authors, its description and its versions', async () => {
    for (const client of [modrinth, curseforge] as PlatformClient[]) {
      const { id } = await first(client, 'lanterns everywhere');
      const project = await client.getProject(id);
      // The empty object matches whatever the first author is, but the list must have exactly two
      // entries, the second of them Oda.
      expect(project).toMatchObject({ author: 'Marlowe', authors: [{}, { name: 'Oda' }] });
      expect(project?.description).toContain('Hang lanterns from');
      const versions = await client.getVersions(id, {
        gameVersions: ['1.20.4'],
        loaders: ['quilt', 'fabric'],
      });
      // Versions come newest first, so the beta leads and the two releases follow. Betas aren't
      // left out here, unlike in a check for updates.
      const [newest, ...others] = versions.map(({ releaseType }) => releaseType);
      expect([newest, others]).toEqual(['beta', ['release', 'release']]);
      const ids = versions.map((version) => version.id);
      // The id "1" belongs to no version: it must be absent from the result without failing the
      // whole call. Both sides are sorted because the order of the map doesn't matter. Sorting
      // changes ids itself, so ids[0] below is the first in text order, not the newest; any of
      // them would do there.
      expect([...(await client.getVersionsByIds([...ids, '1'])).keys()].sort()).toEqual(ids.sort());
      expect(await client.findVersion(ids[0]!)).toMatchObject({ projectId: id });
    }
  });

  it('finds mods of Fabric for Quilt, but no files that were withdrawn', async () => {
    const numbersOf = async (slug: string, gameVersion: string) => {
      const { id } = await first(curseforge, slug);
      // Quilt comes with Fabric in the query, so files that name only Fabric count as well.
      const query = { gameVersions: [gameVersion], loaders: ['quilt', 'fabric'] };
      return (await curseforge.getVersions(id, query)).map(({ versionNumber }) => versionNumber);
    };
    expect(await numbersOf('lanterns-everywhere', '1.20.1')).toEqual(['2.0.0', '1.4.2']);
    // Exactly one number is expected, so a withdrawn file in the list would make this fail.
    expect(await numbersOf('almanac', '1.20.4')).toEqual(['9.0.0']);
  });

  it('knows a file by its hash and by its fingerprint', async () => {
    // This catalogue works out the hashes of a file by itself, so the test needn't first ask a
    // client for the values that it then looks up.
    const catalogue = new Catalogue();
    const { sha1, sha512, fingerprint } = await catalogue.file(
      catalogue.release('chainwork', '3.0.0'),
    );
    const known = [
      await modrinth.getVersionFromHash(sha512),
      (await modrinth.batchGetVersionsFromHashes([sha1, 'a'], 'sha1')).get(sha1),
      (await curseforge.matchFingerprints([fingerprint, 7])).get(fingerprint),
    ];
    expect(known.map((version) => version?.versionNumber)).toEqual(['3.0.0', '3.0.0', '3.0.0']);
    // A hash that no file has gives null, so callers can tell it from a failure, which throws.
    expect(await modrinth.getVersionFromHash('b')).toBeNull();
  });

  it('knows all loaders of a file that is listed once for each', async () => {
    const file = { displayName: '1', hashes: [], dependencies: [], fileFingerprint: 7 };
    // Gives two matches with the same fingerprint, one listed for Forge and one for Fabric.
    // CurseForge names loaders among the game versions, so the client has to pick them out from
    // there.
    const exactMatches = ['Forge', 'Fabric'].map((loader) => ({
      file: { ...file, gameVersions: ['1.20.1', loader] },
    }));
    services.curseforge.trouble('/v1/fingerprints', { body: { data: { exactMatches } } });
    const version = (await curseforge.matchFingerprints([7])).get(7);
    // The second match must add its loader to the first. If it replaced the first, only Fabric
    // would be left.
    expect(version?.loaders).toEqual(['forge', 'fabric']);
  });

  it('tells the categories of a type, without others', async () => {
    const ofMods = await modrinth.getCategories('datapack');
    expect(ofMods).toContainEqual({ slug: 'game-mechanics', name: 'Game Mechanics' });
    // The exact number matters: categories of other types would raise it above five.
    expect(await modrinth.getCategories('resourcepack')).toHaveLength(5);
    const own = await curseforge.getCategories('shader');
    expect(own.map(({ slug }) => slug)).toEqual(['cartoon', 'realistic']);
  });

  it('gives no address for a file that only the platform itself may hand out', async () => {
    const { id, allowDistribution } = await first(curseforge, 'gilded compass');
    const [version] = await curseforge.getVersions(id);
    // The file is still listed, but its address is null. Code that downloads must expect this, as
    // getDownloadUrl below gives null too and doesn't fail.
    expect([allowDistribution, version!.files[0]!.url]).toEqual([false, null]);
    expect(await curseforge.getDownloadUrl(id, version!.id)).toBeNull();
  });

  it('tells the player to check his own API key when that is refused', async () => {
    // The path "/v" is the start of every address that the client asks, so each request is
    // refused.
    services.curseforge.trouble('/v', { status: 403 });
    // The dollar sign proves that nothing follows the status: a player without a key of his own
    // gets no advice about one.
    await expect(curseforge.search({})).rejects.toThrow(/\(HTTP 403\)$/);
    appSettings.curseforgeApiKey = services.curseforge.apiKey;
    await expect(curseforge.search({})).rejects.toThrow('check your own API key');
    // connect doesn't reset the settings, so the key is removed here; otherwise later tests would
    // run with it.
    appSettings.curseforgeApiKey = '';
  });

  it('distinguishes a missing project from a platform that can’t be asked', async () => {
    for (const [client, service, name] of [
      [modrinth, services.modrinth, 'Modrinth'],
      [curseforge, services.curseforge, 'CurseForge'],
    ] as const) {
      expect(await client.findProject('404')).toBeNull();
      // As part of an address ".." would lead to another path, so such an id is refused with an
      // error instead of counting as a missing project.
      await expect(client.findProject('..')).rejects.toThrow('Invalid id');
      service.trouble('/v', { status: 410 });
      // getProject turns a failure into null, while findProject passes it on. Callers that must
      // know whether a project is really gone need findProject.
      expect(await client.getProject('404')).toBeNull();
      const failure = `http-4xx: ${name} API error (HTTP 410, update the launcher)`;
      // The same id gave null a moment ago. That answer must not hide that the platform now
      // refuses every request.
      await expect(client.findProject('404')).rejects.toThrow(failure);
      await expect(client.search({})).rejects.toThrow(failure);
      service.recover();
      // A failure isn't kept: once the service recovers, the same search gives a full page, which
      // is 20 by default.
      expect((await client.search({})).hits).toHaveLength(20);
    }
  });

  it('asks CurseForge nothing without a key', async () => {
    // This test makes its own client with an empty key, as the shared one always has the key of
    // the service.
    const client = new CurseforgeClient(new TtlCache(), () => '');
    expect(await client.search({})).toEqual({ hits: [], offset: 0, limit: 0, totalHits: 0 });
    expect([await client.getVersions('1'), await client.findProject('1')]).toEqual([[], null]);
    // Searches and lists are simply empty without a key, but a changelog fails, so its callers
    // must handle an error.
    await expect(client.getChangelog('1', '2')).rejects.toThrow('API key not configured');
    expect(services.curseforge.requests).toEqual([]);
  });
});

describe('with as many mods as a large modpack brings', () => {
  const version = (number: string, published: string, more?: Partial<VersionPlan>) => ({
    number,
    published,
    games: ['1.20.4'],
    loaders: ['fabric'],
    ...more,
  });
  /** Of each ten mods, one also has a newer beta, and one a newer version for another loader. */
  const mods = Array.from({ length: 400 }, (_, index): ProjectPlan => ({
    slug: `mod-${index}`,
    type: 'mod',
    name: `Mod ${index}`,
    summary: '',
    authors: ['Ann'],
    categories: [],
    downloads: 1,
    followers: 0,
    versions: [
      ...(index % 10 === 0 ? [version('3-beta', '2024-03-01', { channel: 'beta' })] : []),
      ...(index % 10 === 1 ? [version('3', '2024-03-01', { loaders: ['forge'] })] : []),
      version('2', '2024-02-01'),
      version('1', '2024-01-01'),
    ],
  }));
  const catalogue = new Catalogue(mods);
  let candidates: UpdateCandidate[];

  beforeAll(async () => {
    services = await startContentPlatforms(catalogue);
    candidates = await Promise.all(
      mods.map(async ({ slug }, index) => ({
        key: slug,
        projectId: '',
        currentVersionId: '',
        loaders: ['fabric'],
        // Half of them are up to date.
        ...(await catalogue.file(catalogue.release(slug, index < 200 ? '1' : '2'))),
      })),
    );
  });
  afterAll(() => stop(services));
  beforeEach(() => connect(services));

  /** The candidates as they are installed from a platform. */
  async function installed(client: 'modrinth' | 'curseforge'): Promise<UpdateCandidate[]> {
    // Modrinth knows files by their SHA-512 and CurseForge by their fingerprint, so each is asked
    // with its own key. Every candidate's file must be found, or taking the ids apart below
    // throws.
    const versions =
      client === 'modrinth'
        ? await modrinth.batchGetVersionsFromHashes(candidates.map(({ sha512 }) => sha512!))
        : await curseforge.matchFingerprints(candidates.map(({ fingerprint }) => fingerprint!));
    // Forgets the lookups above, so that a test counts only the requests of the check for updates.
    services[client].requests.length = 0;
    return candidates.map((candidate) => {
      const hash = client === 'modrinth' ? candidate.sha512 : candidate.fingerprint;
      const { id, projectId } = (versions as Map<unknown, { id: string; projectId: string }>).get(
        hash,
      )!;
      return { ...candidate, projectId, currentVersionId: id };
    });
  }

  it.each(['modrinth', 'curseforge'] as const)(
    '%s tells all updates in 4 requests',
    async (name) => {
      // The client is chosen inside the test because connect makes new ones before each test.
      const client = { modrinth, curseforge }[name];
      const items = await installed(name);
      const stable = await client.checkUpdates(items, '1.20.4');
      // Has to come before the further checks below, which add requests of their own. Four
      // requests for 400 mods rule out asking for each mod.
      expect(services[name].requests.length).toBeLessThanOrEqual(4);
      // Mods 0 to 199 have version 1 installed and get version 2. The others have 2 already, and
      // neither the betas nor the versions for Forge may count.
      expect(stable.size).toBe(200);
      expect(
        new Set([...stable.values()].map(({ versionNumber }) => versionNumber.at(-1))),
      ).toEqual(new Set(['2']));
      const all = await client.checkUpdates(items, '1.20.4', { includePrereleases: true });
      // Of mods 200 to 399 each tenth has a newer beta, which makes 20 more. Mods below 200 with a
      // beta were counted already, so the total is 220.
      expect(all.size).toBe(220);
      expect(all.get('mod-210')?.releaseType).toBe('beta');
      // No mod has a version for 1.20.1, so nothing is offered, although the installed files don't
      // fit that game either.
      expect((await client.checkUpdates(items, '1.20.1')).size).toBe(0);
    },
  );

  it.each(['modrinth', 'curseforge'] as const)(
    '%s: a check without an answer fails, instead of finding no updates',
    async (name) => {
      const client = { modrinth, curseforge }[name];
      const items = await installed(name);
      // Must come after installed, which needs real answers. An empty map from the check would
      // tell the player that everything is up to date, so it has to reject.
      services[name].trouble('/v', { status: 404 });
      await expect(client.checkUpdates(items, '1.20.4')).rejects.toThrow('http-4xx');
    },
  );
});

/**
 * Gives a mod with a single version for 1.20.4. Callers replace or add to what they need, and each
 * call makes new lists, so changing one plan leaves the others alone.
 */
function project(slug: string, loaders: string[]): ProjectPlan {
  return {
    slug,
    type: 'mod',
    name: slug,
    summary: '',
    authors: ['Ann'],
    categories: [],
    downloads: 1,
    followers: 0,
    versions: [{ number: '1', published: '2024-01-01', games: ['1.20.4'], loaders }],
  };
}

describe('a search among mods for several loaders', () => {
  /** Each tenth is for Quilt, and the last 300 are for Forge. */
  const projects = Array.from({ length: 600 }, (_, index) =>
    project(`mod-${index}`, [index % 10 === 0 && index < 300 ? 'quilt' : 'forge']),
  );

  beforeAll(async () => void (services = await startContentPlatforms(new Catalogue(projects))));
  afterAll(() => stop(services));
  beforeEach(() => connect(services));

  it('fills each page on CurseForge, and finds no mod twice', async () => {
    const query = { type: 'mod', loaders: ['quilt'], limit: 8 } as const;
    const pageAt = (offset: number) =>
      curseforge.search({ ...query, loaders: [...query.loaders], offset });
    const pages = [];
    for (const offset of [0, 8, 16, 24]) pages.push(await pageAt(offset));
    // Mods 0, 10, 20 and so on up to 290 are for Quilt, 30 in all. Pages of 8 hold 8, 8, 8 and 6
    // of them, and the set below proves that none comes twice.
    expect(pages.map(({ hits }) => hits.length)).toEqual([8, 8, 8, 6]);
    expect(new Set(pages.flatMap(({ hits }) => hits.map(({ id }) => id))).size).toBe(30);
    // The total on the first page needn't be exact: there are 30 mods, yet it must exceed the 32
    // places of four pages.
    expect(pages[0]!.totalHits).toBeGreaterThan(32);
    expect(services.curseforge.requests.length).toBeLessThanOrEqual(16);
    // Starts again with an empty cache, so the third page must also be found when the first two
    // were never asked for.
    connect(services);
    expect((await pageAt(16)).hits).not.toEqual([]);
  });

  it('finds the mods for each loader that it names', async () => {
    const query = { gameVersions: ['1.20.4'], loaders: ['quilt', 'forge'], limit: 1 };
    for (const client of [modrinth, curseforge]) {
      // The 30 mods for Quilt and the 570 for Forge add up to 600. A search by only one of the two
      // loaders would give less.
      expect((await client.search(query)).totalHits).toBe(600);
    }
  });
});

describe('among projects for servers and players', () => {
  beforeAll(async () => {
    const mod = project('mod', ['forge', 'paper']);
    const [version] = mod.versions;
    // This version is only for servers, while the mod's first one names Forge beside Paper and so
    // can be loaded by the game.
    mod.versions.push({ ...version!, number: '1-paper', loaders: ['paper', 'spigot'] });
    const modpack: ProjectPlan = { ...project('modpack', ['forge']), type: 'modpack' };
    // The server pack stands first in the list, so a client that simply took the first file would
    // give it.
    modpack.versions.unshift({ ...modpack.versions[0]!, number: '1-server', isServerPack: true });
    const projects = [project('plugin', ['paper']), mod, modpack];
    services = await startContentPlatforms(new Catalogue(projects));
  });
  afterAll(() => stop(services));
  beforeEach(() => connect(services));

  it('Modrinth gives only what the game can load', async () => {
    const { hits } = await modrinth.search({ type: 'mod' });
    // The plugin has only Paper as its loader and must be absent, even though the catalogue lists
    // it as a mod too.
    expect(hits.map(({ slug }) => slug)).toEqual(['mod']);
    const versions = await modrinth.getVersions(hits[0]!.id);
    // The version for Paper and Spigot is left out of a project that is itself shown.
    expect(versions.map(({ versionNumber }) => versionNumber)).toEqual(['1']);
  });

  it('CurseForge gives no packs for servers', async () => {
    const versions = await curseforge.getVersions(String(curseforgeId('modpack')));
    expect(versions.map(({ name }) => name)).toEqual(['modpack v1']);
  });
});

describe('of a mod with more files than CurseForge lists', () => {
  const version = (number: string, game: string, loader = 'forge'): VersionPlan => ({
    number,
    published: '2024-01-01',
    games: [game],
    loaders: [loader],
  });
  const project: ProjectPlan = {
    slug: 'old-friend',
    type: 'mod',
    name: 'Old Friend',
    summary: '',
    authors: ['Ann'],
    categories: [],
    downloads: 1,
    followers: 0,
    versions: [
      ...Array.from({ length: 310 }, (_, index) => version(`9.${310 - index}`, '1.20.4')),
      version('2.2', '1.12.2'),
      version('2.1', '1.12.2'),
      version('1.9', '1.12.2', 'fabric'),
    ],
  };

  beforeAll(async () => void (services = await startContentPlatforms(new Catalogue([project]))));
  afterAll(() => stop(services));
  beforeEach(() => connect(services));

  it('the newest for each game version is known', async () => {
    const { id } = (await curseforge.search({})).hits[0]!;
    const olderOf = async (query?: VersionQuery) =>
      (await curseforge.getVersions(id, query))
        .map(({ versionNumber }) => versionNumber)
        .filter((number) => !number.startsWith('9.'));
    // Without a game version only the newest older file for each loader is known: 2.2 for Forge
    // and 1.9 for Fabric. Version 2.1 is neither, so it is absent.
    expect(await olderOf()).toEqual(['2.2', '1.9']);
    expect(await olderOf({ loaders: ['forge'] })).toEqual(['2.2']);
    expect(await olderOf({ loaders: ['fabric'] })).toEqual(['1.9']);
    const gameVersions = ['1.12.2'];
    // Naming the game version brings up all of its files, 2.1 included.
    expect(await olderOf({ gameVersions })).toEqual(['2.2', '2.1', '1.9']);
    expect(await olderOf({ gameVersions, loaders: ['forge'] })).toEqual(['2.2', '2.1']);
    expect(await olderOf({ gameVersions, loaders: ['fabric'] })).toEqual(['1.9']);
  });

  it('the first 300 are known, or the first 50 when the platform stops answering', async () => {
    const { id } = (await curseforge.search({})).hits[0]!;
    const count = async () => (await curseforge.getVersions(id)).length;
    // The first 300 files, and the two for 1.12.2 that are known without reading further: 2.2 and
    // 1.9.
    expect(await count()).toBe(302);
    // Without a new cache the second count could be answered from the first.
    connect(services);
    // Lets one request through with no delay, and the next line refuses those after it. The order
    // matters: the first page of 50 files must arrive before the platform stops answering.
    services.curseforge.trouble(`/v1/mods/${id}/files`, { delayMs: 0 }, 1);
    services.curseforge.trouble(`/v1/mods/${id}/files`, { status: 404 });
    // The 50 files of the first page and again the two for 1.12.2. What was read so far is kept
    // instead of the whole list failing.
    expect(await count()).toBe(52);
  });
});

describe('for a game so old that CurseForge’s files name no Forge', () => {
  /** Every third mod is for Fabric in that old game, and for Forge only in a newer one. */
  const projects = Array.from({ length: 60 }, (_, index): ProjectPlan => {
    const mod = project(`mod-${index}`, ['forge']);
    const [version] = mod.versions;
    // Of the 60 mods, 20 are for Fabric in 1.12.2 and 40 for Forge. All of them also have a
    // version for Forge in 1.20.4, which must not count for the old game.
    const loaders = [index % 3 === 0 ? 'fabric' : 'forge'];
    return {
      ...mod,
      versions: [version!, { ...version!, number: '0', games: ['1.12.2'], loaders }],
    };
  });

  beforeAll(async () => void (services = await startContentPlatforms(new Catalogue(projects))));
  afterAll(() => stop(services));
  beforeEach(() => connect(services));

  it.each([
    ['forge', [15, 15, 10]],
    ['fabric', [15, 5, 0]],
  ])('each mod for %s is on exactly one page of the search', async (loader, sizes) => {
    const query = { type: 'mod' as const, gameVersions: ['1.12.2'], loaders: [loader], limit: 15 };
    const pages = [];
    for (const offset of [0, 15, 30]) pages.push(await curseforge.search({ ...query, offset }));
    expect(pages.map(({ hits }) => hits.length)).toEqual(sizes);
    const found = new Set(pages.flatMap(({ hits }) => hits.map(({ slug }) => slug)));
    expect(found.size).toBe(loader === 'forge' ? 40 : 20);
    // mod-3 is for Fabric in 1.12.2 and for Forge only in 1.20.4, so a search for Forge that mixed
    // up the two versions would find it.
    expect(found.has('mod-3')).toBe(loader === 'fabric');
    // By the last page the total is exact, even if that page is empty.
    expect(pages.at(-1)!.totalHits).toBe(found.size);
  });

  it('modpacks are searched for by their loader', async () => {
    await curseforge.search({ type: 'modpack', gameVersions: ['1.12.2'], loaders: ['forge'] });
    // For a modpack the loader goes into the request itself, where 1 stands for Forge.
    expect(services.curseforge.requests.at(-1)?.query.get('modLoaderType')).toBe('1');
  });
});

describe('after a change of the game’s version or loader', () => {
  const version = (number: string, published: string, game: string, loaders: string[]) => ({
    number,
    published,
    games: [game],
    loaders,
  });
  const mod = {
    ...project('mod', []),
    versions: [
      version('2', '2024-03-01', '1.20.4', ['fabric']),
      { ...version('1-beta', '2024-02-01', '1.20.1', ['fabric']), channel: 'beta' as const },
      version('1', '2024-01-02', '1.20.1', ['fabric']),
      version('1-forge', '2024-01-01', '1.20.1', ['forge']),
    ],
  };
  /** One file, uploaded several times. */
  const pack: ProjectPlan = {
    ...project('pack', []),
    type: 'resourcepack',
    versions: [
      version('new', '2024-01-02', '1.20.4', []),
      version('old', '2024-01-01', '1.20.1', []),
      version('forge', '2024-01-01', '1.20.2', ['forge']),
      version('neoforge', '2024-01-02', '1.20.2', ['neoforge']),
    ],
  };
  const catalogue = new Catalogue([mod, pack]);

  beforeAll(async () => void (services = await startContentPlatforms(catalogue)));
  afterAll(() => stop(services));
  beforeEach(() => connect(services));

  it.each([
    ['mod', '2', '1.20.1', ['fabric'], '1'],
    ['mod', '1', '1.20.1', ['forge'], '1-forge'],
    ['mod', '1-beta', '1.20.1', ['fabric'], undefined],
    ['mod', '2', '1.20.4', ['forge'], undefined],
    ['pack', 'old', '1.20.4', [], undefined],
    ['pack', 'new', '1.20.1', [], undefined],
    ['pack', 'neoforge', '1.20.2', ['neoforge', 'forge'], undefined],
  ])('the update of %s %s for %s with %j is %s', async (slug, number, game, loaders, update) => {
    const candidate = {
      key: slug,
      projectId: String(curseforgeId(slug)),
      currentVersionId: String(curseforgeId(slug, number)),
      loaders,
      ...(await catalogue.file(catalogue.release(slug, number))),
    };
    const found = await curseforge.checkUpdates([candidate], game);
    // For a case without an update the expected name stays undefined, just like the entry that is
    // absent from the map; otherwise it is for example "mod v1".
    expect(found.get(slug)?.name).toBe(update && `${slug} v${update}`);
  });
});
