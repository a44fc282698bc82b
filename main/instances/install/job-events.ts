import type { InstallJob } from '../../../bridge/records/installation.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { setTaskbarProgress } from '../../core/windows/main-window.ts';
import { DownloadIncompleteError } from '../../gamefiles/downloads/failures.ts';
import { classifyInstallError } from '../../gamefiles/downloads/install-failure.ts';

/** What the windows hear of installations. The last two end what they hear of a job. */

export function sendProgress(job: InstallJob): void {
  const { instanceId, instanceName, progress } = job;
  broadcastToWindows('installation:progress', { instanceId, instanceName, ...progress });
  // A job that waits says nothing about the one that runs.
  if (progress.queuePosition === undefined) setTaskbarProgress(progress.overallPercentage / 100);
}

export function sendComplete({ instanceId, instanceName }: InstallJob): void {
  setTaskbarProgress(-1);
  broadcastToWindows('installation:complete', { instanceId, instanceName });
}

export function sendError(
  { instanceId, instanceName }: InstallJob,
  reason: unknown,
  error: string,
): void {
  setTaskbarProgress(-1);
  broadcastToWindows('installation:error', {
    instanceId,
    instanceName,
    error,
    ...(reason instanceof DownloadIncompleteError
      ? { failure: reason.failure }
      : { installFailure: classifyInstallError(reason) }),
  });
}
