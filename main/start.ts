import { accessSync, constants, mkdirSync } from 'node:fs';
import { registerAccountIpc } from './accounts/requests.ts';
import { handleImageScheme } from './content/icons/image-scheme.ts';
import { registerAnalyticsIpc, startAnalytics } from './core/analytics/analytics.ts';
import { connectBridge } from './core/bridge.ts';
import { registerDataDirIpc, runDataDirStartup } from './core/data-dir.ts';
import { logStartupDiagnostics } from './core/diagnostics.ts';
import { APP_USER_MODEL_ID } from './core/endpoints.ts';
import { errorMessage, StartError } from './core/errors.ts';
import { createLogger } from './core/log.ts';
import { syncLoginItemAtStartup } from './core/login-item.ts';
import { registerMakerServicesIpc } from './core/maker-services/requests.ts';
import { openNetwork } from './core/network/net-fetch.ts';
import { secureDnsResolvers } from './core/network/secure-dns.ts';
import { registerNotificationIpc } from './core/notifications.ts';
import { PAGES_DIR, USER_DATA_DIR, WINDOW_PROFILE_DIR } from './core/paths.ts';
import { platformInfo } from './core/platform-info.ts';
import { setQuitting } from './core/quitting.ts';
import { getAccountManager, getUpdateManager } from './core/registry.ts';
import { registerSettingsIpc } from './core/settings-requests.ts';
import { appSettings } from './core/settings.ts';
import { checkStartFiles } from './core/start-files.ts';
import { registerThemeIpc } from './core/theme.ts';
import { registerUpdaterIpc } from './core/updater/update-manager.ts';
import { buildMacAppMenu } from './core/windows/app-menu.ts';
import { createMainWindow, focusMainWindow, showMainWindow } from './core/windows/main-window.ts';
import { registerAppWindowIpc } from './core/windows/requests.ts';
import { TrayManager } from './core/windows/tray.ts';
import { registerVersionsIpc } from './gamefiles/versions/requests.ts';
import { handleScreenshotScheme } from './instances/files/screenshot-scheme.ts';
import { getCrashWatcher } from './instances/crash/crash-reports.ts';
import { getScreenshotWatcher } from './instances/crash/screenshot-watcher.ts';
import { registerInstanceIpc } from './instances/requests.ts';
import { getPlatform, setPlatform } from './platform/current.ts';
import { createDesktopPlatform } from './platform/desktop.ts';

const log = createLogger('Startup');

interface Step {
  name: string;
  run: (args: string[]) => unknown;
  /** Said in the log when the step fails; the start then goes on. Without it the start ends here. */
  onFailure?: string;
}

/** Before any window can exist. */
const firstSteps: Step[] = [
  { name: 'folder of the launcher', run: checkUserDataDir },
  { name: 'files read while loading', run: checkStartFiles },
  { name: 'desktop', run: choosePlatform },
  { name: 'single copy', run: takeLock },
  { name: 'hardware acceleration', run: applyHardwareAcceleration },
  { name: 'secure DNS', run: applySecureDns, onFailure: 'Failed to configure secure DNS:' },
  { name: 'end of the program', run: prepareShutDown },
  { name: 'windows of the desktop', run: () => getPlatform().app.ready() },
];

/** Once windows can exist. Each step waits for the one before. */
const readySteps: Step[] = [
  { name: 'description of the machine', run: () => void logStartupDiagnostics() },
  { name: 'application id', run: () => getPlatform().app.setAppId(APP_USER_MODEL_ID) },
  { name: 'login item', run: syncLoginItemAtStartup },
  { name: 'requests of the windows', run: registerRequests },
  { name: 'analytics', run: startAnalytics },
  { name: 'pictures of the windows', run: handleSchemes },
  { name: 'menu', run: () => platformInfo.isMacOS && buildMacAppMenu() },
  { name: 'main window', run: createMainWindow },
  {
    name: 'data folder',
    run: runDataDirStartup,
    onFailure: 'Data directory migration failed unexpectedly:',
  },
  { name: 'tray', run: () => new TrayManager({ show: showMainWindow, quit }).create() },
  {
    name: 'accounts',
    run: () => getAccountManager().initialize(),
    onFailure: 'Failed to initialize the account manager:',
  },
  { name: 'activation', run: () => getPlatform().app.on('activate', showMainWindow) },
];

export async function start(args: string[]): Promise<void> {
  try {
    await runSteps(firstSteps, args);
  } catch (error) {
    log.error('Start failed:', error);
    // The player needs one line that says what to do, not where in the program it happened.
    console.error(error instanceof StartError ? error.message : error);
    process.exit(1);
  }
  log.info('App ready, initializing...');
  log.info(`Locale: ${getPlatform().system.locale}`);
  await runSteps(readySteps, args);
  log.info('Initialization complete');
}

async function runSteps(steps: Step[], args: string[]): Promise<void> {
  for (const { name, run, onFailure } of steps) {
    const began = performance.now();
    try {
      await run(args);
    } catch (error) {
      if (onFailure === undefined) throw error;
      log.warn(onFailure, error);
    }
    log.debug(`${name}: ${Math.round(performance.now() - began)} ms`);
  }
}

function checkUserDataDir(): void {
  try {
    mkdirSync(USER_DATA_DIR, { recursive: true });
    accessSync(USER_DATA_DIR, constants.W_OK);
  } catch (error) {
    throw new StartError(`The folder ${USER_DATA_DIR} can't be written: ${errorMessage(error)}`);
  }
}

function choosePlatform(): void {
  setPlatform(
    createDesktopPlatform({
      userDataDir: USER_DATA_DIR,
      profileDir: WINDOW_PROFILE_DIR,
      pagesDir: PAGES_DIR,
    }),
  );
}

/** Another copy may run already; it then takes over what this one was asked to do. */
async function takeLock(args: string[]): Promise<void> {
  const isFirst = await getPlatform().app.takeLock(args, receiveSecondCopy);
  if (!isFirst) process.exit(0);
}

function receiveSecondCopy(args: string[]): void {
  if (args.includes('--hidden')) {
    log.info('Second instance launched hidden, staying in tray');
  } else {
    log.info('Second instance launched, focusing main window');
    focusMainWindow();
  }
}

function applyHardwareAcceleration(): void {
  if (!appSettings.hardwareAcceleration) getPlatform().windows.disableHardwareAcceleration();
}

function applySecureDns(): void {
  const { secureDns } = appSettings;
  openNetwork({ secureDns });
  if (secureDns) getPlatform().windows.setSecureDns(secureDnsResolvers());
}

function registerRequests(): void {
  connectBridge();
  registerAppWindowIpc();
  registerSettingsIpc();
  registerNotificationIpc();
  registerThemeIpc();
  registerUpdaterIpc(getUpdateManager());
  registerDataDirIpc();
  registerAccountIpc();
  registerVersionsIpc();
  registerInstanceIpc();
  registerMakerServicesIpc();
  registerAnalyticsIpc();
}

function handleSchemes(): void {
  handleScreenshotScheme();
  handleImageScheme();
}

function quit(): void {
  setQuitting();
  getPlatform().app.quit();
}

/** What happens when the program ends, and what may end it. */
function prepareShutDown(): void {
  const { app } = getPlatform();
  process.on('uncaughtException', (error) => log.error('Uncaught exception:', error));
  process.on('unhandledRejection', (reason) => log.error('Unhandled promise rejection:', reason));
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit);

  app.on('allWindowsClosed', () => {
    log.info('All windows closed');
    if (platformInfo.isMacOS) return;
    log.info('Quitting application');
    app.quit();
  });
  app.on('beforeQuit', () => {
    log.info('Application quitting, stopping all game instances');
    setQuitting();
    void getCrashWatcher().disposeAll();
    void getScreenshotWatcher().disposeAll();
  });
  app.on('willQuit', () => log.info('Shutting down'));
}
