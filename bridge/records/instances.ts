import type { GameType } from '../game-types.ts';
import type { ContentSource } from './content.ts';
import type { SuccessResult } from './success-result.ts';
import type { ModdedVersionEntry, VersionEntry } from './versions.ts';

/** The last two are the built-in instances, which always play the newest version. */
export type InstanceType = 'custom' | 'modpack' | 'latest-release' | 'latest-snapshot';

/** What becomes of the launcher's windows while the game runs. */
export type LauncherVisibility = 'hide' | 'close' | 'keep';

/** One instance. Times are ISO 8601 in UTC. */
export interface InstanceRecord {
  /** Also the name of its folder; never changes. */
  id: string;
  name: string;
  type: InstanceType;
  /** A version's id. For a built-in instance, "latest-release" or "latest-snapshot". */
  versionId: string;
  gameType: GameType;
  minecraftVersion: string;
  directory: string;
  createdAt: string;
  /** Seconds. */
  playTime: number;
  /** A built-in icon's name or a URL. Data URLs stay only until the picture is saved as a file. */
  icon?: string;
  /** False until all files are installed. Absent means true. Ignored for built-in instances. */
  installComplete?: boolean;
  /** The last version that was completely installed for a built-in instance. */
  installedVersion?: string;
  /** The format of the pack file that is being imported. Removed once the import is complete. */
  unfinishedImport?: Exclude<ContentSource, 'local'>;
  sessionCount?: number;
  lastPlayed?: string;
  /** The mod loader's version. For the game type "optifine", the edition of OptiFine. */
  loaderVersion?: string;
  /** MiB. */
  memoryMax?: number;
  jvmArgs?: string[];
  gameArgs?: string[];
  /** If set, mods are looked up for these loaders, not for the game type's own. */
  modLoaders?: string[];
  resolution?: InstanceResolution;
  javaComponent?: string;
  /** An executable that the user chose. */
  javaPath?: string;
  launcherVisibility?: LauncherVisibility;
  /** The modpack that the instance is linked to. */
  modpackInfo?: ModpackInfo;
  pinned?: boolean;
  /** If true, the game starts without the Java agent for skins, `dns` and `lan`. */
  compatibilityMode?: boolean;
  dns?: boolean;
  lan?: boolean;
  disableDiscordRpc?: boolean;
  useDedicatedGpu?: boolean;
  allowModpackModUpdates?: boolean;
  /** Lines of the form "KEY=value". */
  envVars?: string;
  /** Lets the user edit the three commands below. Switching it off in the settings removes them. */
  customLaunchHooks?: boolean;
  preLaunchCommand?: string;
  wrapperCommand?: string;
  postExitCommand?: string;
}

export interface InstanceResolution {
  width?: number;
  height?: number;
  fullscreen?: boolean;
}

export interface ModpackInfo {
  projectId: string;
  versionId: string;
  source: ContentSource;
}

/** Optional fields that are set to undefined are removed from the instance. */
export type InstancePatch = Partial<
  Omit<InstanceRecord, 'id' | 'type' | 'directory' | 'createdAt'>
>;

export interface CreateInstanceRequest {
  name: string;
  icon?: string;
  versionEntry: VersionEntry | ModdedVersionEntry;
  memoryMax?: number;
  jvmArgs?: string[];
  modLoaders?: string[];
  resolution?: InstanceResolution;
}

export interface ChangeVersionRequest {
  versionEntry: VersionEntry | ModdedVersionEntry;
}

/** Groups of an instance's files that a copy may take along. */
export type DuplicateGroup =
  'mods' | 'resourcepacks' | 'worlds' | 'screenshots' | 'servers' | 'options';

export interface DuplicateOptions {
  name: string;
  include: Partial<Record<DuplicateGroup, boolean>>;
}

export type VersionManagerErrorCode =
  | 'MANIFEST_FETCH_FAILED'
  | 'VERSION_JSON_FETCH_FAILED'
  | 'VERSION_NOT_FOUND'
  | 'CIRCULAR_DEPENDENCY'
  | 'INVALID_VERSION_JSON'
  | 'INSTANCE_NOT_FOUND'
  | 'FORGE_INSTALLER_FAILED'
  | 'NATIVE_EXTRACTION_FAILED'
  | 'IO_ERROR'
  | 'GAME_RUNNING'
  | 'INSTALL_IN_PROGRESS'
  | 'FILES_LINKED';

export interface InstanceFailure {
  /** Absent for unexpected errors. */
  code?: VersionManagerErrorCode;
  /** With "FILES_LINKED": the name of another instance, which has links to files of this one. */
  linkedFrom?: string;
}

/** `error` is a text to show, never a code word. */
export type InstanceResult<Data = unknown> = SuccessResult<Data, InstanceFailure>;

export interface InstancesChanged {
  /** All instances, in the library's order. */
  instances: InstanceRecord[];
}

export interface InstanceInstallFailed {
  instanceId: string;
  instanceName: string;
  error: string;
}

/**
 * `iconFallback`: the instance has an icon, but the shortcut could only get the launcher's. `error`
 * is "unsupported-platform", "dev-mode-disabled", "instance-not-found", "write-failed" or a text.
 */
export type CreateShortcutResult = SuccessResult<{ path: string; iconFallback: boolean }>;
