import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import type { VersionCache } from '../../gamefiles/versions/version-cache.ts';
import type { VersionResolver } from '../../gamefiles/versions/version-resolver.ts';
import type { InstanceList } from './instance-list.ts';
import type { InstanceStorage } from './instance-storage.ts';

/** What `InstanceManager` passes to the functions of this folder. */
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

/** Returns the error for an instance that is missing, or doesn't allow what was asked. */
export function refusal(message: string): VersionManagerError {
  return new VersionManagerError('INSTANCE_NOT_FOUND', message);
}

export function newRecord<T extends Partial<InstanceRecord>>(fields: T, now: Date) {
  const time = now.toISOString();
  return { ...fields, createdAt: time, lastPlayed: time, playTime: 0, sessionCount: 0 };
}
