import type {
  Project,
  ProjectVersion,
  SearchQuery,
  SearchResult,
  VersionQuery,
} from '../../../bridge/records/content.ts';

/** What both platforms can be asked. Methods throw if a request fails, unless they say otherwise. */
export interface PlatformClient {
  search(query: SearchQuery): Promise<SearchResult>;
  /** Null if the platform has no such project, and also if the request fails. */
  getProject(id: string): Promise<Project | null>;
  /** Null if the platform has no such project. A failed request throws. */
  findProject(id: string): Promise<Project | null>;
  /** In any order. Unknown projects are left out. A failed request throws only on CurseForge. */
  getProjects(ids: readonly string[]): Promise<Project[]>;
  getVersions(
    projectId: string,
    query?: VersionQuery,
    options?: ReadOptions,
  ): Promise<ProjectVersion[]>;
  /** Null if the platform has no such version. A failed request throws. */
  findVersion(id: string, options?: ReadOptions): Promise<ProjectVersion | null>;
  /** Returns the versions by id. Those that can't be fetched are left out. */
  getVersionsByIds(
    ids: readonly string[],
    onFailure?: OnFailure,
  ): Promise<Map<string, ProjectVersion>>;
  /** The newer versions, by the candidates' keys. Fails when the platform can't be asked. */
  checkUpdates(
    candidates: readonly UpdateCandidate[],
    gameVersion: string,
    options?: UpdateCheckOptions,
  ): Promise<Map<string, ProjectVersion>>;
  /** Removes the project's lists of versions, and this version, from the cache. */
  forgetVersions(projectId: string, versionId: string): void;
}

/** Modrinth knows files by their hashes. */
export interface HashPlatform extends PlatformClient {
  /** The result's keys are the hashes. */
  batchGetVersionsFromHashes(
    hashes: readonly string[],
    algorithm?: 'sha1' | 'sha512',
  ): Promise<Map<string, ProjectVersion>>;
}

/** CurseForge knows files by its own fingerprint, and doesn't give every file's download URL. */
export interface FingerprintPlatform extends PlatformClient {
  /** The result's keys are the fingerprints. */
  matchFingerprints(fingerprints: readonly number[]): Promise<Map<number, ProjectVersion>>;
  /** Null if CurseForge gives no URL: some authors allow downloads from its website only. */
  getDownloadUrl(projectId: string, fileId: string): Promise<string | null>;
}

export interface ContentPlatforms {
  modrinth: HashPlatform;
  curseforge: FingerprintPlatform;
}

/** Called with the error when a request fails. If this function throws, the look-up ends. */
export type OnFailure = (error: unknown) => void;

export interface ReadOptions {
  /** Asks the platform even when an earlier answer is still good. */
  bypassCache?: boolean;
}

export interface UpdateCheckOptions extends ReadOptions {
  includePrereleases?: boolean;
}

/** An installed file for which a newer version is looked for. */
export interface UpdateCandidate {
  /** The file's path in the instance. The result of `checkUpdates` has the same key. */
  key: string;
  projectId: string;
  currentVersionId: string;
  /** The newer version must be for one of these. Empty if any loader will do. */
  loaders: string[];
  sha1?: string;
  sha512?: string;
  /** CurseForge's own hash of the file, an unsigned 32-bit number. */
  fingerprint?: number;
}
