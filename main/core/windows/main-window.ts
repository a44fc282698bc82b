import path from 'node:path';
import { createLogger } from '../../base/log.ts';
import { getPlatform } from '../../platform/current.ts';
import type { PlatformWindow } from '../../platform/platform.ts';
import { HIDDEN_ARGUMENT, UNWATCHED_ARGUMENT } from '../command-line.ts';
import { isWritingInstances } from '../idle-checks.ts';
import { PAGES_DIR, WINDOW_STATE_FILE } from '../paths.ts';
import { isQuitting } from '../quitting.ts';
import { getGames } from '../registry.ts';
import { whenIdle } from '../restart.ts';
import { appSettings } from '../settings.ts';
import { getUpdateManager } from '../updater/updater-service.ts';
import { bringForward, isAnyWindowVisible } from './any-window.ts';
import { hasTray } from './tray.ts';
import { WindowStateKeeper } from './window-state.ts';

const log = createLogger('Windows/Main');

export const BACKGROUND_COLOR = '#18181b';

const WIDTH = 1280;
const HEIGHT = 720;

let mainWindow: PlatformWindow | undefined;
let mainPage = 0;

export function createMainWindow(): PlatformWindow {
  log.info('Creating main window');
  const { screen, windows } = getPlatform();
  const keeper = new WindowStateKeeper({
    file: WINDOW_STATE_FILE,
    screens: screen,
    width: WIDTH,
    height: HEIGHT,
  });
  const window = windows.create({
    page: 'main.html',
    width: keeper.width,
    height: keeper.height,
    ...(keeper.x !== undefined && keeper.y !== undefined ? { x: keeper.x, y: keeper.y } : {}),
    minWidth: WIDTH,
    minHeight: HEIGHT,
    backgroundColor: BACKGROUND_COLOR,
  });
  log.info('Loading renderer from file:', path.join(PAGES_DIR, 'main.html'));
  keeper.manage(window);
  setMainWindow(window);

  window.on('closeRequested', (event) => {
    if (isQuitting()) return;
    // Without a tray icon nothing could bring a hidden window back.
    if (appSettings.minimizeToTray && hasTray()) {
      event.prevent();
      window.hide();
    } else if (getGames().closeAfterLastGame(window)) {
      // The window is only hidden. The program ends once no game is running.
      event.prevent();
    } else if (isWritingInstances()) {
      event.prevent();
      window.hide();
      whenIdle(quitUnseen);
    }
  });

  const { autoLaunch, autoLaunchMinimized } = appSettings;
  const isUnwatched = process.argv.includes(UNWATCHED_ARGUMENT);
  // After a restart, a hidden window stays hidden. At login, the current settings decide.
  const mayHide = isUnwatched || (autoLaunch && autoLaunchMinimized);
  const isUnattended = getUpdateManager().consumeUnattendedRelaunch();
  if (mayHide && process.argv.includes(HIDDEN_ARGUMENT)) {
    log.info('Main window ready, staying in tray (start minimized)');
  } else {
    window.on('ready', () => log.info('Main window ready to show'));
    // A restart that nobody asked for must not get in the player's way.
    window.show({ focus: !isUnattended });
    // Many systems focus a new window even with `focus: false`.
    if (isUnattended && isUnwatched) window.minimize();
  }
  return window;
}

/** Ends the program. If it still writes into instances, it hides its windows and ends later. */
export function quitOnceWritten(): void {
  const { app, windows } = getPlatform();
  if (!isWritingInstances()) return app.quit();
  for (const window of windows.list()) window.hide();
  whenIdle(quitUnseen);
}

/** Ends the program, unless the player has opened a window again meanwhile. */
export function quitUnseen(): void {
  if (!isAnyWindowVisible()) getPlatform().app.quit();
}

/** Remembers the main window until it is closed or replaced. */
export function setMainWindow(window: PlatformWindow): void {
  mainWindow = window;
  window.on('pageLost', () => mainPage++);
  window.on('closed', () => {
    if (mainWindow === window) mainWindow = undefined;
  });
}

export function showMainWindow(): void {
  if (!mainWindow) createMainWindow();
  focusMainWindow();
}

export function showMainWindowMinimized(): void {
  mainWindow?.show({ focus: false });
  mainWindow?.minimize();
}

export function focusMainWindow(): void {
  if (mainWindow) bringForward(mainWindow);
}

export function isMainWindowFocused(): boolean {
  return (
    mainWindow !== undefined &&
    mainWindow.isVisible &&
    !mainWindow.isMinimized &&
    mainWindow.isFocused
  );
}

/** Whether a window is the main one, not a game's console, and its page runs. */
export function isMainWindowAwake(window = mainWindow): boolean {
  return window !== undefined && window === mainWindow && window.isAwake;
}

/** Returns a number that changes whenever the main window's page is closed or crashes. */
export function getMainPage(): number {
  return mainPage;
}

/** Shows progress from 0 to 1 on every window's taskbar button; -1 removes it. */
export function setTaskbarProgress(fraction: number): void {
  for (const window of getPlatform().windows.list()) window.setProgress(fraction);
}
