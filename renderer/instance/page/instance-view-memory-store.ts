import type { InstalledType } from '../content/content-types.ts';
import type { DetailTabId } from '../tabs/detail-tabs.ts';

interface InstanceView {
  tab?: DetailTabId;
  /** The types chosen in the filter of the content tab. */
  contentTypes?: readonly InstalledType[];
  contentSearchQuery?: string;
}

/** The tab, filter and search last used on each instance's page, for a user who comes back. */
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
