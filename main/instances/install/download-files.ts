import type { DownloadFailureReport } from '../../../bridge/records/downloads.ts';
import type { InstallPhase } from '../../../bridge/records/installation.ts';
import { DownloadIncompleteError } from '../../gamefiles/downloads/failures.ts';
import type { DownloadJobProgress } from '../../gamefiles/downloads/job-progress.ts';
import { DownloadJob } from '../../gamefiles/downloads/job.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import type { InstallRun } from './install-job.ts';
import { CANCELLED } from './install-queue.ts';

export interface DownloadOptions {
  /** What the files belong to. The player is told this if some can't be downloaded. */
  scope: DownloadFailureReport['scope'];
  phaseOf: (progress: Pick<DownloadJobProgress, 'phase' | 'verifying'>) => InstallPhase;
  /** Number of files that are downloaded at the same time. */
  atOnce?: number;
}

/** Downloads those of the files that are missing or wrong. Fails if one can't be downloaded. */
export async function downloadFiles(
  files: readonly DownloadTask[],
  run: Pick<InstallRun, 'signal' | 'onProgress'>,
  { scope, phaseOf, atOnce }: DownloadOptions,
): Promise<void> {
  const job = new DownloadJob(atOnce);
  job.addFiles(files);
  const result = await job.downloadAll({
    abortSignal: run.signal,
    onProgress({ phase, verifying, ...figures }) {
      const progress = { phase, ...(verifying && { verifying }) };
      run.onProgress({ ...figures, phase: phaseOf(progress) });
    },
  });
  if (result.cancelled) throw new Error(CANCELLED);
  if (result.success) return;
  const { failed, reasons, failedFiles } = result;
  throw new DownloadIncompleteError({ scope, failed, reasons, files: failedFiles });
}
