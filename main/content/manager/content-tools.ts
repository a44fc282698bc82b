import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { isHeld } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { withContentLock, withFilesLock, type Lock } from '../../core/instance-lock.ts';
import { getGames } from '../../core/registry.ts';
import type { ContentPlatforms } from '../platforms/platform-client.ts';

/** All jobs of the content manager log as one. */
export const log = createLogger('Content');

/** What the jobs of the content manager work with. */
export interface ContentTools {
  platforms: ContentPlatforms;
  now: () => Date;
}

export const INSTANCE_NOT_FOUND = 'Instance not found';
export const NOT_IN_MANIFEST = 'Content not found in manifest';

/** Mods can be changed while a world is copied, but worlds can't. */
export function lockForContent(items: readonly Pick<ContentItem, 'contentType'>[]): Lock {
  const hasWorld = items.some(({ contentType }) => contentType === 'world');
  return hasWorld ? withFilesLock : withContentLock;
}

/** Whether a file can't be changed since the game has it open, as on Windows. */
export function isHeldByGame(instance: Pick<InstanceRecord, 'id'>, error: unknown): boolean {
  return isHeld(error) && isInstanceRunning(instance);
}

/** Why a file could not be changed, as pages are told. */
export function changeFailure(instance: Pick<InstanceRecord, 'id'>, error: unknown): string {
  return isHeldByGame(instance, error) ? 'instance_running' : errorMessage(error);
}

/** Whether a game runs or starts there: it has files open, and may read any of them again. */
export function isInstanceRunning({ id }: Pick<InstanceRecord, 'id'>): boolean {
  try {
    return getGames().isLaunchingOrRunning(id);
  } catch (error) {
    log.debug(`Can't tell whether ${id} runs:`, error);
    return false;
  }
}
