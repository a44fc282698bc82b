import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { getPlatform } from '../platform/current.ts';
import { HIDDEN_ARGUMENT } from './command-line.ts';
import { appSettings } from './settings.ts';

const log = createLogger('Settings');

/** Under this name earlier versions registered themselves with Windows. */
const LEGACY_LOGIN_ITEM = 'Tarnwick Launcher';

/** Brings the system's login item in line with the settings. */
export function applyLoginItem(): void {
  const { autoLaunch, autoLaunchMinimized } = appSettings;
  const args = autoLaunch && autoLaunchMinimized ? [HIDDEN_ARGUMENT] : [];
  const { app } = getPlatform();
  app.setLoginItem({ openAtLogin: autoLaunch, args });
  if (platformInfo.isWindows) app.removeLoginItem(LEGACY_LOGIN_ITEM);
}

/**
 * Corrects the login item, such as after the program's folder was moved. A missing one is only made
 * anew on Windows, where updates and clean-up tools lose it; elsewhere the player has removed it.
 */
export function syncLoginItemAtStartup(): void {
  const { app } = getPlatform();
  if (platformInfo.isWindows) app.removeLoginItem(LEGACY_LOGIN_ITEM);
  if (!appSettings.autoLaunch) return;
  const { openAtLogin, args, startsOther } = app.getLoginItem();
  if (!openAtLogin && !platformInfo.isWindows) return;
  const isHidden = args.includes(HIDDEN_ARGUMENT);
  if (openAtLogin && !startsOther && isHidden === appSettings.autoLaunchMinimized) return;
  log.info('Login item out of sync with settings, rewriting it');
  applyLoginItem();
}
