import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import type { VersionCache } from '../../gamefiles/versions/version-cache.ts';
import type { VersionResolver } from '../../gamefiles/versions/version-resolver.ts';
import type { InstanceList } from './instance-list.ts';
import type { InstanceStorage } from './instance-storage.ts';

/** What the jobs of the instance manager work with. */
export interface InstanceTools {
  list: InstanceList;
  storage: InstanceStorage;
  versions: VersionCache;
  resolver: VersionResolver;
  now: () => Date;
}

export function instanceNotFound(id: string): VersionManagerError {
  return refusal(`Instance not found: ${id}`);
}

/** Said of an instance that is missing, or for which a job isn't meant. */
export function refusal(message: string): VersionManagerError {
  return new VersionManagerError('INSTANCE_NOT_FOUND', message);
}

/** What every new instance begins with. */
export function newRecord<T extends Partial<InstanceRecord>>(fields: T, now: Date) {
  const time = now.toISOString();
  return { ...fields, createdAt: time, lastPlayed: time, playTime: 0, sessionCount: 0 };
}
