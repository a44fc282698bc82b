import { friendsStore } from '../../accounts/friends/friends-store.svelte.ts';
import { presenceStore } from '../../accounts/friends/presence-store.svelte.ts';

/** The state of the friends button, which is the same in both layouts. */
export const friendsEntry = {
  get isShown(): boolean {
    return friendsStore.isAvailable;
  },

  get onlineCount(): number {
    return friendsStore.visibleFriends.filter(({ profileId }) => presenceStore.isOnline(profileId))
      .length;
  },
};
