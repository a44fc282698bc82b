/*
 * Sends settings requests through the bridge as a page would, and checks the answers and the
 * effects on the login item, the Discord presence and the listeners. A recording platform stands
 * in for the real one, so the login item can be read back. Platform and page are made anew before
 * each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Api } from '../../bridge/api.ts';
import { openPage } from '../../tests/page.ts';
import { RecordingPlatform } from '../platform/recording.ts';
import { provideDiscordPresence } from './registry.ts';
import { registerSettingsRequests } from './settings-requests.ts';
import { appSettings, onSettingsChanged } from './settings.ts';

let platform: RecordingPlatform;
let api: Api;

beforeEach(() => {
  platform = new RecordingPlatform();
  api = openPage(platform);
  registerSettingsRequests();
});

test('a page reads what it set', async () => {
  await api.settings.set({ curseforgeApiKey: 'my-key', minimizeToTray: false });
  expect(await api.settings.get('curseforgeApiKey')).toBe('my-key');
  expect(await api.settings.getAll()).toMatchObject({
    curseforgeApiKey: 'my-key',
    minimizeToTray: false,
  });
});

test('as a Flatpak offline accounts are off, whatever is stored', async () => {
  vi.stubEnv('FLATPAK_ID', 'app.tarnwick');
  await api.settings.set({ disableOfflineAccounts: false });
  expect(await api.settings.get('disableOfflineAccounts')).toBe(true);
  expect((await api.settings.getAll()).disableOfflineAccounts).toBe(true);
  // The override applies to what pages read; the live record keeps the user's false.
  expect(appSettings.disableOfflineAccounts).toBe(false);
  vi.unstubAllEnvs();
});

test('the login item follows the settings', async () => {
  await api.settings.set({ autoLaunchMinimized: true });
  // Starting minimized means nothing without starting at login, so no argument is set yet. It
  // takes effect once `autoLaunch` follows.
  expect(platform.app.loginItem).toEqual({ openAtLogin: false, args: [] });
  await api.settings.set({ autoLaunch: true });
  expect(platform.app.loginItem).toEqual({ openAtLogin: true, args: ['--hidden'] });
  expect(await api.settings.getAutoLaunch()).toBe(true);
});

test('whoever follows a change hears of it, also when another one fails', async () => {
  const heard: unknown[] = [];
  const stop = onSettingsChanged((change) => heard.push(change));
  provideDiscordPresence(() => ({
    reload() {
      heard.push('reload');
      throw new Error('no Discord');
    },
  }));
  await api.settings.set({ disableDiscordRpc: true });
  stop();
  // The reload runs first and throws, yet the listener still hears the change, because the error
  // is logged and announcing comes last.
  expect(heard).toEqual(['reload', { disableDiscordRpc: true }]);
});
