/** Runs one action of a screen at a time; what is pressed meanwhile does nothing. */
export class OneAtATime {
  #busy = $state(false);

  get busy(): boolean {
    return this.#busy;
  }

  /** Logs a failure and doesn't throw it: screens get the updater's errors from `UpdaterStore`. */
  readonly run = async (action: () => Promise<unknown>): Promise<void> => {
    if (this.#busy) return;
    this.#busy = true;
    try {
      await action();
    } catch (error) {
      console.error('The updater refused:', error);
    } finally {
      this.#busy = false;
    }
  };
}
