export type FileFailureReason = 'timeout' | 'http' | 'hash_mismatch' | 'network' | 'other';

export interface FailedFile {
  path: string;
  /** The error's own text. */
  raw: string;
  reason: FileFailureReason;
  /** Only with the reason "http". */
  status?: number;
}

export interface FailureReasonCount {
  reason: FileFailureReason;
  status?: number;
  count: number;
}

/** The files that a batch of downloads could not get, and why. */
export interface DownloadFailureReport {
  scope: 'game' | 'mod' | 'java';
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
  | 'folder_unreadable'
  | 'dead_link'
  | 'lost_version_files'
  | 'files_taken'
  | 'rosetta_missing'
  | 'hash_mismatch'
  | 'unknown';

/** Why an installation failed. A batch of downloads has a `DownloadFailureReport` instead. */
export interface InstallFailure {
  reason: InstallFailureReason;
  retryable: boolean;
  /** The HTTP status code. */
  status?: number;
  /**
   * With "manual_download", "gone" or "lost_version_files": the missing files' names, joined by
   * ", ". With "folder_missing", "folder_unreadable" or "dead_link": the path. With
   * "rosetta_missing": the command that installs it. With "files_taken": nothing. With other
   * reasons: the error's text.
   */
  detail: string;
  /**
   * With a modpack's "manual_download": the address of each file's page, or the file's name if that is
   * unknown.
   */
  pages?: string[] | undefined;
}
