import type { InstanceRecord } from './records/instances.ts';

/** Undefined before the first game: a new instance is stored as just played, to come first in lists. */
export function lastPlayedOf({
  lastPlayed,
  createdAt,
}: Pick<InstanceRecord, 'lastPlayed' | 'createdAt'>): string | undefined {
  return lastPlayed === createdAt ? undefined : lastPlayed;
}
