/*
 * Answers the friends requests that windows send over the bridge. What may reach the friends
 * service first passes a check that a Microsoft account is active and the friends list is on;
 * otherwise the answer is FORBIDDEN and the service isn't called. Requests whose data other
 * windows show as well also broadcast a new result, while the caller gets the result in any case.
 */
import { API } from '../../../bridge/api.ts';
import type { Events } from '../../../bridge/events.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { broadcastToWindows, serve } from '../../core/bridge.ts';
import type { AccountManager } from '../signin/account-manager.ts';
import type { FriendsService } from './friends-service.ts';
import type { PresenceHeartbeat } from './presence-heartbeat.ts';

export interface FriendsRequestOptions {
  accounts: AccountManager;
  friends: FriendsService;
  heartbeat: PresenceHeartbeat;
  isFriendsListDisabled: () => boolean;
}

export function registerFriendsRequests(options: FriendsRequestOptions): void {
  const { accounts, friends, heartbeat, isFriendsListDisabled } = options;

  const activeId = (): string | undefined =>
    isFriendsListDisabled() ? undefined : accounts.getActiveMicrosoftAccount()?.id;

  const whenEnabled = async <T>(ask: () => Promise<ServiceResult<T>>): Promise<ServiceResult<T>> =>
    activeId() ? ask() : { code: 'FORBIDDEN' };

  /** Tells every window of new data, unless another account is active by the time it arrives. */
  const andTell = async <K extends keyof Events>(
    channel: K,
    ask: () => Promise<ServiceResult<Events[K]>>,
  ): Promise<ServiceResult<Events[K]>> => {
    // Taken before the request and compared after it. Otherwise a list that was asked for under
    // one account could show up as the friends of the next.
    const askedFor = activeId();
    const result = await whenEnabled(ask);
    // An unchanged or empty answer is news to nobody, so only the caller gets it.
    const isNew = result.code === 'SUCCESS' && !result.notModified && result.data !== undefined;
    if (isNew && activeId() === askedFor) broadcastToWindows(channel, result.data as Events[K]);
    return result;
  };

  serve(API.friends, {
    list: (refresh) => andTell('friends:updated', () => friends.getFriends(refresh)),
    // The cache is withheld as well while the friends list is off. There is no result object here,
    // so null stands for "nothing".
    cached: () => (activeId() ? friends.getCachedFriends() : null),
    mutate: (mutation) => andTell('friends:updated', () => friends.mutateFriend(mutation)),
    presence: () =>
      andTell('friends:presence-updated', async () =>
        // "ONLINE" must not replace what a running game says about the player.
        (await heartbeat.anyRunningGameHandlesPresence())
          ? friends.getCachedPresence()
          : friends.postPresence('ONLINE'),
      ),
    blocklist: (refresh) => whenEnabled(() => friends.getBlocklist(refresh)),
    setPanelOpen: () => {
      // Posts nothing itself. The heartbeat's next tick may then post before its minute is over,
      // unless a wait is in force.
      if (activeId()) heartbeat.markDirty();
    },
    getAttributes: (refresh) => whenEnabled(() => friends.getPlayerAttributes(refresh)),
    setAttributes: (changes) =>
      andTell('friends:attributes-updated', () => friends.setFriendsPreferences(changes)),
  });
}
