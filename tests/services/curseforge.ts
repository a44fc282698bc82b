/*
 * Answers requests in the form of the CurseForge API, from the plans in a catalogue. The
 * constructor registers the routes. Those under `/v1` pass through `#api`, which checks the key,
 * and routes for one project or file also pass through `#apiOfProject` or `#apiOfFile`, which find
 * the plan first. Handlers then turn plans into records with `#modRecord` and `#fileRecord`.
 * Numeric ids are not kept anywhere in this class: they are worked out from slugs and version
 * numbers whenever a request has to be matched. `endpoints` gets its addresses in `start`.
 */
import { parse } from 'marked';
import type { ContentType, DependencyType } from '../../bridge/records/content.ts';
import { compareVersionStrings } from '../../bridge/version-compare.ts';
import {
  byChange,
  byCreation,
  byDownloads,
  byFollowers,
  curseforgeId,
  dateOf,
  descriptionOf,
  matches,
  Shelf,
  type Catalogue,
  type ProjectOrder,
  type Release,
} from './catalogue/catalogue.ts';
import type { PackPlan, ProjectPlan, VersionPlan } from './catalogue/plans.ts';
import type { PictureService } from './pictures.ts';
import { StandIn, type StandInAnswer, type StandInRequest } from './server.ts';

const GAME = 432;

const CLASSES: Record<ContentType, number> = {
  mod: 6,
  modpack: 4471,
  resourcepack: 12,
  shader: 6552,
  datapack: 6945,
  world: 17,
};

/**
 * Loaders missing here, such as `iris` or `minecraft`, have no number: they are left out of file
 * indexes and match no loader filter.
 */
const LOADERS: Record<string, number> = { forge: 1, fabric: 4, quilt: 5, neoforge: 6 };
const LOADER_NAMES: Record<string, string> = {
  forge: 'Forge',
  fabric: 'Fabric',
  quilt: 'Quilt',
  neoforge: 'NeoForge',
};
const RELEASE_TYPES = { release: 1, beta: 2, alpha: 3 };
const RELATIONS: Record<DependencyType, number> = {
  embedded: 1,
  optional: 2,
  required: 3,
  incompatible: 5,
};

const MAX_PAGE = 50;
/**
 * Limits `index + pageSize`, not the number of matches: index 9,950 with 50 results is still
 * answered, index 9,951 gets status 400.
 */
const MAX_RESULTS = 10_000;

const NOT_FOUND: StandInAnswer = { status: 404 };

/** Version 1 of the CurseForge API, with the server that its files are downloaded from. */
export class CurseforgeService extends StandIn {
  readonly apiKey = 'stand-in-key';
  readonly #shelf: Shelf;
  readonly #pictures: PictureService;

  constructor(catalogue: Catalogue, pictures: PictureService) {
    super('curseforge');
    // Describes the file of a modpack release: Iron Valley 3.1 becomes `Iron Valley 3.1.zip`, with
    // its manifest as an entry.
    this.#shelf = new Shelf(catalogue, 'curseforge', async (release, pack, content) => ({
      filename: `${release.project.name} ${release.version.number}.zip`,
      entries: { 'manifest.json': JSON.stringify(packManifest(release, pack, content)) },
    }));
    this.#pictures = pictures;
    this.#apiOfProject('', async (project) => ({ data: await this.#modRecord(project) }));
    this.#apiOfProject('/description', (project) => ({ data: htmlOf(descriptionOf(project)) }));
    // Records come in the order of the shelf, not of the request. Unknown ids are left out without
    // an error, and an id sent twice gives one record.
    this.#api('POST', '/mods', async ({ body }) => {
      const { modIds } = JSON.parse(body.toString()) as { modIds: number[] };
      const found = this.#shelf.projects.filter((project) => modIds.includes(modId(project)));
      return dataOf(await Promise.all(found.map((project) => this.#modRecord(project))));
    });
    // Added after "/mods/:id", which matches this path too: the later route wins.
    this.#api('GET', '/mods/search', ({ query }) => this.#search(query));
    this.#api('GET', '/mods/:id/files', (request) => this.#answerFiles(request));
    this.#apiOfFile('', async (release) => ({ data: await this.#fileRecord(release) }));
    this.#apiOfFile('/changelog', ({ version }) => ({ data: htmlOf(version.changelog ?? '') }));
    // A withheld project has null as its download URL. Returning undefined for it makes
    // `#apiOfFile` answer with 403.
    this.#apiOfFile('/download-url', async (release) => {
      const { downloadUrl } = await this.#fileRecord(release);
      return downloadUrl ? { data: downloadUrl } : undefined;
    });
    this.#api('POST', '/mods/files', async ({ body }) => {
      const { fileIds } = JSON.parse(body.toString()) as { fileIds: number[] };
      return dataOf(await this.#fileRecords((release) => fileIds.includes(fileId(release))));
    });
    this.#api('POST', `/fingerprints/${GAME}`, ({ body }) => this.#matchFingerprints(body));
    this.#api('GET', '/categories', ({ query }) =>
      dataOf(this.#categories(Number(query.get('classId')))),
    );
    // Registered with `on` directly, because downloads lie outside `/v1`. A wrong key gives 401
    // here, but 403 in the API. The id alone selects the file; the name in the path is not
    // compared.
    this.on('GET', '/files/:id/:name', async ({ params, headers }) => {
      if (headers['x-api-key'] !== this.apiKey) return { status: 401 };
      const release = this.#shelf.releases.find((each) => String(fileId(each)) === params.id);
      return release ? { body: (await this.#shelf.file(release)).bytes } : NOT_FOUND;
    });
  }

  override async start(): Promise<this> {
    await super.start();
    this.endpoints = {
      CURSEFORGE_API_BASE: `${this.url}/v1`,
      CURSEFORGE_FILES_BASE: this.url,
    };
    return this;
  }

  #api(
    method: string,
    path: string,
    answer: (request: StandInRequest) => StandInAnswer | Promise<StandInAnswer>,
  ): void {
    // The key is checked before `answer` runs, so a request without it gets 403 even for a project
    // that doesn't exist.
    this.on(method, `/v1${path}`, (request) =>
      request.headers['x-api-key'] === this.apiKey ? answer(request) : { status: 403 },
    );
  }

  #apiOfProject(path: string, answer: (project: ProjectPlan) => unknown): void {
    this.#api('GET', `/mods/:id${path}`, async ({ params }) => {
      // Ids are compared as text, because path parameters are strings; `012` therefore doesn't
      // match 12.
      const project = this.#shelf.projects.find((each) => String(modId(each)) === params.id);
      return project ? { body: await answer(project) } : NOT_FOUND;
    });
  }

  /** If `answer` returns undefined, the request is refused, as for files CurseForge withholds. */
  #apiOfFile(path: string, answer: (release: Release) => unknown): void {
    this.#api('GET', `/mods/:id/files/:file${path}`, async ({ params }) => {
      // Both ids must belong together: an existing file asked for under another project's id gives
      // 404.
      const release = this.#shelf.releases.find(
        (each) => String(modId(each.project)) === params.id && String(fileId(each)) === params.file,
      );
      if (!release) return NOT_FOUND;
      const body = await answer(release);
      return body ? { body } : { status: 403 };
    });
  }

  async #search(query: URLSearchParams): Promise<StandInAnswer> {
    const pageSize = Number(query.get('pageSize') ?? MAX_PAGE);
    const index = Number(query.get('index') ?? 0);
    if (query.get('gameId') !== String(GAME) || pageSize > MAX_PAGE) return { status: 400 };
    if (index + pageSize > MAX_RESULTS) return { status: 400 };
    // A missing class becomes 0, which turns the class filter off below.
    const classId = Number(query.get('classId'));
    const categories = JSON.parse(query.get('categoryIds') ?? '[]') as number[];
    const game = query.get('gameVersion');
    // CurseForge ignores the loader if the query names no game version.
    const loaders =
      game === null ? [null] : loadersOf(query.get('modLoaderTypes'), query.get('modLoaderType'));
    // A project stays if a single version fits both the game and one of the loaders; a game from
    // one version and a loader from another are not enough. `filter` creates new arrays, so
    // sorting and reversing in place leave the shelf's own list in its order.
    const found = this.#shelf.projects
      .filter((project) => matches(project, query.get('searchFilter')))
      .filter(({ type }) => !classId || CLASSES[type] === classId)
      .filter((project) => {
        // The type is part of the id, so `adventure` for worlds and `adventure` for modpacks are
        // looked up as two categories.
        const own = project.categories.map((slug) => categoryId(project.type, slug));
        return categories.length === 0 || own.some((id) => categories.includes(id));
      })
      .filter(({ versions }) => loaders.some((loader) => versions.some(filterOf(game, loader))))
      .sort(ORDERS[query.get('sortField') ?? '1'] ?? (() => 0));
    if (query.get('sortOrder') === 'asc') found.reverse();
    // With 60 matches, index 40 and page size 50, the page holds 20 projects: `resultCount` is 20
    // and `totalCount` 60. An index past the end gives an empty page.
    const page = found.slice(index, index + pageSize);
    return {
      body: {
        data: await Promise.all(page.map((project) => this.#modRecord(project))),
        pagination: { index, pageSize, resultCount: page.length, totalCount: found.length },
      },
    };
  }

  /**
   * Needs a project with at least one version, newest first: the first one supplies the latest
   * file and the date of change, the last one the date of creation.
   */
  async #modRecord(project: ProjectPlan) {
    const { slug, name, summary, authors, icon, pictures = 0, type, versions } = project;
    const id = modId(project);
    // Scenes are chosen by slug length plus position, so a project gets the same pictures at each
    // request. The thumbnails use the same scene number with 256 instead of 1920.
    const picture = (index: number) => this.#pictures.scene(slug.length + index, 1920);
    const releases = versions.map((version) => ({ project, version }));
    return {
      id,
      gameId: GAME,
      name,
      slug,
      links: {
        websiteUrl: `https://example.com/${slug}`,
        wikiUrl: '',
        issuesUrl: null,
        sourceUrl: null,
      },
      summary,
      status: 4,
      downloadCount: project.downloads,
      thumbsUpCount: project.followers,
      categories: project.categories.map((category) => this.#category(type, category)),
      classId: CLASSES[type],
      authors: authors.map((author) => ({
        id: curseforgeId('author', author),
        name: author,
        url: `https://example.com/members/${encodeURIComponent(author)}`,
      })),
      logo: icon
        ? { title: icon, thumbnailUrl: this.#pictures.icon(icon), url: this.#pictures.icon(icon) }
        : null,
      screenshots: Array.from({ length: pictures }, (_, index) => ({
        title: '',
        thumbnailUrl: this.#pictures.scene(slug.length + index, 256),
        url: picture(index),
      })),
      latestFiles: [await this.#fileRecord(releases[0]!)],
      latestFilesIndexes: indexOf(releases),
      dateCreated: dateOf(versions.at(-1)!),
      dateModified: dateOf(versions[0]!),
      dateReleased: dateOf(versions[0]!),
      allowModDistribution: project.isWithheld ? false : null,
      isAvailable: true,
    };
  }

  async #answerFiles({ params, query }: StandInRequest): Promise<StandInAnswer> {
    const pageSize = Number(query.get('pageSize') ?? MAX_PAGE);
    const index = Number(query.get('index') ?? 0);
    if (pageSize > MAX_PAGE || index + pageSize > MAX_RESULTS) return { status: 400 };
    // The loader counts here even if the query names no game version, unlike in `#search`.
    const fits = filterOf(query.get('gameVersion'), query.get('modLoaderType'));
    // The project id is just one more condition, so an unknown project gives an empty list, not a
    // 404.
    const found = await this.#fileRecords(
      ({ project, version }) => String(modId(project)) === params.id && fits(version),
    );
    const data = found.slice(index, index + pageSize);
    const pagination = { index, pageSize, resultCount: data.length, totalCount: found.length };
    return { body: { data, pagination } };
  }

  #fileRecords(fits: (release: Release) => boolean) {
    // `Promise.all` keeps the order of the releases, which paging in `#answerFiles` relies on.
    return Promise.all(
      this.#shelf.releases.filter(fits).map((release) => this.#fileRecord(release)),
    );
  }

  async #fileRecord(release: Release) {
    const { project, version } = release;
    // The file itself is needed even for a plain listing, since its length, hashes and fingerprint
    // are part of the record.
    const file = await this.#shelf.file(release);
    const id = fileId(release);
    // Loaders without a display name disappear. A version for 1.20.4 with `fabric` and `quilt`
    // ends up with the game versions 1.20.4, Fabric, Quilt and Client.
    const loaders = namedLoaders(version).flatMap((loader) => LOADER_NAMES[loader] ?? []);
    return {
      id,
      gameId: GAME,
      modId: modId(project),
      isAvailable: !version.isGone,
      displayName: `${project.name} v${version.number}`,
      fileName: file.filename,
      releaseType: RELEASE_TYPES[version.channel ?? 'release'],
      fileStatus: 4,
      hashes: [
        { value: file.sha1, algo: 1 },
        { value: file.md5, algo: 2 },
      ],
      fileDate: dateOf(version),
      fileLength: file.bytes.length,
      downloadCount: Math.round(project.downloads / 12),
      downloadUrl: project.isWithheld
        ? null
        : `${this.url}/files/${id}/${encodeURIComponent(file.filename)}`,
      gameVersions: [...version.games, ...loaders, 'Client'],
      dependencies: Object.entries(version.needs ?? {}).flatMap(([kind, slugs]) =>
        slugs.map((slug) => ({
          modId: curseforgeId(slug),
          relationType: RELATIONS[kind as DependencyType],
        })),
      ),
      isServerPack: version.isServerPack ?? null,
      fileFingerprint: file.fingerprint,
    };
  }

  async #matchFingerprints(body: Buffer): Promise<StandInAnswer> {
    const { fingerprints } = JSON.parse(body.toString()) as { fingerprints: number[] };
    const wanted = new Set(fingerprints);
    // Fingerprints belong to files, so this builds the record of every release before comparing.
    // If several releases share a fingerprint, each of them is a match; fingerprints that fit
    // nothing simply don't appear in the answer.
    const files = await this.#fileRecords(() => true);
    const exactMatches = files
      .filter((file) => wanted.has(file.fileFingerprint))
      .map((file) => ({ id: file.modId, file, latestFiles: [file] }));
    const exactFingerprints = exactMatches.map(({ file }) => file.fileFingerprint);
    return dataOf({
      isCacheBuilt: true,
      exactMatches,
      exactFingerprints,
      partialMatches: [],
      unmatchedFingerprints: null,
    });
  }

  /** Returns the class, the categories directly below it, and one category a level deeper. */
  #categories(classId: number): object[] {
    const [type] = Object.entries(CLASSES).find(([, id]) => id === classId) ?? [];
    const projects = this.#shelf.projects.filter((project) => project.type === type);
    // Categories exist only if a project of this type uses them. The set removes duplicates, and
    // sorting makes the first one, which gets the deeper category, independent of the order of
    // projects. With the plans in `WORLDS`, the result is the class, Adventure, Survival and
    // "Adventure, small".
    const slugs = [...new Set(projects.flatMap(({ categories }) => categories))].sort();
    const below = slugs.map((slug) => this.#category(type as ContentType, slug));
    return [
      { id: classId, gameId: GAME, name: type, slug: type, isClass: true, parentCategoryId: 0 },
      ...below,
      ...below.slice(0, 1).map((parent) => ({
        ...parent,
        id: parent.id + 1,
        name: `${parent.name}, small`,
        parentCategoryId: parent.id,
      })),
    ];
  }

  /**
   * The name is made from the slug: `game-mechanics` becomes "Game mechanics". The parent is the
   * class itself; `#categories` overrides that for its deeper category.
   */
  #category(type: ContentType, slug: string) {
    return {
      id: categoryId(type, slug),
      gameId: GAME,
      name: slug.charAt(0).toUpperCase() + slug.slice(1).replaceAll('-', ' '),
      slug,
      iconUrl: this.#pictures.icon('Chest'),
      isClass: null,
      classId: CLASSES[type],
      parentCategoryId: CLASSES[type],
    };
  }
}

/** Returns a modpack's manifest. The launcher downloads the files that the manifest lists. */
function packManifest({ project, version }: Release, { loader }: PackPlan, content: Release[]) {
  const [game] = version.games;
  const [name, loaderVersion] = loader;
  // Only NeoForge for 1.20.1 has the game version in its id.
  const isFirstNeoForge = name === 'neoforge' && game === '1.20.1';
  // Iron Valley 3.1 gives `forge-47.2.0`, while Harvest Fair 1.0 gives `neoforge-1.20.1-47.1.106`.
  const id = [name, ...(isFirstNeoForge ? [game] : []), loaderVersion].join('-');
  return {
    minecraft: {
      version: game,
      modLoaders: [{ id, primary: true }],
    },
    manifestType: 'minecraftModpack',
    manifestVersion: 1,
    name: project.name,
    version: version.number,
    author: project.authors[0],
    files: content.map((release) => ({
      projectID: modId(release.project),
      fileID: fileId(release),
      required: true,
    })),
    overrides: 'overrides',
  };
}

/**
 * Keys are the values of `sortField` in a query. For a missing or other value, `#search` compares
 * everything as equal, and as sorting is stable, the shelf's order remains.
 */
const ORDERS: Record<string, ProjectOrder> = {
  '2': byFollowers,
  '3': byChange,
  '6': byDownloads,
  '11': byCreation,
};

/** The newest file for each game version, loader and release type. */
function indexOf(releases: Release[]): object[] {
  // Releases must arrive newest first, as the first to claim a combination keeps it. For
  // Copperline, 1.9.1 takes 1.20.4 with Fabric and Quilt, and 1.9.0-forge takes 1.20.1 with Forge
  // and NeoForge. Version 1.9.0 then gets only 1.20.1 with Fabric and Quilt: six entries in all.
  const seen = new Set<string>();
  return releases.flatMap((release) => {
    const { project, version } = release;
    const releaseType = RELEASE_TYPES[version.channel ?? 'release'];
    const loaders = namedLoaders(version).flatMap((loader) => LOADERS[loader] ?? []);
    return version.games.flatMap((gameVersion) =>
      (loaders.length > 0 ? loaders : [undefined]).flatMap((modLoader) => {
        // Without a known loader, the middle part is empty, as in `1.20.4,,1`, so such files still
        // get one entry for each game version.
        const key = [gameVersion, modLoader, releaseType].join();
        if (seen.has(key)) return [];
        seen.add(key);
        const filename = `${project.slug}-${version.number}`;
        return [{ gameVersion, fileId: fileId(release), filename, releaseType, modLoader }];
      }),
    );
  });
}

/** Returns the loaders to search for. A list of loaders takes precedence over a single one. */
function loadersOf(list: string | null, single: string | null): (string | null)[] {
  // Numbers become strings because `filterOf` compares with text from the query: `[1,4]` gives `1`
  // and `4`.
  return list ? (JSON.parse(list) as number[]).map(String) : [single];
}

/**
 * A null or empty game or loader sets no condition. The loader is a CurseForge number as text,
 * such as `4`, not a name.
 */
function filterOf(game: string | null, loader: string | null): (version: VersionPlan) => boolean {
  return (version) =>
    (!game || version.games.includes(game)) &&
    (!loader || namedLoaders(version).some((name) => String(LOADERS[name]) === loader));
}

/** Returns the loaders that CurseForge lists for a file: before Minecraft 1.14, never Forge. */
function namedLoaders({ games, loaders }: VersionPlan): string[] {
  // Every game version has to be older than 1.14; a file for both 1.12.2 and 1.20.1 keeps Forge.
  // Versions need their own comparison, since as plain text `1.7.10` would come after `1.14`.
  const isOld = games.every((game) => compareVersionStrings(game, '1.14') < 0);
  return isOld ? loaders.filter((loader) => loader !== 'forge') : loaders;
}

function htmlOf(markdown: string): string {
  // With `async: false`, `parse` returns a string and not a promise, so callers can use the result
  // directly.
  return parse(markdown, { async: false });
}

function modId({ slug }: ProjectPlan): number {
  return curseforgeId(slug);
}

function fileId({ project, version }: Release): number {
  // The number is part of the id, so two versions of one project need different numbers, and
  // renumbering a version changes its file id.
  return curseforgeId(project.slug, version.number);
}

function categoryId(type: ContentType, slug: string): number {
  return curseforgeId('category', type, slug);
}

function dataOf(data: unknown): StandInAnswer {
  return { body: { data } };
}
