import type {
  ContentType,
  CurseforgeCategory,
  Project,
  ProjectVersion,
  SearchQuery,
  SearchResult,
  VersionQuery,
} from '../../../bridge/records/content.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { getCurseforgeApiKey, isOwnCurseforgeKey } from '../../core/curseforge-key.ts';
import { endpointTable } from '../../core/endpoints.ts';
import {
  CURSEFORGE_GAME_ID,
  curseforgeClassIdFor,
  curseforgeLoadersOf,
  curseforgeLoaderTypeFor,
  mapCurseforgeFile,
  mapCurseforgeProject,
  type CurseforgeFile,
  type CurseforgeMod,
} from './curseforge-records.ts';
import {
  curseforgeSearchParams,
  MAX_PAGE_SIZE,
  MAX_RESULTS,
  wantsUnnamedLoaders,
} from './curseforge-search.ts';
import { checkCurseforgeUpdates } from './curseforge-updates.ts';
import type {
  FingerprintPlatform,
  OnFailure,
  ReadOptions,
  UpdateCandidate,
  UpdateCheckOptions,
} from './platform-client.ts';
import { chunksOf, idPart, nullIfMissing, platformRequest } from './platform-request.ts';
import { readRecord, readRecords } from './read-records.ts';
import { API_CACHE_TTL, getApiResponseCache, type TtlCache } from './response-cache.ts';
import { filterVersionsByLoaders, sortNewestFirst } from './version-choice.ts';

const log = createLogger('CurseForge');

const FILES_PER_REQUEST = 50;
/** Few, since an answer can have up to a hundred kilobytes for each fingerprint. */
const FINGERPRINTS_PER_REQUEST = 250;
/** The most files that are read of one project. That takes six requests. */
const MAX_FILES = 300;
/** The most requests for one page of search results. */
const MAX_READS = 4;

interface Answer<T> {
  data: T;
}

interface ListAnswer<T> extends Answer<T[]> {
  pagination: { index: number; pageSize: number; totalCount: number };
}

interface FileList {
  files: CurseforgeFile[];
  /** Whether the platform has more files than these. */
  isCut: boolean;
}

/** Where a page of a search begins, and how many results were left out before it. */
interface SearchPlace {
  offset: number;
  skipped: number;
}

/** Asks CurseForge. Without an API key, no request is sent, and searches find nothing. */
export class CurseforgeClient implements FingerprintPlatform {
  readonly #cache: TtlCache;
  readonly #apiKey: () => string;
  readonly #request = platformRequest('CurseForge', () => {
    const key = this.#apiKey();
    if (!key) throw new Error('CurseForge API key not configured. Set it in Settings.');
    return {
      base: endpointTable.CURSEFORGE_API_BASE,
      headers: { 'x-api-key': key },
      ...(isOwnCurseforgeKey(key) && { ifForbidden: 'check your own API key in the settings' }),
    };
  });

  constructor(cache: TtlCache, apiKey: () => string) {
    this.#cache = cache;
    this.#apiKey = apiKey;
  }

  async search(query: SearchQuery): Promise<SearchResult> {
    if (!this.#apiKey()) return { hits: [], offset: 0, limit: 0, totalHits: 0 };
    const key = `curseforge:search:${JSON.stringify(query)}`;
    // Without a game version, the platform ignores loaders, so its results are filtered here.
    const isFiltered =
      (!query.gameVersions?.length && Boolean(query.loaders?.length)) || wantsUnnamedLoaders(query);
    return this.#cache.getOrAsk(key, API_CACHE_TTL.SEARCH, () =>
      isFiltered ? this.#searchByLoader(query) : this.#search(query),
    );
  }

  getProject(id: string): Promise<Project | null> {
    return this.findProject(id).catch(() => null);
  }

  async findProject(id: string): Promise<Project | null> {
    if (!this.#apiKey()) return null;
    const key = `curseforge:project:${id}`;
    const known = this.#cache.get<Project>(key);
    if (known) return known;
    const [mod, description] = await Promise.all([
      nullIfMissing(this.#request<Answer<CurseforgeMod>>(`/mods/${idPart(id)}`)),
      this.#getDescription(id),
    ]);
    if (!mod) return null;
    const project = { ...mapCurseforgeProject(mod.data), description };
    // A project without its description isn't cached, so that it is asked for again.
    if (description !== undefined) this.#cache.set(key, project, API_CACHE_TTL.PROJECT);
    return project;
  }

  async getProjects(ids: readonly string[]): Promise<Project[]> {
    return (await this.getMods(ids)).map(mapCurseforgeProject);
  }

  /** Returns the platform's own records, which list the newest files for each game version. */
  async getMods(ids: readonly string[]): Promise<CurseforgeMod[]> {
    const modIds = toNumbers(ids);
    if (!this.#apiKey() || modIds.length === 0) return [];
    const { data } = await this.#request<Answer<CurseforgeMod[]>>('/mods', { modIds });
    return data.filter((mod) => readRecord(mod, mapCurseforgeProject));
  }

  /**
   * Returns the newest versions first. If a project has very many, old ones are left out, but at
   * least one stays for each game version.
   */
  async getVersions(
    projectId: string,
    query: VersionQuery = {},
    options?: ReadOptions,
  ): Promise<ProjectVersion[]> {
    if (!this.#apiKey()) return [];
    const key = filesKey(projectId) + JSON.stringify(query);
    const ask = async (): Promise<ProjectVersion[]> => {
      // Quilt runs mods of Fabric too, but the platform takes one loader at a time.
      const types = new Set(query.loaders?.map((loader) => curseforgeLoaderTypeFor([loader])));
      types.delete(undefined);
      const hasUnnamed = wantsUnnamedLoaders(query);
      if (hasUnnamed) types.add(undefined);
      const lists = await Promise.all(
        (types.size > 0 ? [...types] : [undefined]).map((type) =>
          this.#readFileList(projectId, query.gameVersions?.[0], type),
        ),
      );
      const isCut = lists.some((list) => list.isCut);
      const older =
        isCut && !query.gameVersions?.[0] ? await this.#readOlder(projectId, types) : [];
      const files = toOffered([...lists.flatMap((list) => list.files), ...older]);
      const offered = sortNewestFirst(uniqueBy(files, ({ id }) => id));
      return hasUnnamed ? filterVersionsByLoaders(offered, query.loaders) : offered;
    };
    return this.#cache.getOrAsk(key, API_CACHE_TTL.VERSIONS, ask, options);
  }

  async findVersion(id: string, options?: ReadOptions): Promise<ProjectVersion | null> {
    if (!this.#apiKey()) return null;
    const ask = async (): Promise<ProjectVersion | null> => {
      const [file] = await this.#readFiles([id]);
      return file ? mapCurseforgeFile(file) : null;
    };
    return this.#cache.getOrAsk(fileKey(id), API_CACHE_TTL.VERSIONS, ask, options);
  }

  forgetVersions(projectId: string, versionId: string): void {
    this.#cache.invalidatePrefix(filesKey(projectId));
    this.#cache.invalidate(fileKey(versionId));
  }

  async getVersionsByIds(
    ids: readonly string[],
    onFailure?: OnFailure,
  ): Promise<Map<string, ProjectVersion>> {
    if (!this.#apiKey()) return new Map();
    const lists = await Promise.all(
      chunksOf(ids, FILES_PER_REQUEST).map(async (chunk, index) => {
        try {
          return await this.#readFiles(chunk);
        } catch (error) {
          const offset = index * FILES_PER_REQUEST;
          const failure = `Batch file fetch failed for chunk at offset ${offset}:`;
          log.warn(failure, errorMessage(error));
          onFailure?.(error);
          return [];
        }
      }),
    );
    return new Map(readRecords(lists.flat(), mapCurseforgeFile).map((file) => [file.id, file]));
  }

  async getDownloadUrl(projectId: string, fileId: string): Promise<string | null> {
    if (!this.#apiKey()) return null;
    const path = `${filePath(projectId, fileId)}/download-url`;
    const answer = await nullIfMissing(this.#request<Answer<string | null>>(path), [403, 404]);
    return answer?.data || null;
  }

  /** In HTML. */
  async getChangelog(projectId: string, fileId: string): Promise<string> {
    const path = `${filePath(projectId, fileId)}/changelog`;
    return (await this.#request<Answer<string | null>>(path)).data ?? '';
  }

  async getCategories(type: ContentType): Promise<CurseforgeCategory[]> {
    const classId = curseforgeClassIdFor(type);
    const key = `curseforge:categories:${classId}`;
    const known = this.#cache.get<CurseforgeCategory[]>(key);
    if (known || !this.#apiKey()) return known ?? [];
    return this.#cache.getOrAsk(key, API_CACHE_TTL.CATEGORIES, async () => {
      type Category = CurseforgeCategory & { isClass?: boolean | null; parentCategoryId?: number };
      const path = `/categories?gameId=${CURSEFORGE_GAME_ID}&classId=${classId}`;
      const { data } = await this.#request<Answer<Category[]>>(path);
      return readRecords(data, ({ id, name, slug, iconUrl, isClass, parentCategoryId }) =>
        isClass || parentCategoryId !== classId ? undefined : { id, name, slug, iconUrl },
      );
    });
  }

  async matchFingerprints(fingerprints: readonly number[]): Promise<Map<number, ProjectVersion>> {
    if (!this.#apiKey() || fingerprints.length === 0) return new Map();
    const path = `/fingerprints/${CURSEFORGE_GAME_ID}`;
    const answers = await Promise.all(
      chunksOf(fingerprints, FINGERPRINTS_PER_REQUEST).map((chunk) =>
        this.#request<Answer<{ exactMatches: { file: CurseforgeFile }[] }>>(path, {
          fingerprints: chunk,
        }),
      ),
    );
    const matches = answers.flatMap(({ data }) => data.exactMatches);
    const files = readRecords(matches, ({ file }): [number, ProjectVersion] | undefined =>
      file.fileFingerprint === undefined
        ? undefined
        : [file.fileFingerprint, mapCurseforgeFile(file)],
    );
    const versions = new Map<number, ProjectVersion>();
    for (const [fingerprint, version] of files) {
      // Authors upload one file several times, once for each loader.
      const loaders = [...(versions.get(fingerprint)?.loaders ?? []), ...version.loaders];
      versions.set(fingerprint, { ...version, loaders: [...new Set(loaders)] });
    }
    return versions;
  }

  async checkUpdates(
    candidates: readonly UpdateCandidate[],
    gameVersion: string,
    options?: UpdateCheckOptions,
  ): Promise<Map<string, ProjectVersion>> {
    if (!this.#apiKey()) return new Map();
    return checkCurseforgeUpdates(this, candidates, gameVersion, options);
  }

  /** Sends one request for any number of files. Leaves out those that are no longer offered. */
  async getOfferedVersions(fileIds: readonly string[]): Promise<ProjectVersion[]> {
    return toOffered(await this.#readFiles(fileIds));
  }

  async #search(query: SearchQuery): Promise<SearchResult> {
    const { data, pagination } = await this.#readSearch(query);
    return {
      hits: readRecords(data, mapCurseforgeProject),
      offset: pagination.index,
      limit: pagination.pageSize,
      totalHits: Math.min(pagination.totalCount, MAX_RESULTS),
    };
  }

  #readSearch(query: SearchQuery): Promise<ListAnswer<CurseforgeMod>> {
    return this.#request<ListAnswer<CurseforgeMod>>(
      `/mods/search?${curseforgeSearchParams(query)}`,
    );
  }

  /**
   * Leaves out results for other loaders, and reads on until the page is full or `MAX_READS` are done.
   * The next page goes on where this one has ended. What was left out doesn't count in `totalHits`.
   */
  async #searchByLoader(query: SearchQuery): Promise<SearchResult> {
    const { offset = 0, limit = 20, gameVersions: [gameVersion] = [] } = query;
    const placesKey = `curseforge:places:${JSON.stringify({ ...query, offset: 0 })}`;
    const places = this.#cache.get<SearchPlace[]>(placesKey) ?? [];
    const known = places.findLast((place) => place.offset <= offset) ?? { offset: 0, skipped: 0 };
    const start = offset + known.skipped;

    const toHit = (mod: CurseforgeMod) => ({
      project: mapCurseforgeProject(mod),
      loaders: curseforgeLoadersOf(mod, gameVersion),
    });
    const found: { project?: Project; loaders: string[] }[] = [];
    let fitting = found;
    let total = Infinity;
    for (let asked = 0; asked < MAX_READS && start + found.length < total; asked++) {
      const index = start + found.length;
      const pageSize = asked === 0 ? limit : Math.min(MAX_PAGE_SIZE, MAX_RESULTS - index);
      const page = await this.#readSearch({ ...query, offset: index, limit: pageSize });
      // Unreadable results stay in the list, since its length tells where the next request begins.
      found.push(...page.data.map((mod) => readRecord(mod, toHit) ?? { loaders: [] }));
      total = Math.min(page.pagination.totalCount, MAX_RESULTS);
      const readable = found.filter(({ project }) => project);
      fitting = filterVersionsByLoaders(readable, query.loaders).slice(0, limit);
      if (fitting.length >= limit || page.data.length === 0) break;
    }
    const hits = fitting.flatMap(({ project }) => project ?? []);
    const read = hits.length < limit ? found.length : found.indexOf(fitting.at(-1)!) + 1;
    // Callers add `limit` to the offset for the next page, even if this one isn't full.
    const next = { offset: offset + limit, skipped: start + read - (offset + limit) };
    const others = places.filter((place) => place.offset !== next.offset);
    const sorted = [...others, next].sort((a, b) => a.offset - b.offset);
    this.#cache.set(placesKey, sorted, API_CACHE_TTL.SEARCH);
    const isLast = start + read >= total;
    const totalHits = isLast ? offset + hits.length : total - next.skipped;
    return { hits, offset, limit, totalHits };
  }

  /** Undefined when it can't be fetched. */
  async #getDescription(id: string): Promise<string | undefined> {
    try {
      return (await this.#request<Answer<string>>(`/mods/${idPart(id)}/description`)).data;
    } catch (error) {
      log.debug(`No description of ${id}:`, errorMessage(error));
      return undefined;
    }
  }

  /** Reads only the first page if a game version is given. */
  async #readFileList(
    projectId: string,
    gameVersion: string | undefined,
    loaderType: number | undefined,
  ): Promise<FileList> {
    const readPage = (index: number): Promise<ListAnswer<CurseforgeFile>> => {
      const params = new URLSearchParams({
        ...(gameVersion && { gameVersion }),
        ...(loaderType && { modLoaderType: String(loaderType) }),
        index: String(index),
        pageSize: String(MAX_PAGE_SIZE),
      });
      return this.#request(`/mods/${idPart(projectId)}/files?${params}`);
    };
    const { data: files, pagination } = await readPage(0);
    const { totalCount } = pagination;
    const others: number[] = [];
    const end = gameVersion ? 0 : Math.min(totalCount, MAX_FILES);
    for (let index = MAX_PAGE_SIZE; index < end; index += MAX_PAGE_SIZE) others.push(index);
    try {
      const pages = await Promise.all(others.map(readPage));
      files.push(...pages.flatMap(({ data }) => data));
    } catch (error) {
      log.warn(`Only the newest files of ${projectId} are known:`, errorMessage(error));
    }
    return { files, isCut: files.length < totalCount };
  }

  /** Reads the newest file for each game version and loader, however old it is. */
  async #readOlder(
    projectId: string,
    loaderTypes: ReadonlySet<number | undefined>,
  ): Promise<CurseforgeFile[]> {
    try {
      const [mod] = await this.getMods([projectId]);
      const ids = (mod?.latestFilesIndexes ?? [])
        .filter(
          ({ modLoader }) => loaderTypes.size === 0 || loaderTypes.has(modLoader || undefined),
        )
        .map(({ fileId }) => String(fileId));
      const chunks = chunksOf([...new Set(ids)], FILES_PER_REQUEST);
      return (await Promise.all(chunks.map((chunk) => this.#readFiles(chunk)))).flat();
    } catch (error) {
      log.warn(`Older files of ${projectId} are unknown:`, errorMessage(error));
      return [];
    }
  }

  async #readFiles(ids: readonly string[]): Promise<CurseforgeFile[]> {
    const fileIds = toNumbers(ids);
    if (fileIds.length === 0) return [];
    return (await this.#request<Answer<CurseforgeFile[]>>('/mods/files', { fileIds })).data;
  }
}

/** Returns the beginning of a cache key, to which `getVersions` adds the query. */
function filesKey(projectId: string): string {
  return `curseforge:files:${projectId}:`;
}

function fileKey(id: string): string {
  return `curseforge:file:${id}`;
}

function filePath(projectId: string, fileId: string): string {
  return `/mods/${idPart(projectId)}/files/${idPart(fileId)}`;
}

function toOffered(files: CurseforgeFile[]): ProjectVersion[] {
  return readRecords(files, (file) =>
    file.isAvailable === false || file.isServerPack ? undefined : mapCurseforgeFile(file),
  );
}

/** Ids from packs and manifests may be anything; the platform's own are numbers. */
function toNumbers(ids: readonly string[]): number[] {
  return [...new Set(ids)].filter((id) => /^\d+$/.test(id)).map(Number);
}

export const getCurseforgeClient = service(
  () => new CurseforgeClient(getApiResponseCache(), getCurseforgeApiKey),
);
