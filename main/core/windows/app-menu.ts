/*
 * Builds the macOS application menu and runs the update check behind one of its items. The item
 * calls a synchronous wrapper that starts the asynchronous check and logs a rejection. The check
 * either explains that updates are disabled, or brings the main window forward, asks the update
 * manager and turns the resulting phase into a dialog.
 */
import { createLogger } from '../../base/log.ts';
import { getPlatform } from '../../platform/current.ts';
import { getUpdateManager } from '../updater/updater-service.ts';
import { VERSION } from '../version.ts';
import { focusMainWindow } from './main-window.ts';

const log = createLogger('Windows/Menu');

export function buildMacAppMenu(): void {
  const check = (): void => {
    // The menu item gets no promise back, so a rejection has to be caught here or it would go
    // unhandled.
    checkForUpdatesFromMenu().catch((error: unknown) =>
      log.warn('Menu update check failed:', error),
    );
  };
  getPlatform().shell.setAppMenu([
    {
      label: 'Tarnwick',
      items: [
        { role: 'about' },
        { label: 'Check for Updates', run: check },
        'separator',
        { role: 'services' },
        'separator',
        { role: 'hide' },
        { role: 'hideOthers' },
        { role: 'unhide' },
        'separator',
        { role: 'quit' },
      ],
    },
    { label: 'Edit', items: [{ role: 'editMenu' }] },
    { label: 'View', items: [{ role: 'togglefullscreen' }] },
    { label: 'Window', items: [{ role: 'windowMenu' }] },
  ]);
}

async function checkForUpdatesFromMenu(): Promise<void> {
  const { dialogs } = getPlatform();
  const updater = getUpdateManager();
  if (updater.isDisabled) {
    await dialogs.message({
      type: 'info',
      title: 'Updates unavailable',
      message: 'Updates are disabled for development builds.',
      buttons: ['OK'],
    });
    return;
  }
  // This comes after the disabled case, which shows its dialog without touching the main window.
  // If there is no main window, nothing is focused and the check still runs.
  focusMainWindow();
  const status = await updater.checkNow();
  // Only these two phases lead to a dialog. For any other phase the function ends silently.
  if (status.phase === 'up-to-date') {
    await dialogs.message({
      type: 'info',
      title: "You're up to date",
      message: `Tarnwick ${VERSION} is the newest version available.`,
      buttons: ['OK'],
    });
  } else if (status.phase === 'error') {
    await dialogs.message({
      type: 'warning',
      title: 'Update check failed',
      message: "Couldn't check for updates.",
      detail:
        status.errorKind === 'network'
          ? 'Check your internet connection and try again.'
          : 'Something went wrong. Please try again later.',
      buttons: ['OK'],
    });
  }
}
