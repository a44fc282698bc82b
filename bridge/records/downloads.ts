export type FileFailureReason = 'timeout' | 'http' | 'hash_mismatch' | 'network' | 'other';

export interface FailedFile {
  path: string;
  /** The error's own text. */
  raw: string;
  reason: FileFailureReason;
  /** With the reason "http". */
  status?: number;
}

export interface FailureReasonCount {
  reason: FileFailureReason;
  status?: number;
  count: number;
}

/** What a batch of downloads gave up on. */
export interface DownloadFailureReport {
  scope: 'game' | 'mod' | 'java';
  /** Files. */
  failed: number;
  /** Most frequent first. */
  reasons: FailureReasonCount[];
  files: FailedFile[];
}

export type InstallFailureReason =
  | 'manual_download'
  | 'gone'
  | 'duplicate_source'
  | 'cancelled'
  | 'timeout'
  | 'offline'
  | 'rate_limited'
  | 'http'
  | 'io'
  | 'held_by_game'
  | 'folder_missing'
  | 'dead_link'
  | 'lost_version_files'
  | 'hash_mismatch'
  | 'unknown';

/** Why an installation failed. For failed downloads there is a `DownloadFailureReport` instead. */
export interface InstallFailure {
  reason: InstallFailureReason;
  retryable: boolean;
  /** Of the HTTP answer. */
  status?: number;
  /**
   * With "manual_download" and "gone" the names of the files that can't be had, joined by ", "; with
   * "folder_missing" that folder.
   */
  detail: string;
}
