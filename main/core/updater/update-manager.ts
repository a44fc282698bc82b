import { API } from '../../../bridge/api.ts';
import type { UpdaterStatus } from '../../../bridge/records/updater.ts';
import { serve } from '../bridge.ts';
import { registerUpdateManager } from '../registry.ts';
import { VERSION } from '../version.ts';

/**
 * A copy that runs from its source tree is updated where it came from: it never checks, and says
 * so to every request.
 */
export class UpdateManager {
  readonly isDisabled = true;

  getState(): UpdaterStatus {
    return {
      currentVersion: VERSION,
      latestVersion: null,
      minimumSupportedVersion: null,
      lockState: { locked: false, reason: 'none' },
      phase: 'disabled',
      channel: 'stable',
      lastVerifiedAt: 0,
      lastCheckAttemptAt: 0,
      nextCheckAt: 0,
      installedAt: 0,
      downloadProgress: 0,
      macManualDownloadUrl: null,
      errorMessage: null,
      errorKind: null,
      errorStage: null,
      autoRestartAt: null,
      readOnlyInstall: false,
      latestNotes: null,
      latestReleasedAt: null,
      disabled: true,
      initialCheckCompleted: true,
    };
  }

  checkNow(): Promise<UpdaterStatus> {
    return Promise.resolve(this.getState());
  }
}

registerUpdateManager(() => new UpdateManager());

export function registerUpdaterIpc(manager: UpdateManager): void {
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
