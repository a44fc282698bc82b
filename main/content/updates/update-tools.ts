import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';
import { getInstances } from '../../core/registry.ts';
import type { ContentManager } from '../manager/content-manager.ts';
import type { ContentPlatforms } from '../platforms/platform-client.ts';

/** Shared by all files of the update checker. */
export const log = createLogger('Content/UpdateChecker');

export interface UpdateTools {
  platforms: ContentPlatforms;
  content: Pick<
    ContentManager,
    'getManifest' | 'setModpackLocked' | 'setModpackVersionDatePublished'
  >;
  clock: Clock;
}

export interface CheckOptions {
  /** Asks the platforms even when their last answers are still good. */
  forceRefresh?: boolean;
}

/** Fails for a built-in instance while the newest version of the game is unknown. */
export async function gameVersionOf({ id }: Pick<InstanceRecord, 'id'>): Promise<string> {
  const version = await getInstances().getGameVersion(id);
  if (!version) throw new Error('offline: The newest game version is unknown');
  return version;
}
