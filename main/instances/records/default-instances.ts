import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** They always play the newest version, and can be emptied but not deleted. */
export const DEFAULT_INSTANCES = [
  { id: 'latest-release', name: 'Latest Release', icon: 'Grass' },
  { id: 'latest-snapshot', name: 'Latest Snapshot', icon: 'Dirt' },
] as const;

export type DefaultInstanceId = (typeof DEFAULT_INSTANCES)[number]['id'];

export const DEFAULT_INSTANCE_IDS: readonly string[] = DEFAULT_INSTANCES.map(({ id }) => id);

export function isDefaultInstance({ type }: Pick<InstanceRecord, 'type'>): boolean {
  return DEFAULT_INSTANCE_IDS.includes(type);
}

/** Its folder is made by the caller. */
export function createDefaultInstance(
  id: DefaultInstanceId,
  { directory, now }: { directory: string; now: Date },
): InstanceRecord {
  const { name, icon } = DEFAULT_INSTANCES.find((each) => each.id === id)!;
  return {
    id,
    name,
    type: id,
    icon,
    versionId: id,
    gameType: 'vanilla',
    minecraftVersion: id,
    directory,
    createdAt: now.toISOString(),
    playTime: 0,
    sessionCount: 0,
  };
}
