import {
  loadHideDefaultInstances,
  saveHideDefaultInstances,
} from '../../base/preferences/storage-keys.ts';

class LibraryPrefsStore {
  #hideDefaultInstances = $state(loadHideDefaultInstances());

  /** Whether lists leave out the default instances "latest release" and "latest snapshot". */
  get hideDefaultInstances(): boolean {
    return this.#hideDefaultInstances;
  }

  setHideDefaultInstances(hide: boolean): void {
    this.#hideDefaultInstances = hide;
    saveHideDefaultInstances(hide);
  }
}

export const libraryPrefsStore = new LibraryPrefsStore();
