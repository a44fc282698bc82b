import type { UnmetNeed } from '../../../bridge/records/content-changes.ts';
import type { InstallJob, InstallJobName } from '../../../bridge/records/installation.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { setTaskbarProgress } from '../../core/windows/main-window.ts';
import { DownloadIncompleteError } from '../../gamefiles/downloads/failures.ts';
import { classifyInstallError } from '../../gamefiles/downloads/install-failure.ts';

interface CompletionNews {
  unmetNeeds?: UnmetNeed[] | undefined;
  isFirstDataPack?: boolean;
}

/** What the windows hear of installations. The last two end what they hear of a job. */

export function sendProgress(job: InstallJob): void {
  const { progress } = job;
  broadcastToWindows('installation:progress', { ...nameOf(job), ...progress });
  // A job that waits says nothing about the one that runs.
  if (progress.queuePosition === undefined) setTaskbarProgress(progress.overallPercentage / 100);
}

export function sendComplete(
  job: InstallJob,
  { unmetNeeds = [], isFirstDataPack = false }: CompletionNews = {},
): void {
  job.phase = 'complete';
  setTaskbarProgress(-1);
  broadcastToWindows('installation:complete', {
    ...nameOf(job),
    ...(unmetNeeds.length > 0 && { unmetNeeds }),
    ...(isFirstDataPack && { isFirstDataPack }),
  });
}

export function sendError(job: InstallJob, reason: unknown, error: string): void {
  Object.assign(job, { phase: 'failed', error });
  setTaskbarProgress(-1);
  broadcastToWindows('installation:error', {
    ...nameOf(job),
    error,
    ...(reason instanceof DownloadIncompleteError
      ? { failure: reason.failure }
      : { installFailure: classifyInstallError(reason) }),
  });
}

function nameOf({ instanceId, instanceName, kind }: InstallJob): InstallJobName {
  return { instanceId, instanceName, kind };
}
