import { systemClock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { getPlatform } from '../../platform/current.ts';
import { Installation } from '../../platform/installation.ts';
import { buildSettings } from '../build-settings.ts';
import { isWorkGoingOn } from '../idle-checks.ts';
import { LEGACY_UPDATER_STATE_FILE, PROGRAM_DIR, UPDATER_STATE_FILE } from '../paths.ts';
import { getGames } from '../registry.ts';
import { restart, whenDone, whenIdle } from '../restart.ts';
import { appSettings } from '../settings.ts';
import { failStart } from '../steps.ts';
import { VERSION } from '../version.ts';
import { hasFailedToShow, isAnyWindowVisible } from '../windows/any-window.ts';
import { AppUpdater } from './app-updater.ts';
import { hasUpdateSources } from './channels.ts';
import { fetchReleaseManifest } from './release-manifest.ts';
import { UpdateManager } from './update-manager.ts';
import { updaterCacheDir } from './updater-cache.ts';
import { UpdaterStateFile } from './updater-state.ts';
import { VersionTrial } from './version-trial.ts';

const log = createLogger('Updater');

const LONG_WITHOUT_FOCUS_MS = 60 * 60 * 1000;

const getInstallation = service(() => Installation.of(PROGRAM_DIR));

export const getUpdateManager = service(
  () =>
    new UpdateManager({
      version: VERSION,
      stateFile: new UpdaterStateFile({
        file: UPDATER_STATE_FILE,
        legacyFile: LEGACY_UPDATER_STATE_FILE,
        passPhrase: buildSettings.updaterPassPhrase,
        now: systemClock.now,
      }),
      updater: createAppUpdater(),
      clock: systemClock,
      fetchManifest: fetchReleaseManifest,
      isWorkGoingOn,
      whenIdle,
      whenDone,
      hasFailedToShow,
      isPlaying: () => getGames().isAnyLaunchingOrRunning(),
      hasUnseenCrash: () => getGames().hasUnseenCrash(),
      restart,
      openPage: (address) => {
        getPlatform()
          .shell.openExternal(address)
          .catch((error: unknown) => log.warn('No browser opened:', errorMessage(error)));
      },
    }),
);

/** From here on the running version has to show that it works. */
export async function startTrial(): Promise<void> {
  const installation = getInstallation();
  if (!installation) return;
  if (installation.isOnTrial && !canBeUpdated()) {
    await failStart(new Error('Players would be left with this version, which can get no updates'));
  }
  const manager = getUpdateManager();
  if (manager.isDisabled) return;
  const trial = new VersionTrial({
    installation,
    manager,
    clock: systemClock,
    isWorkGoingOn,
    restart,
  });
  const { app, windows } = getPlatform();
  windows.onCreated((window) => trial.follow(window));
  app.on('willQuit', () => manager.installOnQuit());
  // Must run after `installOnQuit`: otherwise a failed update could fall back to a broken version.
  app.on('willQuit', () => trial.end());
  // Ends the trial at once: if no window can be shown, a running game may delay `willQuit`.
  app.on('allWindowsClosed', () => trial.end());
  trial.begin();
}

/** Starts the regular checks for updates. Doesn't wait for the first. */
export function startUpdater(): void {
  const manager = getUpdateManager();
  if (manager.isDisabled) return;
  manager
    .start({ autoLaunchEnabled: appSettings.autoLaunch })
    .catch((error: unknown) => log.error('Failed to start updater manager:', error));
  const { app, windows } = getPlatform();
  app.on('resume', () => void manager.checkUnasked());
  let lastFocusAt = Date.now();
  windows.onCreated((window) => {
    window.on('focused', () => {
      const now = Date.now();
      if (now - lastFocusAt > LONG_WITHOUT_FOCUS_MS) void manager.checkUnasked();
      lastFocusAt = now;
    });
  });
}

/**
 * If the launcher has started hidden, pauses a new version's trial until a window is shown. Must be
 * the last step of the start: a new version that crashes while it starts has to fail its trial.
 */
export function pauseTrialInTray(): void {
  if (!isAnyWindowVisible()) getInstallation()?.pauseTrial();
}

/** Returns undefined if the launcher can't update itself, for example in a read-only folder. */
function createAppUpdater(): AppUpdater | undefined {
  const installation = getInstallation();
  if (!installation || !canBeUpdated()) {
    log.info(`Disabled. Version: ${VERSION}`);
    return undefined;
  }
  try {
    installation.checkWritable();
  } catch (error) {
    log.info('This copy gets no updates:', errorMessage(error));
    return undefined;
  }
  return new AppUpdater({
    installation,
    version: VERSION,
    publicKey: buildSettings.releaseKey,
    cacheDir: updaterCacheDir(),
  });
}

function canBeUpdated(): boolean {
  return hasUpdateSources() && buildSettings.releaseKey !== '';
}
