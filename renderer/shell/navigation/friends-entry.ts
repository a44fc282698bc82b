import { friendsStore } from '../../accounts/friends/friends-store.svelte.ts';
import { presenceStore } from '../../accounts/friends/presence-store.svelte.ts';

/** The way to the friends, which both layouts show under the same conditions. */
export const friendsEntry = {
  get isShown(): boolean {
    return friendsStore.isAvailable;
  },

  get onlineCount(): number {
    return friendsStore.visibleFriends.filter(({ profileId }) => presenceStore.isOnline(profileId))
      .length;
  },
};
