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
  | 'FOLDER_UNREADABLE'
  | 'INSTALL_IN_PROGRESS'
  | 'COPY_BROKEN_OFF'
  | 'VERSION_NOT_RESOLVED'
  | 'JAVA_NOT_FOUND'
  | 'ROSETTA_MISSING'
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
  /** The game's output. If it is long, lines in the middle are left out. */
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
  /** A crash report's path, or why the launch failed. While preparing, the current step. */
  crashHint?: string;
  findings?: CrashFinding[];
}

export interface GameOutput {
  instanceId: string;
  lines: string[];
  /** Milliseconds since 1970. */
  timestamp: number;
}

/** A game that the back end could not start. The main window deals with it. */
export interface FailedStart {
  instanceId: string;
  instanceName: string;
  /** The error to show to the player. If absent, the main window tries again to start the game. */
  failure?: LaunchResult & { success: false };
}

export interface InstalledAnswer {
  /** Absent when unknown. */
  installed?: boolean;
  /** "install_incomplete" or an error message. */
  reason?: string;
  /** The installation was complete, but files that can be downloaded again are missing or damaged. */
  lacksFiles?: boolean;
}

/** Lets the back end start the game after its installation if the window was closed meanwhile. */
export interface LaunchAfterInstall {
  launch: true;
  target?: QuickplayTarget | undefined;
  /** If true, the request waits for the installation that already runs, and begins no new one. */
  isUnderWay?: boolean;
}

export interface GameInstallResult {
  success: boolean;
  /** Also set with `success`, if a repair could not restore all content. */
  error?: string;
  /** The outcome was already announced as an event of the installation. */
  surfaced?: boolean;
  /** The player has started another game meanwhile, so this one must not be started. */
  isOvertaken?: boolean;
  runtimeRepairFailed?: boolean;
  contentRepairResult?: ContentRepairReport;
}

export interface DefaultJvmArgs {
  success: boolean;
  args: string[];
  /** "manifest": suggested by the game version. "fallback": the launcher's settings or defaults. */
  source?: 'manifest' | 'fallback';
  error?: string;
}
