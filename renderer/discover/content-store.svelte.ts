import { SvelteMap } from 'svelte/reactivity';
import type { ModpackUpdate } from '../../bridge/records/content.ts';

/** What the content platforms offer, and what the instance on screen has of it. */
class ContentStore {
  #installedProjectIds = $state.raw<ReadonlySet<string>>(new Set());

  /** The newer versions of modpacks that wait for their instances, by instance. */
  readonly modpackUpdates = new SvelteMap<string, ModpackUpdate>();

  get installedProjectIds(): ReadonlySet<string> {
    return this.#installedProjectIds;
  }

  /** Makes the instance the one on screen. */
  async loadManifest(_instanceId: string): Promise<void> {}

  /** Looks for updates of the instance's content, however recently that was done. */
  async invalidateAndRefresh(_instanceId: string): Promise<void> {}

  /** Looks for a newer version of the instance's modpack, unless that was done a moment ago. */
  async warmModpackUpdate(_instanceId: string): Promise<void> {}

  /** Reads the instance's content from disk again. Answers whether all of it worked. */
  async reloadInstanceContent(_instanceId: string): Promise<boolean> {
    return true;
  }
}

export const contentStore = new ContentStore();
