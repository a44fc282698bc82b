import { existsSync } from 'node:fs';
import { isDefaultInstance } from '../../bridge/default-instances.ts';
import { lastPlayedOf } from '../../bridge/last-played.ts';
import type { LaunchErrorCode } from '../../bridge/records/game.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { InstallError } from './downloads/install-failure.ts';

class FolderMissingError extends InstallError {
  override name = 'FolderMissingError';
  readonly code = 'INSTANCE_FOLDER_MISSING' satisfies LaunchErrorCode;
}

/**
 * Whether the folder of a played instance is gone, for example because the player renamed it. A new
 * folder is only made if he asks for it: the game would start there without his worlds.
 */
export function isFolderMissing(instance: InstanceRecord): boolean {
  const wasPlayed = lastPlayedOf(instance) !== undefined;
  return wasPlayed && !isDefaultInstance(instance) && !existsSync(instance.directory);
}

export function folderMissing({ directory }: { directory: string }): FolderMissingError {
  const failure = { reason: 'folder_missing', retryable: false, detail: directory } as const;
  return new FolderMissingError(`The folder of this instance is gone: ${directory}`, failure);
}

/**
 * Called before an instance's files are changed or copied, and before anything that would create
 * the folder again, such as a recursive `mkdir`: after that, nobody could tell that it was gone.
 */
export function refuseMissingFolder(instance: InstanceRecord): void {
  if (isFolderMissing(instance)) throw folderMissing(instance);
}
