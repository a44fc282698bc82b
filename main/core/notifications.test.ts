import { beforeEach, expect, test } from 'vitest';
import type { Api } from '../../bridge/api.ts';
import type { AppSettings } from '../../bridge/records/settings.ts';
import type { NotificationEvent, ThemeSource } from '../../bridge/records/window.ts';
import { openPage } from '../../tests/page.ts';
import { RecordingPlatform } from '../platform/recording.ts';
import { registerNotificationRequests } from './notifications.ts';
import { appSettings } from './settings.ts';
import { registerThemeRequests } from './theme.ts';
import { setMainWindow } from './windows/main-window.ts';

const defaults = structuredClone({ ...appSettings });
let platform: RecordingPlatform;
let api: Api;

beforeEach(() => {
  Object.assign(appSettings, defaults);
  platform = new RecordingPlatform();
  api = openPage(platform);
  registerNotificationRequests();
  registerThemeRequests();
  setMainWindow(platform.windows.made[0]!);
});

test('a click on a notice brings the window forward', async () => {
  appSettings.notificationSound = false;
  api.notifications.show({ event: 'download-complete', title: 'Done' });
  const [notice] = platform.shell.notices;
  expect(notice).toMatchObject({ title: 'Done', body: '', silent: true });
  notice!.onClick!();
  expect(platform.windows.made[0]!.isFocused).toBe(true);

  api.notifications.show({ event: 'download-complete', title: 'While the player looks' });
  expect(platform.shell.notices).toHaveLength(1);
  expect(await api.notifications.isSupported()).toBe(true);
});

const refusals: [NotificationEvent, Partial<AppSettings>][] = [
  ['download-complete', { notificationsEnabled: false }],
  ['game-crashed', { notifyInstallFailed: false }],
  ['game-snapshot', {}],
  ['toString' as NotificationEvent, {}],
];

test.each(refusals)('%s is not shown with %j', (event, settings) => {
  Object.assign(appSettings, settings);
  api.notifications.show({ event, title: 'Unwanted' });
  expect(platform.shell.notices).toEqual([]);
});

test('only known theme sources reach the windows', async () => {
  await api.theme.setSource('dark');
  await api.theme.setSource('LIGHT' as ThemeSource);
  expect(platform.windows.themeSource).toBe('dark');
});
