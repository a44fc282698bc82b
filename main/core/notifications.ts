import { API } from '../../bridge/api.ts';
import type { AppSettings } from '../../bridge/records/settings.ts';
import type { NotificationEvent, NotificationRequest } from '../../bridge/records/window.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { getPlatform } from '../platform/current.ts';
import { serve, serveWindow } from './bridge.ts';
import { APP_ICON_FILE } from './paths.ts';
import { appSettings } from './settings.ts';
import { focusMainWindow, isMainWindowFocused, isMainWindowAwake } from './windows/main-window.ts';

const log = createLogger('Notifications');

const NOTIFICATION_SETTING_KEYS: Record<NotificationEvent, keyof AppSettings> = {
  'download-complete': 'notifyDownloadComplete',
  'install-failed': 'notifyInstallFailed',
  'game-crashed': 'notifyInstallFailed',
  'friend-activity': 'notifyFriendActivity',
  'game-release': 'notifyGameRelease',
  'game-snapshot': 'notifyGameSnapshot',
};

export function registerNotificationRequests(): void {
  const toldUnseen = new Set<string>();
  serve(API.notifications, { isSupported: () => getPlatform().shell.canNotify });
  serveWindow(API.notifications, {
    show: (window, notice) => {
      // A player who was notified of a crash while the main window was hidden isn't notified again.
      if (notice.event === 'game-crashed') {
        const isAwake = isMainWindowAwake(window);
        if (isAwake && toldUnseen.delete(notice.title)) return;
        if (!isAwake) toldUnseen.add(notice.title);
      }
      showNotification(notice);
    },
  });
}

/** Shows a desktop notification if the user wants it and isn't looking at the window anyway. */
function showNotification({ event, title, body = '' }: NotificationRequest): void {
  const { shell } = getPlatform();
  const setting = Object.hasOwn(NOTIFICATION_SETTING_KEYS, event)
    ? NOTIFICATION_SETTING_KEYS[event]
    : undefined;
  const isWanted = appSettings.notificationsEnabled && setting && appSettings[setting];
  if (!shell.canNotify || !isWanted || isMainWindowFocused()) return;
  try {
    shell.notify({
      title,
      body,
      silent: !appSettings.notificationSound,
      // macOS shows the program's own icon.
      ...(platformInfo.isMacOS ? {} : { icon: APP_ICON_FILE }),
      onClick: focusMainWindow,
    });
  } catch (error) {
    log.warn(`Failed to show ${event} notification:`, error);
  }
}
