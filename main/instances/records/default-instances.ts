import { LATEST_RELEASE_ID, LATEST_SNAPSHOT_ID } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** They always play the newest version, and can be emptied but not deleted. */
export const DEFAULT_INSTANCES = [
  { id: LATEST_RELEASE_ID, name: 'Latest Release', icon: 'Grass' },
  { id: LATEST_SNAPSHOT_ID, name: 'Latest Snapshot', icon: 'Dirt' },
] as const;

export type DefaultInstanceId = (typeof DEFAULT_INSTANCES)[number]['id'];

/** Returns only the record: the caller creates the folder. */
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
