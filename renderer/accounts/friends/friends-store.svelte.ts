import type { FriendEntry } from '../../../bridge/records/friends.ts';

/** The friends of the active account. */
class FriendsStore {
  #visibleFriends = $state.raw<readonly FriendEntry[]>([]);

  /** Without those that the user blocked. */
  get visibleFriends(): readonly FriendEntry[] {
    return this.#visibleFriends;
  }

  init(): void {}

  cleanup(): void {}
}

export const friendsStore = new FriendsStore();
