import type { InstanceRecord, InstanceType } from './records/instances.ts';

/** The instances that are always there. Each has its id as its type, too. */
export const LATEST_RELEASE_ID = 'latest-release';
export const LATEST_SNAPSHOT_ID = 'latest-snapshot';

export const DEFAULT_INSTANCE_IDS: readonly InstanceType[] = [
  LATEST_RELEASE_ID,
  LATEST_SNAPSHOT_ID,
];

export function isDefaultInstance({ type }: Pick<InstanceRecord, 'type'>): boolean {
  return DEFAULT_INSTANCE_IDS.includes(type);
}
