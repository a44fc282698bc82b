/** The sources that can be searched and downloaded from. */
export const CONTENT_PLATFORMS = ['modrinth', 'curseforge'] as const;

export type ContentPlatform = (typeof CONTENT_PLATFORMS)[number];

/** Where content comes from; "tarnpack" is the launcher's own pack format. */
export type ContentSource = ContentPlatform | 'local' | 'tarnpack';

export type ContentType = 'mod' | 'modpack' | 'resourcepack' | 'shader' | 'datapack' | 'world';

export type DependencyType = 'required' | 'optional' | 'incompatible' | 'embedded';

export type ReleaseType = 'release' | 'beta' | 'alpha';

export interface ProjectAuthor {
  /** Empty when the platform gives none. */
  id: string;
  name: string;
  url?: string;
}

/** Two addresses of one picture. */
export interface GalleryImage {
  thumbnail: string;
  full: string;
}

/** One project of a content platform. Dates are the platform's own ISO 8601 texts. */
export interface Project {
  id: string;
  slug: string;
  source: ContentPlatform;
  type: ContentType;
  name: string;
  summary: string;
  /** Markdown from Modrinth, HTML from CurseForge; absent in search results. */
  description?: string;
  /** The first author's name, or empty. */
  author: string;
  authors: ProjectAuthor[];
  iconUrl?: string;
  bannerUrl?: string;
  gallery?: GalleryImage[];
  featuredGallery?: string;
  downloadCount: number;
  followerCount: number;
  categories: string[];
  gameVersions: string[];
  /** In lower case. */
  loaders: string[];
  websiteUrl?: string;
  sourceUrl?: string;
  issuesUrl?: string;
  wikiUrl?: string;
  dateCreated: string;
  dateModified: string;
  /** The newest game version that the project supports. Only in Modrinth's search results. */
  latestVersion?: string;
  /** False when the author allows downloads from the platform's own pages only. */
  allowDistribution: boolean;
}

export interface ProjectFile {
  id: string;
  /** Null when the author allows downloads from the platform's own pages only. */
  url: string | null;
  filename: string;
  size: number;
  hashes: FileHashes;
  primary: boolean;
}

/** In lower-case hexadecimal. */
export interface FileHashes {
  sha1?: string;
  sha512?: string;
  md5?: string;
}

export interface ProjectDependency {
  projectId?: string;
  versionId?: string | null;
  type: DependencyType;
}

export interface ProjectVersion {
  id: string;
  projectId: string;
  name: string;
  versionNumber: string;
  releaseType: ReleaseType;
  gameVersions: string[];
  loaders: string[];
  files: ProjectFile[];
  dependencies: ProjectDependency[];
  downloadCount: number;
  datePublished: string;
}

export type SearchSort = 'relevance' | 'downloads' | 'follows' | 'newest' | 'updated';

export interface SearchQuery {
  query?: string;
  type?: ContentType;
  /** May hold "latest-release" and "latest-snapshot". */
  gameVersions?: string[];
  loaders?: string[];
  /** Slugs for Modrinth, numeric ids for CurseForge. */
  categories?: (string | number)[];
  sortBy?: SearchSort;
  sortOrder?: 'asc' | 'desc';
  /** 0 when left out. */
  offset?: number;
  /** 20 when left out. */
  limit?: number;
}

export interface SearchResult {
  hits: Project[];
  offset: number;
  limit: number;
  totalHits: number;
}

export interface VersionQuery {
  /** May hold "latest-release" and "latest-snapshot". */
  gameVersions?: string[];
  loaders?: string[];
  /** Modrinth only. */
  featured?: boolean;
}

export interface ModrinthCategory {
  slug: string;
  name: string;
}

export interface CurseforgeCategory {
  id: number;
  name: string;
  slug: string;
  iconUrl: string;
}

/** What lies in an instance's content folders, and where it came from. */
export interface ContentManifest {
  schemaVersion: number;
  content: ContentItem[];
  /** Modpack items whose files are missing. An item returns to `content` when its file is back. */
  awayFromModpack?: ContentItem[];
  /** Present when the instance was built from a modpack. */
  modpackLink?: ModpackLink;
}

/** "modpack" for what a modpack brought along, "user" for all else. */
export type ContentOrigin = 'user' | 'modpack';

/** One installed file, or one world folder. Times are ISO 8601 in UTC. */
export interface ContentItem {
  /** Relative to the instance folder, with "/"; ends with ".disabled" when disabled. */
  filePath: string;
  filename: string;
  contentType: ContentType;
  name: string;
  description?: string;
  author?: string;
  iconUrl?: string;
  /** "local:<filePath>" for a file that no platform knows. */
  projectId: string;
  /** Empty when unknown. */
  versionId: string;
  versionNumber?: string;
  source: ContentSource;
  fileHash: FileHashes;
  /** CurseForge's hash of the file, an unsigned 32-bit number. */
  fingerprint?: number;
  /** In bytes. */
  size: number;
  enabled: boolean;
  /** Whether the pack enabled the item, if known. If `enabled` differs, the player changed it. */
  packEnabled?: boolean;
  origin: ContentOrigin;
  installedAt: string;
  updatedAt: string;
  gameVersions: string[];
  loaders: string[];
  releaseType: ReleaseType;
  dependencies: ContentDependencyRef[];
}

export interface ContentDependencyRef {
  projectId: string;
  type: DependencyType;
  /** May be out of date: it isn't updated when the dependency is installed or removed later. */
  installed: boolean;
}

/** The modpack that an instance was built from. */
export interface ModpackLink {
  /** Only a linked pack is checked for updates. */
  status: 'linked' | 'unlinked';
  source: ContentSource;
  projectId: string;
  versionId: string;
  name: string;
  versionNumber: string;
  author: string;
  summary: string;
  iconUrl?: string;
  installedAt: string;
  updatedAt: string;
  unlinkedAt?: string;
  /** Relative paths of the files in the pack's archive that were copied into the instance. */
  overrideFiles: string[];
  versionDatePublished?: string;
  /** If true, the user isn't reminded of an update until an even newer version is released. */
  locked?: boolean;
}

export interface ModUpdate {
  mod: ContentItem;
  latestVersion: ProjectVersion;
  source: ContentPlatform;
  contentType: ContentType;
}

export interface ModUpdateCheckResult {
  instanceId: string;
  /** If a platform can't be asked, this may include its updates from an earlier check. */
  updates: ModUpdate[];
  /** Number of items that were looked at. */
  checked: number;
  /** Number of items whose platform could not be asked. */
  errors: number;
}

/** A newer version of the modpack that an instance is linked to. */
export interface ModpackUpdate {
  currentVersionId: string;
  latestVersion: ProjectVersion;
  source: ContentPlatform;
  projectId: string;
  modpackName: string;
}

/** The last known updates of an instance. Times are in milliseconds since the epoch. */
export interface CachedUpdates {
  mods: { checkedAt: number; includePrereleases: boolean; updates: ModUpdate[] } | null;
  modpack: { checkedAt: number; update: ModpackUpdate | null } | null;
}

export interface ModpackUpdatePreview {
  currentVersionId: string;
  latestVersion: ProjectVersion;
  modpackName: string;
  diff: ModpackUpdateDiff;
}

/** All lists are empty when the new pack can't be read. */
export interface ModpackUpdateDiff {
  added: (ModpackDiffItem & { newVersion?: string })[];
  updated: (ModpackDiffItem & { oldVersion?: string; newVersion?: string })[];
  removed: (ModpackDiffItem & { oldVersion?: string })[];
}

export interface ModpackDiffItem {
  /** Empty when the pack names none. */
  projectId: string;
  name: string;
  iconUrl?: string;
}
