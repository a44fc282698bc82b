import { getAccountManager } from '../core/registry.ts';
import { appSettings, onSettingsChanged } from '../core/settings.ts';
import { getFriendsService } from './friends/friends-service.ts';
import { getPresenceHeartbeat } from './friends/presence-heartbeat.ts';
import { registerFriendsRequests } from './friends/requests.ts';
// Hands its factory to the registry.
import './signin/account-manager.ts';
import { registerAuthRequests } from './signin/requests.ts';

/** Called once at start-up, before the accounts are read. */
export function registerAccountIpc(): void {
  const accounts = getAccountManager();
  const friends = getFriendsService();
  const heartbeat = getPresenceHeartbeat();
  registerAuthRequests(accounts);
  registerFriendsRequests({
    accounts,
    friends,
    heartbeat,
    isFriendsListDisabled: () => appSettings.disableFriendsList,
  });
  onSettingsChanged((changes) => {
    if ('disableFriendsList' in changes) heartbeat.refreshFromState();
  });
}
