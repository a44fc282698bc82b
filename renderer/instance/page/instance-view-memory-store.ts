import type { InstalledType } from '../content/content-types.ts';
import type { DetailTabId } from '../tabs/detail-tabs.ts';

interface InstanceView {
  tab?: DetailTabId;
  /** Those that the content tab is filtered by. */
  contentTypes?: readonly InstalledType[];
  contentSearchQuery?: string;
}

/** How each instance was looked at last, for a user who comes back to it. */
class InstanceViewMemoryStore {
  readonly #views = new Map<string, InstanceView>();

  recall(instanceId: string): InstanceView {
    return this.#views.get(instanceId) ?? {};
  }

  remember(instanceId: string, changes: InstanceView): void {
    this.#views.set(instanceId, { ...this.recall(instanceId), ...changes });
  }
}

export const instanceViewMemoryStore = new InstanceViewMemoryStore();
