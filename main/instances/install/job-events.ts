/** Messages to the windows about installations. Once a job has ended, no more progress is sent. */
import type { UnmetNeed } from '../../../bridge/records/content-changes.ts';
import type {
  InstallationFailed,
  InstallJob,
  InstallJobName,
} from '../../../bridge/records/installation.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { isMainWindowAwake, setTaskbarProgress } from '../../core/windows/main-window.ts';
import { DownloadIncompleteError } from '../../gamefiles/downloads/failures.ts';
import { classifyInstallError } from '../../gamefiles/downloads/install-failure.ts';

interface CompletionNews {
  unmetNeeds?: UnmetNeed[] | undefined;
  isFirstDataPack?: boolean;
}

/** Failures that no page could show. The main window's next page asks for them. */
const unseenFailures: InstallationFailed[] = [];

export function sendProgress(job: InstallJob): void {
  const { progress } = job;
  broadcastToWindows('installation:progress', { ...nameOf(job), ...progress });
  // The taskbar shows the running job, not those that wait.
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
  const failed: InstallationFailed = {
    ...nameOf(job),
    error,
    ...(reason instanceof DownloadIncompleteError
      ? { failure: reason.failure }
      : { installFailure: classifyInstallError(reason) }),
  };
  if (!isMainWindowAwake()) unseenFailures.push(failed);
  broadcastToWindows('installation:error', failed);
}

/** Returns each failure only once: the page that asks must show them. */
export function takeUnseenFailures(): InstallationFailed[] {
  return unseenFailures.splice(0);
}

function nameOf({ instanceId, instanceName, kind }: InstallJob): InstallJobName {
  return { instanceId, instanceName, kind };
}
