import type { SuccessResult } from './success-result.ts';

export type WorldGameMode = 'survival' | 'creative' | 'adventure' | 'spectator';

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
 * If a copy or a move fails after copying the world, both worlds stay; `newFolderName` is the copy's
 * folder. `code`: the error code, such as "ENOSPC", or "WORLD_PLAYED" if the game has opened the world
 * while it was copied.
 */
export type WorldOperationResult = SuccessResult<
  { newFolderName?: string },
  { newFolderName?: string; code?: string | undefined }
>;
