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

/** All that installs modpacks logs as one. */
export const log = createLogger('Install/Modpack');

/** A pack file that was read, whatever its format. */
export interface Modpack extends Pick<
  ModpackRegistration,
  'minecraftVersion' | 'memoryMax' | 'modLoaders' | 'settings'
> {
  name: string;
  /** The pack's own. */
  versionNumber: string;
  author: string;
  summary: string;
  /** As an instance's record names it. */
  icon: string | undefined;
  gameType: GameType;
  /** Without one the plain game is installed. */
  loaderVersion: string | undefined;
  /** Folders in the archive whose content belongs into the instance; later ones win. */
  overrideFolders: string[];
  /** What the pack doesn't hold itself. Fails when a platform must tell it and can't be asked. */
  collectFiles(tools: CollectTools): Promise<CollectedFiles>;
}

export interface CollectedFiles {
  files: PackFile[];
  /** Those of which their platform knows nothing any more. */
  lost: LostFile[];
}

export interface LostFile {
  source: ContentPlatform;
  projectId: string;
  versionId: string;
  /** What the player is told that it is. */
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
  /** It is off only as long as no mod in use requires it. */
  isOptional?: boolean;
  contentType: ContentType;
  /** Tried in their order. Empty when the platform hands it out on its own pages only. */
  urls: string[];
  /** Why a platform that may have an address could not be asked for it. */
  failure?: unknown;
  hashes: FileHashes;
  /** 0 when unknown. */
  size: number;
  source: ContentPlatform;
  /** Empty when unknown. */
  projectId: string;
  /** Empty when unknown. */
  versionId: string;
  /** The project that the pack names for it. Nobody has checked that. */
  namedProjectId?: string | undefined;
  /** The manifest's entry of a file that only the instance still has: it stays as it is. */
  placed?: ContentItem;
  /** What the platform tells of it, as far as it could be asked. */
  version?: ProjectVersion | undefined;
  project?: Project | undefined;
}

/** From a loader as packs name it; without one the pack is for the plain game. */
export function gameTypeOfLoader(loader: { name: string } | undefined): GameType {
  if (!loader) return 'vanilla';
  const gameType = GAME_TYPE_BY_PACK_LOADER.get(loader.name.toLowerCase());
  if (gameType && hasVersionSource(gameType)) return gameType;
  throw new Error(`Unsupported modpack loader: ${loader.name}`);
}

/**
 * A failed request to a platform. Another attempt may always help: some refuse for a while those
 * who ask too often.
 */
export function platformFailure(error: unknown, detail = errorMessage(error)): InstallError {
  return new InstallError(detail, { ...classifyInstallError(error), retryable: true, detail });
}

/** What the manifest says of a file that came with a pack. */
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

/** What the player is told about a file that he must fetch himself. */
export function labelOf({ project, path }: PackFile): string {
  return project?.name || nameIn(path);
}

export function nameIn(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
