import type { ContentRepairReport } from './content-changes.ts';
import type { CrashFinding } from './crash.ts';
import type { QuickplayTarget } from './quickplay.ts';
import type { SuccessResult } from './success-result.ts';

export type GameSessionState =
  'idle' | 'scanning' | 'preparing' | 'launching' | 'running' | 'stopped' | 'crashed';

export type LaunchErrorCode =
  | 'INSTANCE_NOT_FOUND'
  | 'INSTANCE_ALREADY_RUNNING'
  | 'INSTANCE_FOLDER_MISSING'
  | 'VERSION_NOT_RESOLVED'
  | 'JAVA_NOT_FOUND'
  | 'ACCOUNT_NOT_FOUND'
  | 'MALICIOUS_MOD'
  | 'LAUNCH_FAILED'
  | 'LAUNCH_BLOCKED'
  | 'LAUNCH_FILES_BROKEN'
  | 'LAUNCH_NO_SPACE'
  | 'LAUNCH_RESOURCES'
  | 'DOWNLOAD_INCOMPLETE'
  | 'DOWNLOAD_UNRECOVERABLE';

export type LaunchResult = SuccessResult<
  unknown,
  {
    code?: LaunchErrorCode;
    /** Shown with the message: the underlying reason, or the names of malicious mods. */
    details?: string;
  }
>;

/** An instance's current or last run. */
export interface GameSession {
  state: GameSessionState;
  /** Milliseconds since 1970. Only while the game runs. */
  startTime?: number;
  /** The output; of a long one the beginning and the end. */
  lines: string[];
  exitCode?: number;
  crashHint?: string;
  findings?: CrashFinding[];
}

export interface GameStateChanged {
  instanceId: string;
  state: GameSessionState;
  /** -1 when the game could not be started. */
  exitCode?: number;
  /**
   * While preparing, what is being done; after a failed launch, the message; after a run, the
   * path of the crash report that the game named.
   */
  crashHint?: string;
  findings?: CrashFinding[];
}

export interface GameOutput {
  instanceId: string;
  lines: string[];
  /** Milliseconds since 1970. */
  timestamp: number;
}

/** A game that could not be started, and no page was there to deal with it. */
export interface FailedStart {
  instanceId: string;
  instanceName: string;
  /** If present, the page only shows it to the player. If absent, the page starts the game. */
  failure?: LaunchResult & { success: false };
}

export interface InstalledAnswer {
  /** Absent when nobody could find out. */
  installed?: boolean;
  /** "install_incomplete" or a text. */
  reason?: string;
}

/** After an installation, the window starts the game. If it was closed meanwhile, the back end does. */
export interface LaunchAfterInstall {
  launch: true;
  target?: QuickplayTarget | undefined;
  /** Waits for the installation that is already under way and begins none, even if that one has failed. */
  isUnderWay?: boolean;
}

export interface GameInstallResult {
  success: boolean;
  /** Also with `success`, when a repair left something undone. */
  error?: string;
  /** The outcome was already announced as an event of the installation. */
  surfaced?: boolean;
  /** The game isn't to be started: meanwhile the player has started another one. */
  isOvertaken?: boolean;
  runtimeRepairFailed?: boolean;
  contentRepairResult?: ContentRepairReport;
}

export interface DefaultJvmArgs {
  success: boolean;
  args: string[];
  /** "manifest": the game version suggests them. "fallback": the launcher's settings or defaults. */
  source?: 'manifest' | 'fallback';
  error?: string;
}
