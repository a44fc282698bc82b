import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { isHeld } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { withContentLock, withFilesLock, type Lock } from '../../core/instance-lock.ts';
import { getGames } from '../../core/registry.ts';
import type { ContentPlatforms } from '../platforms/platform-client.ts';

export const log = createLogger('Content');

export interface ContentTools {
  platforms: ContentPlatforms;
  clock: Clock;
  now: () => Date;
}

export const INSTANCE_NOT_FOUND = 'Instance not found';
export const NOT_IN_MANIFEST = 'Content not found in manifest';

/** Returns the lock for changing the items. Mods and packs needn't wait while a world is copied. */
export function lockForContent(items: readonly Pick<ContentItem, 'contentType'>[]): Lock {
  const hasWorld = items.some(({ contentType }) => contentType === 'world');
  return hasWorld ? withFilesLock : withContentLock;
}

/** Whether a file can't be changed because the game has it open, as happens on Windows. */
export function isHeldByGame(instance: Pick<InstanceRecord, 'id'>, error: unknown): boolean {
  return isHeld(error) && isInstanceRunning(instance);
}

/** Returns the error that a page gets when a file could not be changed. */
export function changeFailure(instance: Pick<InstanceRecord, 'id'>, error: unknown): string {
  return isHeldByGame(instance, error) ? 'instance_running' : errorMessage(error);
}

/** Also true while the game is starting. */
export function isInstanceRunning({ id }: Pick<InstanceRecord, 'id'>): boolean {
  try {
    return getGames().isLaunchingOrRunning(id);
  } catch (error) {
    log.debug(`Can't tell whether ${id} runs:`, error);
    return false;
  }
}
