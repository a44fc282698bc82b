/*
 * Connects the account services with the bridge at start-up. It fetches the shared services and
 * hands them to the functions that register the sign-in, friends and skin requests. It also links
 * two events: an account update has the active skin checked, and a change of the friends setting
 * starts or stops the heartbeat.
 */
import { appSettings, onSettingsChanged } from '../core/settings.ts';
import { getFriendsService } from './friends/friends-service.ts';
import { getPresenceHeartbeat } from './friends/presence-heartbeat.ts';
import { registerFriendsRequests } from './friends/requests.ts';
import { getAccountManager } from './signin/account-manager.ts';
import { registerAuthRequests } from './signin/requests.ts';
import { getAppearanceService } from './skins/appearance-service.ts';
import { registerSkinRequests } from './skins/requests.ts';
import { getSkinCache } from './skins/skin-cache.ts';
import { getSkinPresetStore } from './skins/skin-preset-store.ts';

/** Called once at start-up, before the accounts are read. */
export function registerAccountRequests(): void {
  const accounts = getAccountManager();
  const friends = getFriendsService();
  const heartbeat = getPresenceHeartbeat();
  const skins = getSkinCache();
  registerAuthRequests(accounts);
  registerFriendsRequests({
    accounts,
    friends,
    heartbeat,
    // A function, so that each request sees the setting as it is at that moment.
    isFriendsListDisabled: () => appSettings.disableFriendsList,
  });
  registerSkinRequests({
    accounts,
    skins,
    appearance: getAppearanceService(),
    presets: getSkinPresetStore(),
  });
  accounts.onUpdate((active) => {
    if (active) void skins.revalidateActiveSkin(active.uuid, active.type);
  });
  onSettingsChanged((changes) => {
    // The heartbeat itself listens only to account updates. Without this call, switching the
    // friends list on would start nothing until the next one.
    if ('disableFriendsList' in changes) heartbeat.refreshFromState();
  });
}
