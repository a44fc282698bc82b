import {
  GAME_TYPE_BY_PACK_LOADER,
  hasVersionSource,
  type GameType,
} from '../../../bridge/game-types.ts';
import type {
  ContentItem,
  ContentPlatform,
  ContentType,
  FileHashes,
  Project,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { toContentDependencyRefs } from '../../content/manager/content-manifest.ts';
import type { PackFileState } from '../../content/packs/pack-document.ts';
import type { ContentPlatforms } from '../../content/platforms/platform-client.ts';
import { classifyInstallError, InstallError } from '../../gamefiles/downloads/install-failure.ts';
import type { InstallRun } from '../install/install-job.ts';
import type { ModpackRegistration } from '../records/import-instance.ts';

/** Shared by all modules that install modpacks. */
export const log = createLogger('Install/Modpack');

/** A modpack as read from its archive, whatever the format. */
export interface Modpack extends Pick<
  ModpackRegistration,
  'minecraftVersion' | 'memoryMax' | 'modLoaders' | 'settings'
> {
  name: string;
  /** The pack's version, not the game's. */
  versionNumber: string;
  author: string;
  summary: string;
  /** A built-in icon's name or a URL. */
  icon: string | undefined;
  gameType: GameType;
  /** Undefined for the plain game. */
  loaderVersion: string | undefined;
  /** Folders in the archive whose files are copied into the instance; later folders win. */
  overrideFolders: string[];
  /** Returns the files to download. Fails if a platform that must describe them can't be asked. */
  collectFiles(tools: CollectTools): Promise<CollectedFiles>;
}

export interface CollectedFiles {
  files: PackFile[];
  /** Files that their platform no longer knows. */
  lost: LostFile[];
}

export interface LostFile {
  source: ContentPlatform;
  projectId: string;
  versionId: string;
  /** The name to show to the player. */
  name: string;
  enabled: boolean;
}

export interface CollectTools extends Pick<InstallRun, 'onProgress'> {
  platforms: ContentPlatforms;
  /**
   * For an update, the project of each file must be known: by it, the update finds what the player has
   * turned off or replaced.
   */
  isUpdate: boolean;
}

/** A file that a pack wants in its instance. */
export interface PackFile extends PackFileState {
  /** Whether the file is off by default, but switched on when a mod in use requires it. */
  isOptional?: boolean;
  contentType: ContentType;
  /** Tried in this order. Empty if the platform offers the file only on its own web pages. */
  urls: string[];
  /** The error, if asking a platform for a download address failed. */
  failure?: unknown;
  hashes: FileHashes;
  /** 0 when unknown. */
  size: number;
  source: ContentPlatform;
  /** Empty when unknown. */
  projectId: string;
  /** Empty when unknown. */
  versionId: string;
  /** The project that the pack names for the file. It may be wrong. */
  namedProjectId?: string | undefined;
  /** The installed copy's entry in the content manifest, if the platform no longer has the file. */
  placed?: ContentItem;
  /** The platform's data about the file, if it could be fetched. */
  version?: ProjectVersion | undefined;
  project?: Project | undefined;
}

/** Accepts the names that packs use for loaders. A pack without a loader is for the plain game. */
export function gameTypeOfLoader(loader: { name: string } | undefined): GameType {
  if (!loader) return 'vanilla';
  const gameType = GAME_TYPE_BY_PACK_LOADER.get(loader.name.toLowerCase());
  if (gameType && hasVersionSource(gameType)) return gameType;
  throw new Error(`Unsupported modpack loader: ${loader.name}`);
}

/**
 * Returns the error for a failed request to a platform. Another attempt may always help: some
 * platforms refuse requests for a while after too many.
 */
export function platformFailure(error: unknown, detail = errorMessage(error)): InstallError {
  return new InstallError(detail, { ...classifyInstallError(error), retryable: true, detail });
}

/** Returns the manifest's entry for a file of a pack. */
export function describePackFile(
  file: PackFile,
  { filePath, now }: { filePath: string; now: string },
): ContentItem {
  const { contentType, hashes, size, source, projectId, versionId, version, project } = file;
  const state = {
    filePath,
    filename: nameIn(filePath),
    enabled: filePath === file.path,
    packEnabled: file.enabled,
    updatedAt: now,
  };
  if (file.placed) return { ...file.placed, ...state };
  return {
    ...state,
    contentType,
    name: project?.name || nameIn(file.path).replace(/\.(?:jar|zip)$/i, ''),
    description: project?.summary || undefined,
    author: project?.author || undefined,
    iconUrl: project?.iconUrl,
    projectId,
    versionId,
    versionNumber: version?.versionNumber,
    source,
    fileHash: hashes,
    size,
    origin: 'modpack',
    installedAt: now,
    gameVersions: version?.gameVersions ?? [],
    loaders: version?.loaders ?? [],
    releaseType: version?.releaseType ?? 'release',
    dependencies: toContentDependencyRefs(version?.dependencies ?? []),
  };
}

/** Returns the name to show to the player. */
export function labelOf({ project, path }: PackFile): string {
  return project?.name || nameIn(path);
}

export function nameIn(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
