export type UpdateChannel = 'stable' | 'beta' | 'nightly';

export type UpdaterPhase =
  | 'idle'
  | 'disabled'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'up-to-date'
  | 'error';

export interface UpdateLockState {
  /** The launcher must update before it can be used. */
  locked: boolean;
  /** Only "policy", "unverified" and "stale" lock the launcher. */
  reason: 'clock-sanity' | 'ahead' | 'policy' | 'unverified' | 'grace' | 'stale' | 'none';
}

export type UpdaterErrorKind = 'network' | 'verification' | 'disk' | 'unknown' | 'install-failed';

export type UpdaterErrorStage = 'check' | 'download' | 'install';

/** Times are milliseconds since 1970; 0 before the first. */
export interface UpdaterStatus {
  currentVersion: string;
  latestVersion: string | null;
  minimumSupportedVersion: string | null;
  lockState: UpdateLockState;
  phase: UpdaterPhase;
  channel: UpdateChannel;
  /** The last time the newest release was confirmed. */
  lastVerifiedAt: number;
  lastCheckAttemptAt: number;
  nextCheckAt: number;
  installedAt: number;
  /** 0 to 100, whole. */
  downloadProgress: number;
  macManualDownloadUrl: string | null;
  errorMessage: string | null;
  errorKind: UpdaterErrorKind | null;
  errorStage: UpdaterErrorStage | null;
  /** When the running countdown to a restart ends. */
  autoRestartAt: number | null;
  /** macOS: the program lies where it can't be replaced. */
  readOnlyInstall: boolean;
  latestNotes: string | null;
  latestReleasedAt: string | null;
  /** A development build. */
  disabled: boolean;
  initialCheckCompleted: boolean;
}

export interface UpdaterProgress {
  /** 0 to 100, with a fraction. */
  percent: number;
  bytesPerSecond: number;
}
