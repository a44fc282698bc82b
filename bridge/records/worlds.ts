import type { SuccessResult } from './success-result.ts';

export type WorldGameMode = 'survival' | 'creative' | 'adventure' | 'spectator';

/** One world of an instance. */
export interface WorldInfo {
  folderName: string;
  /** Empty when unknown. */
  levelName: string;
  iconDataUrl?: string;
  sizeBytes: number;
  /** ISO 8601 in UTC. */
  modifiedAt: string;
  /** Milliseconds since the epoch, 0 when unknown. */
  lastPlayedMs: number;
  gameMode: WorldGameMode;
  hardcore: boolean;
  /** The game has the world open. */
  locked: boolean;
  fromCurseforge: boolean;
  projectId?: string;
}

/**
 * A move that copied the world but couldn't delete the original fails, yet names the new folder.
 * `code`: the error code, such as "ENOSPC".
 */
export type WorldOperationResult = SuccessResult<
  { newFolderName?: string },
  { newFolderName?: string; code?: string | undefined }
>;
