import { existsSync } from 'node:fs';
import { isDefaultInstance } from '../../bridge/default-instances.ts';
import { lastPlayedOf } from '../../bridge/last-played.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';

/**
 * Whether an instance was played and its folder is gone, such as when the player has renamed it. Only he
 * may have a new one made: in that the game would begin as if all worlds were lost.
 */
export function isFolderMissing(instance: InstanceRecord): boolean {
  const wasPlayed = lastPlayedOf(instance) !== undefined;
  return wasPlayed && !isDefaultInstance(instance) && !existsSync(instance.directory);
}
