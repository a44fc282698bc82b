import { friendsStore } from '../../accounts/friends/friends-store.svelte.ts';
import { presenceStore } from '../../accounts/friends/presence-store.svelte.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { featureToggleStore } from '../../base/features/feature-toggle-store.svelte.ts';

/** The way to the friends, which both layouts show under the same conditions. */
export const friendsEntry = {
  /** Offline accounts have no friends. */
  get isShown(): boolean {
    return !featureToggleStore.disableFriendsList && authStore.activeAccount?.type === 'microsoft';
  },

  get onlineCount(): number {
    return friendsStore.visibleFriends.filter(({ profileId }) => presenceStore.isOnline(profileId))
      .length;
  },
};
