/*
 * Builds a complete status from defaults. The caller's `fields` are spread last, so each one given
 * replaces its default.
 */
import type { UpdaterStatus } from './records/updater.ts';

/** The state of an updater that has done nothing yet. */
export function defaultUpdaterStatus(fields: Partial<UpdaterStatus> = {}): UpdaterStatus {
  // `lastVerifiedAt` and `installedAt` read the clock separately and may differ by a millisecond;
  // pass both where they must be equal.
  return {
    currentVersion: '0.0.0',
    latestVersion: null,
    minimumSupportedVersion: null,
    lockState: { locked: false, reason: 'none' },
    phase: 'idle',
    channel: 'stable',
    lastVerifiedAt: Date.now(),
    lastCheckAttemptAt: 0,
    nextCheckAt: 0,
    installedAt: Date.now(),
    downloadProgress: 0,
    macManualDownloadUrl: null,
    errorMessage: null,
    errorKind: null,
    errorStage: null,
    autoRestartAt: null,
    readOnlyInstall: false,
    latestNotes: null,
    latestReleasedAt: null,
    disabled: false,
    initialCheckCompleted: false,
    ...fields,
  };
}
