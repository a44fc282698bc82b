/*
 * Lets pages read and change the settings. Reads get a fresh copy with the Flatpak rule applied. A
 * change goes to the store first, then to the login item and the Discord presence if their keys
 * are in it, and to the listeners last, so these run after the effects were tried.
 */
import { API } from '../../bridge/api.ts';
import type { AppSettings, SettingsChange } from '../../bridge/records/settings.ts';
import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { getPlatform } from '../platform/current.ts';
import { broadcastToWindows, serve } from './bridge.ts';
import { applyLoginItem } from './login-item.ts';
import { getDiscordPresence } from './registry.ts';
import { appSettings, areOfflineAccountsDisabled, settingsStore } from './settings.ts';

const log = createLogger('Settings');

export function registerSettingsRequests(): void {
  serve(API.settings, {
    getAll: pageSettings,
    get: async (key) => pageSettings()[key],
    set: changeSettings,
    getAutoLaunch: () => getPlatform().app.getLoginItem().openAtLogin,
  });
}

/** In a Flatpak, pages see offline accounts as disabled, but the user's own choice stays stored. */
function pageSettings(): AppSettings {
  return { ...appSettings, disableOfflineAccounts: areOfflineAccountsDisabled() };
}

function changeSettings(change: SettingsChange): void {
  // A failed save doesn't fail the request: the change holds in memory and the store tries again
  // later, so the windows are just told.
  if (!settingsStore.change(change)) broadcastToWindows('settings:unsaved', {});
  // `in` asks whether the key was sent, not for its value: switching to false must be applied too.
  if ('autoLaunch' in change || 'autoLaunchMinimized' in change) {
    attempt('Failed to change the login item:', applyLoginItem);
  }
  if ('disableDiscordRpc' in change) {
    attempt('Failed to reload the Discord presence:', () => getDiscordPresence().reload());
  }
  settingsStore.announce(change);
}

/** Logs an error instead of failing the request: the settings have already changed. */
function attempt(failure: string, run: () => void): void {
  try {
    run();
  } catch (error) {
    log.warn(failure, errorMessage(error));
  }
}
