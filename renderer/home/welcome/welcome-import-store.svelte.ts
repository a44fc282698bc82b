/** Whether the first start offers to take over the data of earlier versions. */
class WelcomeImportStore {
  #resolved = $state(true);
  #shouldShow = $state(false);

  /** The question is settled: the start may go on. */
  get resolved(): boolean {
    return this.#resolved;
  }

  get shouldShow(): boolean {
    return this.#shouldShow;
  }

  async initialize(): Promise<void> {}
}

export const welcomeImportStore = new WelcomeImportStore();
