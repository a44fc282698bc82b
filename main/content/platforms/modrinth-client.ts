/*
 * Asks Modrinth's API for projects, versions and categories, and turns its records into the app's
 * own types with the mappers of `modrinth-records.ts`. Searches, single projects, versions and
 * categories are looked up in a shared cache before a request is sent, while hashes, changelogs
 * and lists of projects are asked for anew each time. Lists of ids go out in chunks, of which some
 * may fail without failing the rest. For a single project or version, the "find" method passes a
 * failed request on to the caller, and the "get" method turns it into null.
 */
import type {
  ContentType,
  ModrinthCategory,
  Project,
  ProjectVersion,
  SearchQuery,
  SearchResult,
  VersionQuery,
} from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { endpointTable } from '../../core/endpoints.ts';
import {
  isServerPlugin,
  mapModrinthProject,
  mapModrinthSearchHit,
  mapModrinthVersion,
  type ModrinthProject,
  type ModrinthSearchHit,
  type ModrinthTeamMember,
  type ModrinthVersion,
} from './modrinth-records.ts';
import { modrinthSearchParams } from './modrinth-search.ts';
import { checkModrinthUpdates } from './modrinth-updates.ts';
import type {
  HashPlatform,
  OnFailure,
  ReadOptions,
  UpdateCandidate,
  UpdateCheckOptions,
} from './platform-client.ts';
import { chunksOf, idPart, nullIfMissing, platformRequest } from './platform-request.ts';
import { readRecords, text } from './read-records.ts';
import { API_CACHE_TTL, getApiResponseCache, type TtlCache } from './response-cache.ts';

const log = createLogger('Modrinth');

/**
 * Ids are sent in the address of the request, so this also bounds its length.
 */
const IDS_PER_REQUEST = 200;

export type HashAlgorithm = 'sha1' | 'sha512';

export class ModrinthClient implements HashPlatform {
  /**
   * Entries of all kinds share this cache, so each key starts with "modrinth:" and its kind to
   * keep them apart.
   */
  readonly #cache: TtlCache;
  readonly #request = platformRequest('Modrinth', () => ({
    base: endpointTable.MODRINTH_API_BASE,
  }));

  constructor(cache: TtlCache) {
    this.#cache = cache;
  }

  search(query: SearchQuery): Promise<SearchResult> {
    // The key holds the whole query, so each page and each order of sorting has its own entry.
    // Equal queries whose fields were set in a different order have separate entries, too.
    const key = `modrinth:search:${JSON.stringify(query)}`;
    return this.#cache.getOrAsk(key, API_CACHE_TTL.SEARCH, async () => {
      const answer = await this.#request<{
        hits: ModrinthSearchHit[];
        offset: number;
        limit: number;
        total_hits: number;
      }>(`/search?${modrinthSearchParams(query)}`);
      // The page is described by the answer, not by the query, because `modrinthSearchParams` caps
      // the limit at 100. A query for 250 results is sent as 100, and a caller that went on from
      // offset 250 would skip some.
      return {
        hits: readRecords(answer.hits, (hit) => mapModrinthSearchHit(hit, query.type)),
        offset: answer.offset,
        limit: answer.limit,
        totalHits: answer.total_hits,
      };
    });
  }

  /**
   * Null may mean a missing project or a failed request. Use `findProject` where the difference
   * matters.
   */
  getProject(idOrSlug: string): Promise<Project | null> {
    return this.findProject(idOrSlug).catch(() => null);
  }

  /**
   * Works with the cache directly instead of through `getOrAsk`, because it decides only after
   * both requests whether to keep the result. The entry is stored under the id or slug that was
   * passed in, so a project asked for by both has two entries. A missing project isn't stored.
   */
  async findProject(idOrSlug: string): Promise<Project | null> {
    const key = `modrinth:project:${idOrSlug}`;
    const known = this.#cache.get<Project>(key);
    if (known) return known;
    const project = await nullIfMissing(
      this.#request<ModrinthProject>(`/project/${idPart(idOrSlug)}`),
    );
    if (!project) return null;
    // The team's id comes from the project's record, so the two requests can't run side by side.
    const members = await this.#getMembers(project);
    const mapped = mapModrinthProject(project, members);
    // A project without its authors isn't cached, so that it is asked for again.
    if (members) this.#cache.set(key, mapped, API_CACHE_TTL.PROJECT);
    return mapped;
  }

  /** Returns the projects without their authors: only `findProject` asks for those. */
  async getProjects(ids: readonly string[]): Promise<Project[]> {
    // Duplicate ids are asked for once and failed chunks are left out, so the result may be
    // shorter than `ids`. Match its projects by id, not by position.
    const projects = await this.#readInChunks<ModrinthProject>('projects', ids);
    return readRecords(projects, (project) => mapModrinthProject(project));
  }

  /** Leaves out versions that only a server can load. */
  getVersions(
    projectId: string,
    query: VersionQuery = {},
    options?: ReadOptions,
  ): Promise<ProjectVersion[]> {
    const { gameVersions = [], loaders = [], featured } = query;
    const params = new URLSearchParams({ include_changelog: 'false' });
    if (gameVersions.length > 0) params.set('game_versions', JSON.stringify(gameVersions));
    if (loaders.length > 0) params.set('loaders', JSON.stringify(loaders));
    // False is a filter of its own, so only undefined leaves the parameter out.
    if (featured !== undefined) params.set('featured', String(featured));
    const ask = async (): Promise<ProjectVersion[]> => {
      const path = `/project/${idPart(projectId)}/version?${params}`;
      const versions = await this.#request<ModrinthVersion[]>(path);
      return readRecords(versions, (version) =>
        isServerPlugin(version) ? undefined : mapModrinthVersion(version),
      );
    };
    // The key has to begin with `versionsKey`, so that `forgetVersions` can drop the lists for all
    // queries of a project by that prefix.
    const key = versionsKey(projectId) + JSON.stringify(query);
    return this.#cache.getOrAsk(key, API_CACHE_TTL.VERSIONS, ask, options);
  }

  getVersion(id: string): Promise<ProjectVersion | null> {
    return this.findVersion(id).catch(() => null);
  }

  findVersion(id: string, options?: ReadOptions): Promise<ProjectVersion | null> {
    const ask = async (): Promise<ProjectVersion | null> => {
      const version = await nullIfMissing(this.#readVersion(id));
      return version && mapModrinthVersion(version);
    };
    // `getVersionsByIds` uses the same keys, so a version read by either method serves both.
    return this.#cache.getOrAsk(versionKey(id), API_CACHE_TTL.VERSIONS, ask, options);
  }

  /** In Markdown. */
  async getChangelog(versionId: string): Promise<string> {
    // Reads the platform's own record, as `mapModrinthVersion` drops the changelog and the cached
    // versions therefore lack it. A failed request rejects here.
    return (await this.#readVersion(versionId)).changelog ?? '';
  }

  /**
   * Takes what it can from the cache and requests only the rest: for A, B and C with A cached, it
   * asks for B and C. Versions that can't be fetched are absent from the map, and `onFailure`
   * hears of each failed chunk.
   */
  async getVersionsByIds(
    ids: readonly string[],
    onFailure?: OnFailure,
  ): Promise<Map<string, ProjectVersion>> {
    const found = new Map<string, ProjectVersion>();
    for (const id of ids) {
      const known = this.#cache.get<ProjectVersion>(versionKey(id));
      if (known) found.set(id, known);
    }
    const unknown = ids.filter((id) => !found.has(id));
    const records = await this.#readInChunks<ModrinthVersion>('versions', unknown, onFailure);
    for (const version of readRecords(records, mapModrinthVersion)) {
      this.#cache.set(versionKey(version.id), version, API_CACHE_TTL.VERSIONS);
      found.set(version.id, version);
    }
    return found;
  }

  /**
   * Two steps, because the lists of a project and its single versions have separate keys. Pass the
   * project id in the form that `getVersions` was given, or its lists stay cached. Entries for the
   * project's other single versions are kept.
   */
  forgetVersions(projectId: string, versionId: string): void {
    this.#cache.invalidatePrefix(versionsKey(projectId));
    this.#cache.invalidate(versionKey(versionId));
  }

  /**
   * The algorithm has to be the one that made the hash. Null stands for an unknown file as well as
   * for a failed request.
   */
  async getVersionFromHash(
    hash: string,
    algorithm: HashAlgorithm = 'sha512',
  ): Promise<ProjectVersion | null> {
    try {
      const path = `/version_file/${idPart(hash)}?algorithm=${idPart(algorithm)}`;
      return mapModrinthVersion(await this.#request<ModrinthVersion>(path));
    } catch (error) {
      log.debug(`No version for the hash ${hash}:`, errorMessage(error));
      return null;
    }
  }

  async batchGetVersionsFromHashes(
    hashes: readonly string[],
    algorithm: HashAlgorithm = 'sha512',
  ): Promise<Map<string, ProjectVersion>> {
    // All hashes go into one request, unlike ids, so a failure rejects the whole call and the
    // caller has to split long lists.
    return this.#readByHash('/version_files', { hashes, algorithm });
  }

  /** The newest fitting version for each installed file. The keys are the files' hashes. */
  async batchCheckUpdates(
    hashes: readonly string[],
    { loaders, gameVersions }: { loaders: readonly string[]; gameVersions: readonly string[] },
    algorithm: HashAlgorithm = 'sha512',
  ): Promise<Map<string, ProjectVersion>> {
    return this.#readByHash('/version_files/update', {
      hashes,
      algorithm,
      // An empty list would fit nothing.
      ...(loaders.length > 0 && { loaders }),
      ...(gameVersions.length > 0 && { game_versions: gameVersions }),
    });
  }

  checkUpdates(
    candidates: readonly UpdateCandidate[],
    gameVersion: string,
    options?: UpdateCheckOptions,
  ): Promise<Map<string, ProjectVersion>> {
    // The client passes itself in, and the check calls back `batchCheckUpdates`, `getVersionIds`
    // and `getVersionsByIds`. It names no algorithm, so it relies on the default "sha512" matching
    // the hashes of the candidates.
    return checkModrinthUpdates(this, candidates, gameVersion, options);
  }

  /** The ids of all versions of each project, by project id. */
  async getVersionIds(projectIds: readonly string[]): Promise<Map<string, string[]>> {
    const projects = await this.#readInChunks<ModrinthProject>('projects', projectIds);
    return new Map(readRecords(projects, ({ id, versions }) => [id, versions?.map(text) ?? []]));
  }

  getCategories(type?: ContentType): Promise<ModrinthCategory[]> {
    const key = `modrinth:categories:${type ?? 'all'}`;
    return this.#cache.getOrAsk(key, API_CACHE_TTL.CATEGORIES, async () => {
      type Tag = { name: string; project_type: string; header: string };
      const tags = await this.#request<Tag[]>('/tag/category');
      // Data packs share the categories of mods. Without a type, the categories of all project
      // types are returned.
      const wanted = type === 'datapack' ? 'mod' : type;
      return readRecords(tags, ({ name, project_type, header }) =>
        header === 'categories' && (!wanted || project_type === wanted)
          ? { slug: name, name: toTitle(name) }
          : undefined,
      );
    });
  }

  /** Undefined when the request fails. */
  async #getMembers({ team }: ModrinthProject): Promise<ModrinthTeamMember[] | undefined> {
    // An empty list, unlike undefined, lets `findProject` cache the project: there is no team to
    // ask for again.
    if (!team) return [];
    try {
      return await this.#request<ModrinthTeamMember[]>(`/team/${idPart(team)}/members`);
    } catch (error) {
      log.debug(`No members for the team ${team}:`, errorMessage(error));
      return undefined;
    }
  }

  /**
   * Returns the unmapped record and rejects on failure, so that each caller can decide what a
   * missing version means.
   */
  async #readVersion(id: string): Promise<ModrinthVersion> {
    return this.#request(`/version/${idPart(id)}`);
  }

  /**
   * The answer is keyed by the hashes that were sent. A hash with a null version is dropped, so
   * the map may have fewer entries than the query has hashes.
   */
  async #readByHash(path: string, query: object): Promise<Map<string, ProjectVersion>> {
    const answer = await this.#request<Record<string, ModrinthVersion | null>>(path, query);
    return new Map(
      readRecords(Object.entries(answer), ([hash, version]) =>
        version ? [hash, mapModrinthVersion(version)] : undefined,
      ),
    );
  }

  /** Leaves out projects and versions that can't be fetched. */
  async #readInChunks<T>(
    kind: 'projects' | 'versions',
    ids: readonly string[],
    onFailure?: OnFailure,
  ): Promise<T[]> {
    const found: T[] = [];
    // Chunks are requested one after another. With 450 distinct ids, they hold 200, 200 and 50.
    for (const [index, chunk] of chunksOf([...new Set(ids)], IDS_PER_REQUEST).entries()) {
      try {
        const list = encodeURIComponent(JSON.stringify(chunk));
        found.push(...(await this.#request<T[]>(`/${kind}?ids=${list}`)));
      } catch (error) {
        // The offset counts within the ids without duplicates: the third chunk has index 2 and
        // starts at 400.
        const offset = index * IDS_PER_REQUEST;
        log.warn(`Failed to read ${kind} from offset ${offset} on:`, errorMessage(error));
        // The loop goes on with the next chunk. Without `onFailure`, a caller can't tell failed
        // ids from unknown ones.
        onFailure?.(error);
      }
    }
    return found;
  }
}

/** Returns the start of the cache keys for a project's versions. The query follows it. */
function versionsKey(projectId: string): string {
  // The closing colon keeps the prefix for project "ab" from also matching the keys of project
  // "abc".
  return `modrinth:versions:${projectId}:`;
}

function versionKey(id: string): string {
  return `modrinth:version:${id}`;
}

/** "game-mechanics" becomes "Game Mechanics". */
function toTitle(slug: string): string {
  return slug
    .split(/[-\s]+/)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}

export const getModrinthClient = service(() => new ModrinthClient(getApiResponseCache()));
