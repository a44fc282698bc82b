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
  /** The next job to run has 1. A job cancelled while waiting has 0. Absent once the job runs. */
  queuePosition?: number;
}

/** An installation that waits or runs. Times are milliseconds since 1970. */
export interface InstallJob {
  /** The same as `instanceId`. */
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
  /** The id of an existing instance, or one that was allocated for the new instance. */
  instanceId: string;
  filename: string;
  /** If this and `localFilePath` are both absent, the platform is asked for the version's file. */
  downloadUrl?: string;
  localFilePath?: string;
  /** For a pack from a file, this and `versionId` are "local:<instance id>". */
  projectId: string;
  versionId: string;
  source: Exclude<ContentSource, 'local'>;
  projectName: string;
  /** May be a data URL. */
  iconUrl?: string;
  contentType?: ContentType;
  /** The dependencies to install with a content file. If absent, all missing ones are installed. */
  dependencies?: ProjectWithVersion[];
  /** Updates the modpack of an existing instance. */
  mode?: 'update';
  /**
   * For repairs: checks all files, downloads those without a checksum again, and makes the
   * instance's folder if it is missing. An ordinary update must fail then: in a new folder, the
   * game would start without the player's worlds.
   */
  force?: boolean;
  versionDatePublished?: string;
}

/** Which job an event tells of. */
export type InstallJobName = Pick<InstallJob, 'instanceId' | 'instanceName' | 'kind'>;

export interface InstallationProgress extends InstallJobName, InstallJobProgress {}

export interface InstallationCompleted extends InstallJobName {
  /** Missing or disabled dependencies, without which the game may not start. */
  unmetNeeds?: UnmetNeed[];
  /** This was the instance's first data pack: the player is told how to get it into a world. */
  isFirstDataPack?: true;
}

export interface InstallationFailed extends InstallJobName {
  error: string;
  /** Present if files could not be downloaded. */
  failure?: DownloadFailureReport;
  /** Why the installation failed, if `failure` is absent. */
  installFailure?: InstallFailure;
}
