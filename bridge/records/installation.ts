import type { ProjectWithVersion, UnmetNeed } from './content-changes.ts';
import type { ContentSource, ContentType } from './content.ts';
import type { DownloadFailureReport, InstallFailure } from './downloads.ts';

export type InstallPhase =
  | 'queued'
  | 'preparing'
  | 'downloading_modpack'
  | 'extracting_modpack'
  | 'downloading_installer'
  | 'processing_installer'
  | 'collecting_files'
  | 'downloading_mods'
  | 'copying_overrides'
  | 'building_manifest'
  | 'installing_java'
  | 'downloading_client'
  | 'downloading_libraries'
  | 'downloading_assets'
  | 'extracting_natives'
  | 'running_processors'
  | 'complete'
  | 'failed'
  | 'cancelled';

/** What a job writes: an instance's own files, updates of its content, or one file of content. */
export type InstallKind = 'install' | 'mod-update' | 'content';

export interface InstallJobProgress {
  phase: InstallPhase;
  /** 0 to 100; never falls while a job runs. */
  overallPercentage: number;
  phasePercentage: number;
  /** For the user: a file name, or what is being done. */
  currentFile: string;
  filesCompleted: number;
  filesTotal: number;
  bytesDownloaded: number;
  bytesTotal: number;
  /** Bytes per second. */
  speed: number;
  /** From 1, only while the job waits; 0 in the last report of a job that was cancelled waiting. */
  queuePosition?: number;
}

/** An installation that waits or runs. Times are milliseconds since 1970. */
export interface InstallJob {
  /** The instance's. */
  id: string;
  /** "modpack" for single content files and content updates too. */
  type: 'modpack' | 'vanilla';
  kind: InstallKind;
  phase: InstallPhase;
  instanceId: string;
  instanceName: string;
  instanceIcon?: string;
  progress: InstallJobProgress;
  createdAt: number;
  startedAt?: number;
  error?: string;
}

export type InstallResult =
  | {
      success: true;
      instanceId: string;
      instanceDir: string;
      modpackName?: string;
      minecraftVersion?: string;
      loader?: { name: string; version: string };
    }
  | {
      success: false;
      instanceId: string;
      error: string;
      /** The windows were told of the failure by an event. */
      surfaced?: true;
    };

/** A modpack to install, or one content file when `contentType` says so. */
export interface ModpackInstallRequest {
  /** Allocated beforehand. */
  instanceId: string;
  filename: string;
  /** Without this and `localFilePath`, the platform is asked for the version's file. */
  downloadUrl?: string;
  localFilePath?: string;
  /** "local:<instance id>", like `versionId`, for a pack from a file. */
  projectId: string;
  versionId: string;
  source: Exclude<ContentSource, 'local'>;
  projectName: string;
  /** May be a data address. */
  iconUrl?: string;
  contentType?: ContentType;
  /** What a content file needs and the user wants. Without it, all that is missing is installed. */
  dependencies?: ProjectWithVersion[];
  /** Updates the modpack of an existing instance. */
  mode?: 'update';
  /** Downloads again what can't be verified. */
  force?: boolean;
  versionDatePublished?: string;
}

/** Which job an event tells of. */
export type InstallJobName = Pick<InstallJob, 'instanceId' | 'instanceName' | 'kind'>;

export interface InstallationProgress extends InstallJobName, InstallJobProgress {}

export interface InstallationCompleted extends InstallJobName {
  /** Without which the game may not start. */
  unmetNeeds?: UnmetNeed[];
  /** The instance's first data pack: players may not know that the game looks for those in its worlds. */
  isFirstDataPack?: true;
}

export interface InstallationFailed extends InstallJobName {
  error: string;
  /** Files could not be downloaded. */
  failure?: DownloadFailureReport;
  /** Only without `failure`. */
  installFailure?: InstallFailure;
}
