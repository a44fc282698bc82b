import {
  loadHideDefaultInstances,
  saveHideDefaultInstances,
} from '../../base/preferences/storage-keys.ts';

class LibraryPrefsStore {
  #hideDefaultInstances = $state(loadHideDefaultInstances());

  /** Lists leave out the latest release and the latest snapshot. */
  get hideDefaultInstances(): boolean {
    return this.#hideDefaultInstances;
  }

  setHideDefaultInstances(hide: boolean): void {
    this.#hideDefaultInstances = hide;
    saveHideDefaultInstances(hide);
  }
}

export const libraryPrefsStore = new LibraryPrefsStore();
