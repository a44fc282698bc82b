import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { UpdaterPhase } from '../bridge/records/updater.ts';
import { getFriendsService } from './accounts/friends/friends-service.ts';
import { getAccountManager } from './accounts/signin/account-manager.ts';
import { createLogger } from './base/log.ts';
import { openNetwork } from './base/network/net-fetch.ts';
import { findProxySettings } from './base/network/proxy-settings.ts';
import { trustSystemCertificates } from './base/network/system-certificates.ts';
import { platformInfo } from './base/platform-info.ts';
import { handleImageScheme } from './content/icons/image-scheme.ts';
import { startAnalytics } from './core/analytics/analytics.ts';
import { HIDDEN_ARGUMENT, parseLaunchInstanceArg } from './core/command-line.ts';
import { runDataDirStartup } from './core/data-dir/startup.ts';
import { logStartupDiagnostics } from './core/diagnostics.ts';
import { APP_USER_MODEL_ID, isServiceAddress, secureDnsResolvers } from './core/endpoints.ts';
import { wouldRestartBreakOff } from './core/idle-checks.ts';
import { syncLoginItemAtStartup } from './core/login-item.ts';
import { runMigrations } from './core/migrations.ts';
import { PAGES_DIR, PROGRAM_DIR } from './core/paths.ts';
import { setQuitting } from './core/quitting.ts';
import { requestHeadersFor } from './core/request-headers.ts';
import { isRestarting, whenIdle } from './core/restart.ts';
import { appSettings } from './core/settings.ts';
import { failStart, runSteps, type Step } from './core/steps.ts';
import { isOlder } from './core/updater/channels.ts';
import {
  getUpdateManager,
  pauseTrialInTray,
  startTrial,
  startUpdater,
} from './core/updater/updater-service.ts';
import { VERSION } from './core/version.ts';
import { hasFailedToShow, isAnyWindowVisible } from './core/windows/any-window.ts';
import { buildMacAppMenu } from './core/windows/app-menu.ts';
import {
  createMainWindow,
  quitOnceWritten,
  quitUnseen,
  showMainWindow,
  showMainWindowMinimized,
} from './core/windows/main-window.ts';
import { TrayManager } from './core/windows/tray.ts';
import { tellWhileHidden } from './core/windows/unseen-page.ts';
import {
  isVersionManaged,
  markVersionManaged,
  versionJsonPath,
} from './gamefiles/versions/version-folders.ts';
import { getCrashWatcher } from './instances/crash/crash-reports.ts';
import { getDiscordPresence } from './instances/discord/discord-presence.ts';
import { handleScreenshotScheme } from './instances/files/screenshot-scheme.ts';
import { getScreenshotWatcher } from './instances/files/screenshot-watcher.ts';
import { logGraphicsCards } from './instances/launch/dedicated-gpu.ts';
import { autoLaunchInstance, type LaunchSource } from './instances/launch/auto-launch.ts';
import { getGameRunner } from './instances/launch/game-runner.ts';
import { startQuickplay } from './instances/quickplay/quickplay-manager.ts';
import { getInstanceManager } from './instances/records/instance-manager.ts';
import { getPlatform } from './platform/current.ts';
import { Installation } from './platform/installation.ts';
import { registerRequests } from './requests.ts';

const log = createLogger('Startup');

/** The phases of the updater in which a release may still arrive. */
const UNSETTLED: UpdaterPhase[] = ['checking', 'available', 'downloading'];
const LOOK_AGAIN_MS = 100;

/** The steps of the start once windows can exist. Each waits for the one before. */
const readySteps: Step[] = [
  { name: 'events of the program', run: listenToProgram },
  { name: 'network', run: connectNetwork },
  { name: 'description of the machine', run: () => void describeMachine() },
  { name: 'application id', run: () => getPlatform().app.setAppId(APP_USER_MODEL_ID) },
  // Reading a secret from a locked keyring would block the program until the user unlocks it.
  { name: 'keyring', run: () => getPlatform().secrets.unlock() },
  {
    name: 'trial of a new version',
    run: startTrial,
    onFailure: 'Failed to judge this version:',
  },
  {
    name: 'migrations',
    run: () => runMigrations({ versionJsonPath, isVersionManaged, markVersionManaged }),
  },
  { name: 'login item', run: syncLoginItemAtStartup },
  { name: 'requests of the windows', run: registerRequests },
  {
    name: 'games that still run',
    run: () => getGameRunner().takeOver(),
    onFailure: 'Failed to take over the running games:',
  },
  { name: 'analytics', run: startAnalytics },
  { name: 'pictures of the windows', run: handleSchemes },
  { name: 'updater', run: startUpdater },
  { name: 'menu', run: () => platformInfo.isMacOS && buildMacAppMenu() },
  { name: 'main window', run: createMainWindow },
  {
    name: 'data folder',
    run: runDataDirStartup,
    onFailure: 'Data directory migration failed unexpectedly:',
  },
  { name: 'notices of a hidden window', run: () => tellWhileHidden(hasFriends) },
  // Not waited for: some desktops take their time to show the tray icon.
  { name: 'tray', run: createTray },
  { name: 'Discord presence', run: () => getDiscordPresence().start() },
  {
    name: 'accounts',
    run: initializeAccounts,
    onFailure: 'Failed to initialize the account manager:',
  },
  { name: 'game named on the command line', run: (args) => launchNamed(args, 'cold-start') },
  { name: 'quick play', run: initializeQuickplay },
  {
    name: 'pause of the trial in the tray',
    run: pauseTrialInTray,
    onFailure: 'Failed to pause the trial of this version:',
  },
];

export async function start(args: string[]): Promise<void> {
  log.info('App ready, initializing...');
  log.info(`Locale: ${getPlatform().system.locale}`);
  try {
    await runSteps(readySteps, args);
  } catch (error) {
    // Nobody could use or end a program without a window, and it would keep later copies from starting.
    if (getPlatform().windows.list().length === 0) await failStart(error, installUpdate);
    throw error;
  }
  log.info('Initialization complete');
}

/**
 * Installs the newest version when this one can't show a window: the next start may then succeed.
 * Returns once that is done or impossible. If the network never answers, it takes a minute or two.
 */
export async function installUpdate(): Promise<void> {
  // If a version on trial fails, the one before starts at once, and updates itself if needed.
  if (Installation.of(PROGRAM_DIR)?.isOnTrial) return;
  // The start may have failed before it connected the network.
  connectNetwork();
  const manager = getUpdateManager();
  await manager.checkNow();
  while (UNSETTLED.includes(manager.getState().phase)) await sleep(LOOK_AGAIN_MS);
  // If a window has opened meanwhile, the update waits for the player, as always.
  if (hasFailedToShow()) manager.installOnQuit();
}

function connectNetwork(): void {
  openNetwork({
    headersFor: requestHeadersFor,
    mayAskInClear: isServiceAddress,
    findProxy: findProxySettings,
    certificates: trustSystemCertificates,
    ...(appSettings.secureDns && { secureDnsResolvers }),
  });
}

function createTray(): void {
  const actions = {
    show: showMainWindow,
    showMinimized: showMainWindowMinimized,
    quit: quitOnceWritten,
  };
  void new TrayManager(actions).create();
}

async function describeMachine(): Promise<void> {
  await logStartupDiagnostics();
  await logGraphicsCards();
}

/**
 * Called with the version and arguments of another copy that was started. If this copy ends, the
 * other one goes on in its place.
 */
export function receiveSecondCopy(
  [version, ...args]: string[],
  { isOnOtherDisplay } = { isOnOtherDisplay: false },
): void {
  const { app, windows } = getPlatform();
  const hasFailed = hasFailedToShow();
  if (hasFailed && !wouldRestartBreakOff()) {
    log.info('Second instance launched, giving way to it: this one can’t show a window');
    // The new copy may find a browser that the player has installed meanwhile.
    app.exitNow();
  }
  if (isOutdated(version) && mayGiveWay()) {
    log.info('Second instance launched, giving way to it: this one is outdated');
    app.quit();
    return;
  }
  if (isOnOtherDisplay && !isAnyWindowVisible() && mayGiveWay()) {
    // On a Steam Deck, the player sees only windows of programs that Steam has started itself.
    log.info('Second instance launched on another display, giving way to it');
    app.quit();
    return;
  }
  if (args.includes(HIDDEN_ARGUMENT)) {
    log.info('Second instance launched hidden, staying in tray');
  } else {
    log.info('Second instance launched, focusing main window');
    // While there is no window, the program is still starting and makes its main window itself.
    if (hasFailed || windows.list().length > 0) showMainWindow();
  }
  launchNamed(args, 'second-instance');
}

/** Whether the player has a newer version by now, or has moved or deleted the folder of this one. */
function isOutdated(laterVersion: string | undefined): boolean {
  return isOlder(VERSION, laterVersion) || !existsSync(PAGES_DIR);
}

/**
 * Whether this copy may quit now, so that the copy that was just started takes its place. An
 * unfinished sign-in doesn't prevent that: a player who starts the launcher again has given it up.
 */
function mayGiveWay(): boolean {
  const isStarting = getPlatform().windows.list().length === 0;
  return !isStarting && !getGameRunner().isAnyLaunchingOrRunning() && !wouldRestartBreakOff();
}

/** Shortcuts and the jump list start the program with the instance to play. */
function launchNamed(args: string[], source: LaunchSource): void {
  const instanceId = parseLaunchInstanceArg(args);
  if (instanceId) void autoLaunchInstance(instanceId, source);
}

function hasFriends(): boolean {
  if (appSettings.disableFriendsList) return false;
  const list = getFriendsService().getCachedFriends();
  return list !== null && Object.values(list).some((entries: unknown[]) => entries.length > 0);
}

function initializeAccounts(): void {
  log.info('Initializing account manager...');
  getAccountManager().initialize();
  log.info('Account manager initialized');
}

function initializeQuickplay(): void {
  log.info('Initializing quickplay manager...');
  startQuickplay();
  log.info('Quickplay manager initialized');
}

function handleSchemes(): void {
  handleScreenshotScheme();
  handleImageScheme();
}

function quit(): void {
  setQuitting();
  getPlatform().app.quit();
}

/** Listens for uncaught failures, new windows, and the end of the program. */
function listenToProgram(): void {
  const { app, windows } = getPlatform();
  process.on('uncaughtException', (error) => log.error('Uncaught exception:', error));
  process.on('unhandledRejection', (reason) => log.error('Unhandled promise rejection:', reason));
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit);

  windows.onCreated((window) => {
    log.debug('Browser window created');
    window.on('focused', () => void getInstanceManager().takeOverOthersChanges());
  });
  // Quits on macOS too: the dock's icon belongs to the browser and can't bring a window back.
  app.on('allWindowsClosed', () => {
    log.info('All windows closed');
    if (!hasFailedToShow()) {
      log.info('Quitting application');
      app.quit();
      return;
    }
    // If a window has opened during the update, the program goes on.
    const quitUnlessShown = (): void => {
      if (hasFailedToShow()) app.quit();
    };
    // Waits again after the update: a game may have started meanwhile, and quitting would stop it.
    whenIdle(() => void installUpdate().finally(() => whenIdle(quitUnlessShown)));
  });
  // Quits after a logout: this copy can't show windows any more, but would block later copies.
  app.on('sessionEnded', () => {
    log.info('The session has ended');
    whenIdle(quitUnseen);
  });
  app.on('beforeQuit', () => {
    setQuitting();
    if (isRestarting()) {
      log.info('Application restarting, its games go on');
      getGameRunner().stopLaunches();
    } else {
      log.info('Application quitting, stopping all game instances');
      getGameRunner().stopAll();
    }
    getCrashWatcher()
      .disposeAll()
      .catch((error: unknown) => log.warn('Failed to dispose crash watchers:', error));
    getScreenshotWatcher()
      .disposeAll()
      .catch((error: unknown) => log.warn('Failed to dispose screenshot watchers:', error));
  });
  app.on('willQuit', () => {
    getGameRunner().recordPlaytimeAtQuit();
    log.info('Shutting down');
  });
}
