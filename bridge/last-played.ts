import type { InstanceRecord } from './records/instances.ts';

/** When its game last ran. A new instance is noted as just played, so that lists begin with it. */
export function lastPlayedOf({
  lastPlayed,
  createdAt,
}: Pick<InstanceRecord, 'lastPlayed' | 'createdAt'>): string | undefined {
  return lastPlayed === createdAt ? undefined : lastPlayed;
}
