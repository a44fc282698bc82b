import type { SuccessResult } from './success-result.ts';

export interface DataDirInfo {
  current: string;
  default: string;
}

export type DataDirChangeResult = SuccessResult<
  unknown,
  /** "busy": something is being installed. "unreadable-name": Java can't read the folder's path. */
  | {
      error:
        | 'invalid'
        | 'same'
        | 'nested'
        | 'busy'
        | 'not-empty'
        | 'unreadable-name'
        | 'not-writable'
        | 'write-failed';
    }
  | { error: 'insufficient-space'; requiredBytes: number; freeBytes: number }
>;

/** Whether the data folder is being moved, and whether it can be used. */
export interface DataDirMigrationStatus {
  phase: 'idle' | 'running' | 'complete' | 'error';
  percent: number;
  /** Set only in the phase "error". The user then chooses: try again, or use another folder. */
  error?: {
    kind: 'move-failed' | 'unavailable';
    /** Where the data was to go, or the folder that can't be used. */
    path: string;
    isDiskFull?: boolean;
    reason: string;
  };
}

export interface StorageSummary {
  /** The data folder. */
  basePath: string;
  /** The size of the drive with the data folder. This and `freeBytes` are 0 when unknown. */
  totalBytes: number;
  freeBytes: number;
  instances: StorageInstance[];
  sharedFolders: SharedFolder[];
}

export interface StorageInstance {
  id: string;
  name: string;
  icon?: string;
  lastPlayed?: string;
  directory: string;
}

export type SharedFolderId = 'libraries' | 'assets' | 'versions' | 'runtime';

export interface SharedFolder {
  id: SharedFolderId;
  /** The key of the folder's name in the translations. */
  labelKey: string;
  path: string;
  removable: boolean;
}

export interface StorageItemSize {
  kind: 'instance' | 'shared';
  id: string;
  sizeBytes: number;
}

export type ClearCacheResult = { freedBytes: number } & SuccessResult;
