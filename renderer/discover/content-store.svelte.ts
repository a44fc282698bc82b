/** What the content platforms offer, and what the instance on screen has of it. */
class ContentStore {
  #installedProjectIds = $state.raw<ReadonlySet<string>>(new Set());

  get installedProjectIds(): ReadonlySet<string> {
    return this.#installedProjectIds;
  }

  /** Makes the instance the one on screen. */
  async loadManifest(_instanceId: string): Promise<void> {}

  /** Looks for updates of the instance's content, however recently that was done. */
  async invalidateAndRefresh(_instanceId: string): Promise<void> {}
}

export const contentStore = new ContentStore();
