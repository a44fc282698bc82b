/*
 * Answers Modrinth API requests from a catalogue of planned projects. Routes look up projects or
 * releases on the shelf, and the record methods turn them into JSON, with hashes and sizes taken
 * from the files that the shelf supplies. Ids are not stored: they are computed again from slugs
 * and version numbers for each lookup, so records and routes must use the same helpers. API routes
 * go through `#api`, while file downloads are registered directly. Several fields rely on a
 * project's versions being listed from newest to oldest.
 */
import {
  dateOf,
  descriptionOf,
  matches,
  modrinthId,
  Shelf,
  type Catalogue,
  type Release,
} from './catalogue/catalogue.ts';
import type { PackPlan, ProjectPlan, VersionPlan } from './catalogue/plans.ts';
import { categoryTags, GAME_VERSIONS, parseFacets, SEARCH_ORDERS } from './modrinth-search.ts';
import type { PictureService } from './pictures.ts';
import { StandIn, type StandInAnswer, type StandInRequest } from './server.ts';

/**
 * Shared by many routes, so it must not be changed in place.
 */
const NOT_FOUND: StandInAnswer = { status: 404 };

/** Version 2 of the Modrinth API, with the server that its files are downloaded from. */
export class ModrinthService extends StandIn {
  readonly #shelf: Shelf;
  readonly #pictures: PictureService;

  constructor(catalogue: Catalogue, pictures: PictureService) {
    super('modrinth');
    // Supplies the name and entries of a modpack's archive. The index holds download addresses
    // built from `this.url`, so a pack's bytes and hashes depend on the server's address. The
    // callback also reads `#shelf` through `#versionRecord`, so it can't run before this
    // assignment is done.
    this.#shelf = new Shelf(catalogue, 'modrinth', async (release, pack, content) => ({
      filename: `${release.project.name} ${release.version.number}.mrpack`,
      entries: {
        'modrinth.index.json': JSON.stringify(await this.#packIndex(release, pack, content)),
      },
    }));
    this.#pictures = pictures;
    this.#api('GET', '/search', ({ query }) => this.#search(query));
    this.#api('GET', '/project/:id', ({ params }) => this.#answerProject(params.id!));
    // Accepts ids and slugs mixed. Unknown ones are left out, and a request without `ids` gets an
    // empty list.
    this.#api('GET', '/projects', ({ query }) => ({
      body: this.#shelf.projects
        .filter((project) => listOf(query, 'ids')?.some((id) => isCalled(project, id)))
        .map((project) => this.#projectRecord(project)),
    }));
    this.#api('GET', '/project/:id/version', (request) => this.#answerVersions(request));
    this.#api('GET', '/version/:id', async ({ params }) => {
      const release = this.#shelf.releases.find(({ version, project }) =>
        isVersion(params.id!, project, version),
      );
      return release ? { body: await this.#versionRecord(release) } : NOT_FOUND;
    });
    this.#api('GET', '/versions', async ({ query }) => {
      // Without `ids` the set is empty, and the answer is an empty list instead of an error.
      const wanted = new Set(listOf(query, 'ids'));
      const found = this.#shelf.releases.filter((release) => wanted.has(versionId(release)));
      return { body: await Promise.all(found.map((release) => this.#versionRecord(release))) };
    });
    this.#api('GET', '/version_file/:hash', async ({ params, query }) => {
      // Hashes count as SHA-1 unless the algorithm is exactly `sha512`.
      const found = await this.#byHash([params.hash!], query.get('algorithm') ?? 'sha1');
      const release = found.get(params.hash!);
      return release ? { body: await this.#versionRecord(release) } : NOT_FOUND;
    });
    this.#api('POST', '/version_files', ({ body }) => this.#answerHashes(body));
    this.#api('POST', '/version_files/update', ({ body }) => this.#answerUpdates(body));
    this.#api('GET', '/team/:id/members', ({ params }) => {
      // Teams exist only as ids derived from slugs, so the project is found by computing the team
      // id of one after another. Its first author becomes the owner.
      const project = this.#shelf.projects.find((each) => teamId(each) === params.id);
      const members = project?.authors.map((username, ordering) => ({
        team_id: params.id,
        user: { id: modrinthId('user', username), username, avatar_url: null },
        role: ordering === 0 ? 'Owner' : 'Member',
        accepted: true,
        ordering,
      }));
      return members ? { body: members } : NOT_FOUND;
    });
    this.#api('GET', '/tag/game_version', () => ({ body: GAME_VERSIONS }));
    this.#api('GET', '/tag/category', () => ({ body: categoryTags() }));
    // Registered with `on` because downloads lie outside `/v2` and need no User-Agent. The version
    // id alone picks the file; the project and file name in the path are not checked.
    this.on('GET', '/data/:project/versions/:version/:file', async ({ params }) => {
      const release = this.#shelf.releases.find((each) => versionId(each) === params.version);
      return release ? { body: (await this.#shelf.file(release)).bytes } : NOT_FOUND;
    });
  }

  override async start(): Promise<this> {
    await super.start();
    // The download base has no `/v2`, in line with the `/data` route and the addresses in version
    // records.
    this.endpoints = { MODRINTH_API_BASE: `${this.url}/v2`, MODRINTH_CDN_BASE: this.url };
    return this;
  }

  #api(
    method: string,
    path: string,
    answer: (request: StandInRequest) => StandInAnswer | Promise<StandInAnswer>,
  ): void {
    // Wraps a route with the version prefix, the User-Agent check and the rate limit headers. The
    // answer is spread last, so an answer with `headers` of its own would replace the rate limit
    // headers altogether.
    this.on(method, `/v2${path}`, async (request) => {
      if (!request.headers['user-agent']) return refuse('Say who you are with a User-Agent');
      return {
        headers: {
          'x-ratelimit-limit': '300',
          'x-ratelimit-remaining': '299',
          'x-ratelimit-reset': '60',
        },
        ...(await answer(request)),
      };
    });
  }

  #search(query: URLSearchParams): StandInAnswer {
    const limit = Number(query.get('limit') ?? 10);
    const offset = Number(query.get('offset') ?? 0);
    // Written as a negated range so that NaN, from a limit such as `abc`, is refused too. A limit
    // of 0 is allowed and returns just the total.
    if (!(limit >= 0 && limit <= 100)) return refuse('limit must be between 0 and 100');
    const facets = parseFacets(query.get('facets'));
    const index = query.get('index') ?? 'relevance';
    const order = SEARCH_ORDERS[index];
    if (!facets || !order) return refuse('Unknown facet or index');
    // `filter` makes a new array, so `sort` leaves the shelf's own order alone. Facets come after
    // `#hitRecord` because they test the record's fields, such as categories with the loaders
    // added.
    const hits = this.#shelf.projects
      .filter((project) => matches(project, query.get('query')))
      .sort(order)
      .map((project) => this.#hitRecord(project))
      .filter((hit) => facets.every((group) => group.some((facet) => facet(hit))));
    // The total is counted before the page is cut out: with 25 hits, offset 20 and limit 10, the
    // page has 5 hits and `total_hits` is 25.
    const body = {
      hits: hits.slice(offset, offset + limit),
      offset,
      limit,
      total_hits: hits.length,
    };
    return { body };
  }

  /**
   * Loaders are added to `categories` so that a facet like `categories:fabric` can match, while
   * `display_categories` leaves them out. The project needs at least one version, since the dates
   * and the latest game version are read from the list's ends.
   */
  #hitRecord(project: ProjectPlan) {
    const { name, summary, authors, categories, pictures = 0 } = project;
    const gallery = this.#sceneUrls(project);
    return {
      project_id: projectId(project),
      project_type: typeOf(project),
      slug: project.slug,
      author: authors[0],
      title: name,
      description: summary,
      categories: [...categories, ...collect(project, 'loaders')],
      display_categories: categories,
      versions: collect(project, 'games'),
      downloads: project.downloads,
      follows: project.followers,
      icon_url: this.#iconUrl(project),
      date_created: dateOf(project.versions.at(-1)!),
      date_modified: dateOf(project.versions[0]!),
      // A game version, in spite of its name.
      latest_version: project.versions[0]!.games.at(-1),
      license: 'MIT',
      client_side: 'required',
      server_side: 'optional',
      gallery,
      featured_gallery: pictures > 0 ? gallery[0] : null,
      color: null,
    };
  }

  #answerProject(id: string): StandInAnswer {
    const project = this.#shelf.projects.find((each) => isCalled(each, id));
    return project ? { body: this.#projectRecord(project) } : NOT_FOUND;
  }

  /**
   * Unlike the project's own list, `versions` runs from oldest to newest here. Projects without
   * categories get null for their issue and source links, so clients meet that case as well.
   */
  #projectRecord(project: ProjectPlan) {
    const { slug, name, summary, categories, versions } = project;
    return {
      id: projectId(project),
      slug,
      project_type: typeOf(project),
      team: teamId(project),
      title: name,
      description: summary,
      body: descriptionOf(project),
      status: 'approved',
      categories,
      additional_categories: [],
      loaders: collect(project, 'loaders'),
      game_versions: collect(project, 'games'),
      versions: versions.map((version) => versionId({ project, version })).toReversed(),
      downloads: project.downloads,
      followers: project.followers,
      icon_url: this.#iconUrl(project),
      color: null,
      issues_url: categories.length > 0 ? `https://example.com/${slug}/issues` : null,
      source_url: categories.length > 0 ? `https://example.com/${slug}` : null,
      wiki_url: null,
      discord_url: null,
      published: dateOf(versions.at(-1)!),
      updated: dateOf(versions[0]!),
      license: { id: 'MIT', name: 'MIT License', url: null },
      client_side: 'required',
      server_side: 'optional',
      gallery: this.#sceneUrls(project).map((url, ordering) => ({
        url,
        featured: ordering === 0,
        title: ordering === 0 ? name : null,
        description: null,
        created: dateOf(versions[0]!),
        ordering,
      })),
    };
  }

  async #answerVersions({ params, query }: StandInRequest): Promise<StandInAnswer> {
    const project = this.#shelf.projects.find((each) => isCalled(each, params.id!));
    if (!project) return NOT_FOUND;
    // A missing parameter sets no limit, but an empty list matches no version.
    const fits = filterOf(listOf(query, 'loaders'), listOf(query, 'game_versions'));
    const found = project.versions.filter(fits);
    const records = await Promise.all(
      found.map((version) => this.#versionRecord({ project, version })),
    );
    // Only the exact text `false` drops the changelog; the field then stays in the record as null.
    const hasChangelog = query.get('include_changelog') !== 'false';
    return {
      body: hasChangelog ? records : records.map((record) => ({ ...record, changelog: null })),
    };
  }

  /**
   * Builds the record of one release. `featured` compares object identity, so callers must pass
   * the version object from the project's list and not a copy. The file name is encoded in the
   * address because it can contain spaces.
   */
  async #versionRecord(release: Release) {
    const { project, version } = release;
    const file = await this.#shelf.file(release);
    const id = versionId(release);
    // Each key of `needs` is a dependency type with a list of slugs. Two types with two slugs and
    // one slug become three dependencies.
    const kinds = Object.entries(version.needs ?? {});
    return {
      id,
      project_id: projectId(project),
      author_id: modrinthId('user', project.authors[0]!),
      featured: version === project.versions[0],
      name: `${project.name} ${version.number}`,
      version_number: version.number,
      changelog: version.changelog ?? null,
      date_published: dateOf(version),
      downloads: Math.round(project.downloads / 10),
      version_type: version.channel ?? 'release',
      status: 'listed',
      files: [
        {
          hashes: { sha1: file.sha1, sha512: file.sha512 },
          url: `${this.url}/data/${projectId(project)}/versions/${id}/${encodeURIComponent(file.filename)}`,
          filename: file.filename,
          // Some versions mark no file as the primary one.
          primary: project.type !== 'shader',
          size: file.bytes.length,
          file_type: null,
        },
      ],
      dependencies: kinds.flatMap(([dependency_type, slugs]) =>
        slugs.map((slug) => ({
          version_id: null,
          project_id: modrinthId(slug),
          file_name: null,
          dependency_type,
        })),
      ),
      game_versions: version.games,
      loaders: version.loaders,
    };
  }

  /**
   * Maps each known hash to its release and omits unknown ones. Every file on the shelf is fetched
   * to compare hashes, one after another. If two releases have identical files, the later one
   * wins.
   */
  async #byHash(hashes: string[], algorithm: string): Promise<Map<string, Release>> {
    const wanted = new Set(hashes);
    const found = new Map<string, Release>();
    for (const release of this.#shelf.releases) {
      const file = await this.#shelf.file(release);
      const hash = algorithm === 'sha512' ? file.sha512 : file.sha1;
      if (wanted.has(hash)) found.set(hash, release);
    }
    return found;
  }

  async #answerHashes(body: Buffer): Promise<StandInAnswer> {
    const { hashes, algorithm } = JSON.parse(body.toString()) as HashQuery;
    return { body: await this.#recordsOf(await this.#byHash(hashes, algorithm)) };
  }

  async #answerUpdates(body: Buffer): Promise<StandInAnswer> {
    const query = JSON.parse(body.toString()) as HashQuery;
    const fits = filterOf(query.loaders, query.game_versions);
    const found = new Map<string, Release>();
    // Results stay under the hash that was asked about, not the hash of the newer file, so that
    // the client can match them to its own files.
    for (const [hash, { project }] of await this.#byHash(query.hashes, query.algorithm)) {
      // Takes the first fitting version, which is the newest. With versions 1.2, 1.1 and 1.0,
      // where 1.2 doesn't fit the wanted game, a hash of 1.0 leads to 1.1. The result can also be
      // the version asked about. If none fits, the hash is left out.
      const version = project.versions.find(fits);
      if (version) found.set(hash, { project, version });
    }
    return { body: await this.#recordsOf(found) };
  }

  async #recordsOf(releases: Map<string, Release>): Promise<object> {
    // The records are built concurrently, yet `Promise.all` keeps the pairs in the map's order. An
    // empty map becomes an empty object.
    const entries = [...releases].map(async ([hash, release]) => [
      hash,
      await this.#versionRecord(release),
    ]);
    return Object.fromEntries(await Promise.all(entries)) as object;
  }

  /** Returns a modpack's index. The launcher downloads the files that the index lists. */
  async #packIndex({ project, version }: Release, { loader }: PackPlan, content: Release[]) {
    const [name, loaderVersion] = loader;
    const files = content.map(async (release) => {
      // A version record has exactly one file, so the first is the whole list. Reusing the record
      // keeps the index's hashes, size and address equal to what the API reports.
      const [file] = (await this.#versionRecord(release)).files;
      // Everything except resource packs goes to `mods`.
      const folder = release.project.type === 'resourcepack' ? 'resourcepacks' : 'mods';
      return {
        path: `${folder}/${file!.filename}`,
        hashes: file!.hashes,
        env: { client: 'required', server: 'optional' },
        downloads: [file!.url],
        fileSize: file!.size,
      };
    });
    // The loader's key is translated where the index uses another name: `fabric` becomes
    // `fabric-loader`, while a name missing from `PACK_LOADERS` is used unchanged.
    return {
      formatVersion: 1,
      game: 'minecraft',
      versionId: version.number,
      name: project.name,
      summary: project.summary,
      files: await Promise.all(files),
      dependencies: {
        minecraft: version.games[0],
        [PACK_LOADERS[name] ?? name]: loaderVersion,
      },
    };
  }

  #iconUrl({ icon }: ProjectPlan): string | null {
    return icon ? this.#pictures.icon(icon) : null;
  }

  #sceneUrls({ slug, pictures = 0 }: ProjectPlan): string[] {
    // The slug's length sets the first scene, which varies the pictures between projects. A slug
    // of 6 letters with 2 pictures gets scenes 6 and 7.
    return Array.from({ length: pictures }, (_, index) =>
      this.#pictures.scene(slug.length + index, 1920),
    );
  }
}

/**
 * Body of both POST routes. The two optional lists matter only to `#answerUpdates`.
 */
interface HashQuery {
  hashes: string[];
  algorithm: string;
  loaders?: string[];
  game_versions?: string[];
}

const PACK_LOADERS: Record<string, string> = { fabric: 'fabric-loader', quilt: 'quilt-loader' };

function listOf(query: URLSearchParams, name: string): string[] | undefined {
  const text = query.get(name);
  return text === null ? undefined : (JSON.parse(text) as string[]);
}

/**
 * One shared entry per list is enough, but both lists must agree: a version for `fabric` and
 * 1.20.1 passes loaders `fabric, quilt` with game 1.20.1, and fails with game 1.20.4.
 */
function filterOf(loaders?: string[], games?: string[]): (version: VersionPlan) => boolean {
  return (version) =>
    (!loaders || version.loaders.some((loader) => loaders.includes(loader))) &&
    (!games || version.games.some((game) => games.includes(game)));
}

/** Modrinth lists data packs as mods. */
function typeOf({ type }: ProjectPlan): string {
  // Search facets see this type too, so `project_type:datapack` finds nothing.
  return type === 'datapack' ? 'mod' : type;
}

function projectId({ slug }: ProjectPlan): string {
  return modrinthId(slug);
}

/**
 * Version numbers must be unique within a project, or two releases would share an id and lookups
 * would return the first.
 */
function versionId({ project, version }: Release): string {
  return modrinthId(project.slug, version.number);
}

function isVersion(id: string, project: ProjectPlan, version: VersionPlan): boolean {
  return versionId({ project, version }) === id;
}

function teamId({ slug }: ProjectPlan): string {
  return modrinthId('team', slug);
}

function isCalled(project: ProjectPlan, idOrSlug: string): boolean {
  return project.slug === idOrSlug || projectId(project) === idOrSlug;
}

function collect({ versions }: ProjectPlan, field: 'games' | 'loaders'): string[] {
  // The set removes duplicates and keeps the order of first appearance: `1.20.4, 1.20.1` followed
  // by `1.20.1` gives `1.20.4, 1.20.1`.
  return [...new Set(versions.flatMap((version) => version[field]))];
}

function refuse(description: string): StandInAnswer {
  return { status: 400, body: { error: 'invalid_input', description } };
}
