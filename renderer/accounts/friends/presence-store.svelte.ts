/*
 * Holds the last known presence of each friend by profile id and tells the player what changed
 * since the previous list. A refresh compares the new list with the stored entries first and
 * replaces them afterwards. The first list after a start or a reset only fills the store, without
 * a toast. The sorting at the end reads the same shared store, so its order follows the latest
 * refresh.
 */
import { SvelteMap } from 'svelte/reactivity';
import type { FriendEntry, PresenceEntry } from '../../../bridge/records/friends.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';
import { answerOf } from '../service-answer.ts';
import { announce } from './announce.ts';
import { friendToastPreference } from './friend-toast-preference.svelte.ts';

type NameOf = (profileId: string) => string | undefined;

/** What the friends are doing. */
class PresenceStore {
  readonly #entries = new SvelteMap<string, PresenceEntry>();
  /** Friends whose invitation was in an earlier list: it isn't announced again. */
  readonly #seenInvites = new Set<string>();
  /** The first list has come: from now on, the player is told of changes. */
  #hasSnapshot = false;
  /**
   * Lets a refresh that is still waiting notice that a reset came in between.
   */
  #resets = 0;

  /** After a failure, the last known list stays. */
  async refresh(nameOf: NameOf): Promise<void> {
    const resets = this.#resets;
    const { data } = await answerOf(api.friends.presence());
    // An answer asked for before a reset is dropped, else it would fill the emptied store again
    // and count as the first list.
    if (resets !== this.#resets || !data) return;
    const list = data.presence ?? [];
    // Both announcements must come before the entries change: `#announceArrivals` finds out who
    // was offline by asking the old entries.
    this.#announceInvites(list, nameOf);
    this.#announceArrivals(list, nameOf);
    const present = new Set(list.map(({ profileId }) => profileId));
    // A friend who is missing from the new list loses the entry and so counts as offline; coming
    // back is then an arrival.
    for (const profileId of this.#entries.keys()) {
      if (!present.has(profileId)) this.#entries.delete(profileId);
    }
    for (const entry of list) this.#entries.set(entry.profileId, entry);
    this.#hasSnapshot = true;
  }

  get(profileId: string): PresenceEntry | undefined {
    return this.#entries.get(profileId);
  }

  isOnline(profileId: string): boolean {
    return isOnline(this.get(profileId));
  }

  isPlaying(profileId: string): boolean {
    return this.get(profileId)?.status.startsWith('PLAYING_') ?? false;
  }

  reset(): void {
    this.#resets++;
    this.#entries.clear();
    this.#seenInvites.clear();
    this.#hasSnapshot = false;
  }

  #announceInvites(list: readonly PresenceEntry[], nameOf: NameOf): void {
    for (const { profileId, joinInfo } of list) {
      if (joinInfo?.invited !== true || this.#seenInvites.has(profileId)) continue;
      // Noted even while the first list is handled, so an invitation that was already waiting then
      // stays silent later too.
      this.#seenInvites.add(profileId);
      if (!this.#hasSnapshot) continue;
      const name = nameOf(profileId) ?? profileId;
      announce('gamepad-2', profileId, m.toast_game_invite({ name }));
    }
  }

  #announceArrivals(list: readonly PresenceEntry[], nameOf: NameOf): void {
    // With the toasts switched off, `refresh` still stores the list, so arrivals missed meanwhile
    // aren't announced later.
    if (!this.#hasSnapshot || !friendToastPreference.onlineToasts) return;
    for (const entry of list) {
      const { profileId } = entry;
      if (!isOnline(entry) || this.isOnline(profileId)) continue;
      const name = nameOf(profileId) ?? profileId;
      announce('user-round', profileId, m.toast_friend_online({ name }));
    }
  }
}

function isOnline(entry: PresenceEntry | undefined): boolean {
  return entry !== undefined && entry.status !== 'OFFLINE';
}

export const presenceStore = new PresenceStore();

/** Friends who play come first, then those who are online. Each group is sorted by name. */
export function sortFriends(friends: readonly FriendEntry[]): FriendEntry[] {
  const rankOf = ({ profileId }: FriendEntry): number => {
    if (presenceStore.isPlaying(profileId)) return 0;
    return presenceStore.isOnline(profileId) ? 1 : 2;
  };
  // Example: a player (0) against someone online (1) gives -1 and comes first. Equal ranks give 0,
  // which lets the names decide. `toSorted` leaves the given list untouched.
  return friends.toSorted((a, b) => rankOf(a) - rankOf(b) || a.name.localeCompare(b.name));
}
