import type { ContentType } from '../../../bridge/records/content.ts';
import type { DetailTabId } from '../tabs/detail-tabs.ts';

interface InstanceViewMemory {
  instanceId: string;
  tab: DetailTabId;
  /** Those that the content tab is filtered by. */
  contentTypes: readonly ContentType[];
  contentSearchQuery: string;
}

/** How the last instance was looked at, for a user who comes back to it. */
class InstanceViewMemoryStore {
  #memo: InstanceViewMemory | undefined;

  recall(instanceId: string | undefined): InstanceViewMemory | undefined {
    return this.#memo?.instanceId === instanceId ? this.#memo : undefined;
  }

  remember(instanceId: string, changes: Partial<Omit<InstanceViewMemory, 'instanceId'>>): void {
    const known = this.recall(instanceId) ?? {
      instanceId,
      tab: 'content',
      contentTypes: [],
      contentSearchQuery: '',
    };
    this.#memo = { ...known, ...changes };
  }
}

export const instanceViewMemoryStore = new InstanceViewMemoryStore();
