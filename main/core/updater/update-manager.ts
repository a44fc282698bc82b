import { API } from '../../../bridge/api.ts';
import type { UpdaterStatus } from '../../../bridge/records/updater.ts';
import { defaultUpdaterStatus } from '../../../bridge/updater-status.ts';
import { replaceableService } from '../../base/service.ts';
import { serve } from '../bridge.ts';
import { VERSION } from '../version.ts';

/**
 * A copy that runs from its source tree is updated where it came from: it never checks, and says
 * so to every request.
 */
export class UpdateManager {
  readonly isDisabled = true;

  getState(): UpdaterStatus {
    return defaultUpdaterStatus({
      currentVersion: VERSION,
      phase: 'disabled',
      lastVerifiedAt: 0,
      installedAt: 0,
      disabled: true,
      initialCheckCompleted: true,
    });
  }

  /** There is none. */
  clearStagedUpdate(): Promise<void> {
    return Promise.resolve();
  }

  checkNow(): Promise<UpdaterStatus> {
    return Promise.resolve(this.getState());
  }
}

export const [getUpdateManager, registerUpdateManager] = replaceableService(
  () => new UpdateManager(),
);

export function registerUpdaterRequests(manager: UpdateManager): void {
  const getState = (): UpdaterStatus => manager.getState();
  serve(API.updater, {
    getInitialStateSync: getState,
    getState,
    checkNow: getState,
    cancelAutoRestart: getState,
    clearCacheAndRetry: getState,
    retryInstall: getState,
    setChannel: getState,
  });
}
