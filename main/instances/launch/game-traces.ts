/*
 * Starts and stops the file watchers of a game, and books what its run leaves behind: when it was
 * played, for how long, its quickplay results and its natives folder. Errors from these steps are
 * logged instead of reaching the caller, so a failed step doesn't hold up the next. The one mark
 * kept between calls is `isCounted` on the game itself, so callers have to pass the same
 * `RunningGame` object each time.
 */
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { appSettings } from '../../core/settings.ts';
import { getCrashWatcher } from '../crash/crash-reports.ts';
import { getScreenshotWatcher } from '../files/screenshot-watcher.ts';
import { readQuickplayResults } from '../quickplay/quickplay-manager.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import type { RunningGame } from './running-game.ts';

const log = createLogger('Game/Exit');

/**
 * A function, so that the watchers are fetched on use and not while this module loads.
 */
const watchers = () => [
  { name: 'CrashWatcher', watcher: getCrashWatcher() },
  { name: 'ScreenshotWatcher', watcher: getScreenshotWatcher() },
];

/** Notices the crash reports and screenshots of a game that runs. */
export function watchGameFiles(instance: InstanceRecord): void {
  for (const { name, watcher } of watchers()) {
    // Not awaited: the caller goes on at once, and a late failure still ends up in the log.
    watcher.watch(instance).catch((error: unknown) => {
      log.warn(`Failed to start ${name}:`, error);
    });
  }
}

export function unwatchGameFiles({ id }: InstanceRecord): void {
  for (const { name, watcher } of watchers()) {
    watcher.unwatch(id).catch((error: unknown) => {
      log.warn(`Failed to stop ${name}:`, error);
    });
  }
}

export function noteLastPlayed({ id }: InstanceRecord): void {
  try {
    getInstanceManager().updateLastPlayed(id);
  } catch (error) {
    log.debug('Failed to note that the instance was played:', error);
  }
}

/** Adds a game's time to its instance's play time, but only on the first call for that game. */
export function recordPlaytime(game: RunningGame, now: number): void {
  if (appSettings.disablePlaytimeTracking || game.isCounted) return;
  // Set before the session is recorded, so a failed attempt isn't repeated by a later call.
  game.isCounted = true;
  const { instance, startTime } = game;
  // Part seconds are dropped: a start at 1,000 ms and an end at 62,900 ms give 61.
  const seconds = Math.floor((now - startTime) / 1000);
  try {
    getInstanceManager().recordSession(instance.id, new Date(startTime), seconds);
  } catch (error) {
    log.warn('Failed to record the play time:', error);
  }
}

/** Does what can wait until the windows have been told that the game has ended. */
export async function tidyUpAfterGame({ nativesDir }: RunningGame): Promise<void> {
  if (!appSettings.disableQuickplay) {
    await readQuickplayResults().catch((error: unknown) =>
      log.error('Failed to read the quickplay results:', error),
    );
  }
  await removeNatives({ nativesDir });
}

export async function removeNatives({ nativesDir }: { nativesDir: string }): Promise<void> {
  await removeAll(nativesDir).catch((error: unknown) =>
    log.warn(`Failed to delete ${nativesDir}:`, error),
  );
}
