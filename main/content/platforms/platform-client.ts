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
  /** Null for what the platform doesn't have, and when it can't be asked. */
  getProject(id: string): Promise<Project | null>;
  /** Null only for what the platform doesn't have. */
  findProject(id: string): Promise<Project | null>;
  /** In no certain order, without those that the platform doesn't have. */
  getProjects(ids: readonly string[]): Promise<Project[]>;
  getVersions(
    projectId: string,
    query?: VersionQuery,
    options?: ReadOptions,
  ): Promise<ProjectVersion[]>;
  /** Null only for what the platform doesn't have. */
  findVersion(id: string, options?: ReadOptions): Promise<ProjectVersion | null>;
  /** By id, without those that could not be had. */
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
  /** The next questions for the project's versions, and for this one, go to the platform again. */
  forgetVersions(projectId: string, versionId: string): void;
}

/** Modrinth knows files by their hashes. */
export interface HashPlatform extends PlatformClient {
  /** By hash. */
  batchGetVersionsFromHashes(
    hashes: readonly string[],
    algorithm?: 'sha1' | 'sha512',
  ): Promise<Map<string, ProjectVersion>>;
}

/** CurseForge knows files by its own fingerprint, and keeps some addresses to itself. */
export interface FingerprintPlatform extends PlatformClient {
  /** By fingerprint. */
  matchFingerprints(fingerprints: readonly number[]): Promise<Map<number, ProjectVersion>>;
  /** Null only when the author allows downloads from the platform's own pages only. */
  getDownloadUrl(projectId: string, fileId: string): Promise<string | null>;
}

/** Both platforms, for services that use the two. */
export interface ContentPlatforms {
  modrinth: HashPlatform;
  curseforge: FingerprintPlatform;
}

/** Called with the reason when some of the answers are missing. If it throws, the look-up ends. */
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
  /** Its path in the instance, by which the result names it. */
  key: string;
  projectId: string;
  currentVersionId: string;
  /** As they are sent to the platform. */
  loaders: string[];
  sha1?: string;
  sha512?: string;
  /** By which CurseForge knows the file; an unsigned 32-bit number. */
  fingerprint?: number;
}
