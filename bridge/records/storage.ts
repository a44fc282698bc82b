import type { SuccessResult } from './success-result.ts';

export interface DataDirInfo {
  current: string;
  default: string;
}

export type DataDirChangeResult = SuccessResult<
  unknown,
  /** "busy": something is being installed. "unreadable-name": Java would find nothing there. */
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

/** How far the start has come with the data folder. */
export interface DataDirMigrationStatus {
  phase: 'idle' | 'running' | 'complete' | 'error';
  /** 0 to 100. */
  percent: number;
  /** With the phase "error". The start waits for the user's choice. */
  error?: {
    kind: 'move-failed' | 'unavailable';
    /** Where the data was to go, or the folder that can't be used. */
    path: string;
    /** The data has no room there. */
    isDiskFull?: boolean;
    reason: string;
  };
}

export interface StorageSummary {
  /** The data folder. */
  basePath: string;
  /** Of its drive; 0 when unknown. */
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
  /** Of the pages' messages. */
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
