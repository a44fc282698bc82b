import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** The ids, and at the same time the types, of the instances that are always there. */
export const DEFAULT_INSTANCE_IDS = {
  LATEST_RELEASE: 'latest-release',
  LATEST_SNAPSHOT: 'latest-snapshot',
} as const;

/** The library's instances, as the back end last reported them. */
class InstancesStore {
  #instances = $state.raw<readonly InstanceRecord[]>([]);
  #resolvedVersions = $state.raw<ReadonlyMap<string, string>>(new Map());

  get instances(): readonly InstanceRecord[] {
    return this.#instances;
  }

  /** In the order in which lists show them. */
  get sortedInstances(): readonly InstanceRecord[] {
    return this.#instances;
  }

  /** From a default instance's id to the game version that it stands for now. */
  get resolvedVersions(): ReadonlyMap<string, string> {
    return this.#resolvedVersions;
  }

  async initialize(): Promise<void> {}

  getById(id: string): InstanceRecord | undefined {
    return this.#instances.find((instance) => instance.id === id);
  }
}

export const instancesStore = new InstancesStore();

export function isDefaultInstance({ type }: InstanceRecord): boolean {
  return type === 'latest-release' || type === 'latest-snapshot';
}

/**
 * The game version that an instance plays. The records of default instances hold only a stand-in,
 * which this answers until the real version is known.
 */
export function gameVersionOf(instance: InstanceRecord): string {
  return instancesStore.resolvedVersions.get(instance.id) ?? instance.minecraftVersion;
}

/** For a stable sort after another order: pinned instances come first. */
export function comparePinned(a: InstanceRecord, b: InstanceRecord): number {
  return Number(b.pinned ?? false) - Number(a.pinned ?? false);
}
