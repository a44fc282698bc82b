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

/** Times are milliseconds since 1970. `lastCheckAttemptAt` is 0 before the first check. */
export interface UpdaterStatus {
  currentVersion: string;
  latestVersion: string | null;
  minimumSupportedVersion: string | null;
  lockState: UpdateLockState;
  phase: UpdaterPhase;
  channel: UpdateChannel;
  /** When a check last succeeded. Before the first success, this is `installedAt`. */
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
  /** Always false: a copy that can't update itself, as on a disk image, is `disabled` instead. */
  readOnlyInstall: boolean;
  latestNotes: string | null;
  latestReleasedAt: string | null;
  /** This copy of the launcher can't update itself, for example because its folder is read-only. */
  disabled: boolean;
  initialCheckCompleted: boolean;
}

export interface UpdaterProgress {
  /** 0 to 100, with a fraction. */
  percent: number;
  bytesPerSecond: number;
}
