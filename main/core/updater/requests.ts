/*
 * Connects what a window asks about updates to the UpdateManager. Most requests are handed
 * straight on, but checks that follow too quickly and unknown channels are answered with the
 * present state instead. The time of the last check belongs to this one registration.
 */
import { API } from '../../../bridge/api.ts';
import { createLogger } from '../../base/log.ts';
import { serve } from '../bridge.ts';
import { isUpdateChannel } from './channels.ts';
import type { UpdateManager } from './update-manager.ts';

const log = createLogger('Updater');

const CHECK_PAUSE_MS = 5000;

export function registerUpdaterRequests(manager: UpdateManager): void {
  // Lets the first check through even when the program has run for less than the pause.
  let lastCheckAt = -Infinity;
  serve(API.updater, {
    getInitialStateSync: () => manager.getState(),
    getState: () => manager.getState(),
    reportScreen: () => manager.reportScreen(),
    checkNow: () => {
      // A refused check doesn't move `lastCheckAt`: after one at 0 ms, those at 2000 and 4000 are
      // refused, and one at 5000 goes through.
      if (performance.now() - lastCheckAt < CHECK_PAUSE_MS) return manager.getState();
      lastCheckAt = performance.now();
      return manager.checkNow();
    },
    downloadAndInstall: () => manager.downloadAndInstall(),
    installAndRestart: () => manager.installAndRestart(),
    cancelAutoRestart: () => manager.cancelAutoRestart(),
    clearCacheAndRetry: () => manager.clearCacheAndRetry(),
    retryInstall: () => manager.retryInstall(),
    setChannel: (channel) => {
      if (isUpdateChannel(channel)) return manager.setChannel(channel);
      log.warn('Rejecting invalid channel:', channel);
      return manager.getState();
    },
    openManualDownload: () => manager.openManualDownload(),
    // The program is a plain folder, which works wherever it lies.
    moveToApplications: () => false,
  });
}
