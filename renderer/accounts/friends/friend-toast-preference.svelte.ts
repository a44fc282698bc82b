import { writeFlag } from '../../base/preferences/local-storage.ts';

const KEY = 'friendOnlineToasts';

class FriendToastPreference {
  #onlineToasts = $state(localStorage.getItem(KEY) !== 'false');

  /** The player wants to hear of friends who come online. */
  get onlineToasts(): boolean {
    return this.#onlineToasts;
  }

  setOnlineToasts(wanted: boolean): void {
    this.#onlineToasts = wanted;
    writeFlag(KEY, wanted);
  }
}

export const friendToastPreference = new FriendToastPreference();
