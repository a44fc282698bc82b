import type {
  ContentItem,
  ContentManifest,
  ContentOrigin,
  ContentPlatform,
  ContentSource,
  ContentType,
  Project,
  ProjectDependency,
  ProjectVersion,
} from './content.ts';
import type { InstallFailure } from './downloads.ts';

export interface InstallContentOptions {
  /** "mod" when left out. */
  contentType?: ContentType;
  /** "user" when left out. */
  origin?: ContentOrigin;
  /** If set, only these dependencies are installed, and no others are looked up. */
  preresolvedDependencies?: ProjectWithVersion[];
  /** If false and `preresolvedDependencies` is absent, no dependencies are installed. */
  installDependencies?: boolean;
  /** Path of the installed copy to replace. By default, the enabled copy, or else the first one. */
  filePath?: string;
}

export interface ProjectWithVersion {
  project: Project;
  version: ProjectVersion;
}

export type InstallContentResult =
  | {
      success: true;
      item: ContentItem;
      dependenciesInstalled?: ContentItem[];
      unmetNeeds?: UnmetNeed[];
    }
  | {
      success: false;
      error: string;
      /** The same mod or file is already installed from another project or platform. */
      errorCode?: 'duplicate_source';
      /** Why the file could not be downloaded or saved. */
      failure?: InstallFailure;
    };

/** A required dependency of installed content that is missing or switched off. */
export type UnmetNeed = { name: string } & (
  | { reason: 'switched-off' | DependencyFailure }
  | { reason: 'install-failed'; failure: InstallFailure }
);

/** What a version depends on, and which installed items it is incompatible with. */
export interface DependencyResolution {
  missingRequired: MissingDependency[];
  alreadyInstalledRequired: { dep: ProjectDependency }[];
  incompatibleInstalled: { dep: ProjectDependency; installed: ContentItem }[];
  /** `name` is known only with the reason "no-compatible-version". */
  unresolvable: { dep: ProjectDependency; name?: string | undefined; reason: DependencyFailure }[];
}

export interface MissingDependency extends ProjectWithVersion {
  dep: ProjectDependency;
}

export type DependencyFailure = 'project-not-found' | 'no-compatible-version' | 'fetch-failed';

/** Names an item of a manifest by its path or, if no item has that path, by project and source. */
export interface ContentSelector {
  filePath?: string;
  projectId: string;
  source: ContentSource;
}

export interface BulkContentResult {
  /** Number of items that neither failed nor were skipped. */
  ok: number;
  failed: BulkContentFailure[];
  /** Items that the target instance can't take or already has. Only present after copying. */
  skipped?: BulkContentFailure[];
  /** Present if the whole request was refused. */
  errorCode?: 'instance_not_found' | 'instance_running';
}

export interface BulkContentFailure {
  projectId: string;
  name: string;
  filename: string;
  /** One of the `BulkContentError` words, or the text of the failure. */
  error: string;
  /** The error code, such as "ENOSPC". */
  code?: string | undefined;
}

export type BulkContentError =
  | 'not_found'
  | 'unsupported_content_type'
  | 'already_installed'
  | 'duplicate_source'
  | 'source_file_missing';

/** Enabled mods that declare the same mod id. */
export interface DuplicateModGroup {
  /** In lower case. */
  modId: string;
  name: string;
  files: DuplicateModFile[];
}

export interface DuplicateModFile {
  filePath: string;
  filename: string;
  name: string;
  contentType: ContentType;
  enabled: boolean;
  versionNumber?: string;
  /** As the jar writes it. */
  modId: string;
}

/** What a content platform knows about a file that was found by its hash. */
export interface FileIdentity {
  projectId: string;
  versionId: string;
  name: string;
  author?: string;
  iconUrl?: string;
  description?: string;
  source: ContentPlatform;
  versionNumber?: string;
  /** As the platform names them. */
  loaders?: string[];
}

/** A file in a content folder that the manifest doesn't list. */
export interface UnmanagedFile {
  filename: string;
  /** Relative to the instance folder, with "/". */
  filePath: string;
  size: number;
  contentType: ContentType;
  identified?: FileIdentity;
}

/** How the manifest and the files on disk differ. */
export interface DiskSyncResult {
  missingContent: { content: ContentItem; recoverable: boolean }[];
  unmanagedContent: UnmanagedFile[];
}

/** The manifest after its comparison with the files on disk, and the numbers of changed items. */
export interface ReconcileResult {
  added: number;
  addedLocal: number;
  upgraded: number;
  backfilled: number;
  removed: number;
  manifest: ContentManifest;
}

export interface ContentScanResult {
  identified: (ScannedFile & {
    project: { id: string; name: string };
    source: ContentPlatform;
  })[];
  unidentified: ScannedFile[];
}

export interface ScannedFile {
  filename: string;
  filePath: string;
  contentType: ContentType;
}

export interface ContentRepairReport {
  /** False if a repair failed, or if nothing was checked because the game was running. */
  success: boolean;
  verified: number;
  healthy: number;
  repaired: number;
  removed: number;
  failed: number;
  details: ContentRepairDetail[];
}

export type ContentRepairDetail = { filePath: string; name: string } & (
  | { status: 'healthy' }
  | { status: 'repaired'; reason: 'missing' | 'hash-mismatch' }
  | { status: 'failed'; reason: 'download-failed' | 'distribution-restricted' }
  | { status: 'removed'; reason: 'no-source-info' | 'replaced' }
);
