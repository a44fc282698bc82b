import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstallJob, InstallResult } from '../../../bridge/records/installation.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { CANCELLED } from './install-queue.ts';
import { sendComplete, sendError, sendProgress } from './job-events.ts';
import type { PhaseProgress, ReportProgress } from './phase-progress.ts';
import { overallPercentage, type WeightProfile } from './phase-weights.ts';

const log = createLogger('Install');

/** What the installers of one job work with. */
export interface InstallRun {
  instanceId: string;
  instanceDir: string;
  /** Steps are done again even where a mark says that they were done. */
  force: boolean;
  signal: AbortSignal;
  onProgress: ReportProgress;
  /**
   * To be called before the first step that takes something from the instance: until then it can be
   * played as before when the job fails. From then on the job can't be cancelled.
   */
  beginChange: () => void;
}

type Installed = Omit<
  Extract<InstallResult, { success: true }>,
  'success' | 'instanceId' | 'instanceDir'
>;

/** The steps of one kind of installation. It may end with any error. */
export type InstallSteps = (run: InstallRun) => Promise<Installed>;

export interface InstallPlan {
  /** How the progress of the steps adds up. */
  profile: WeightProfile;
  /** For the log: "Vanilla install". */
  label: string;
  force: boolean;
  steps: InstallSteps;
}

/** Between two steps: goes no further with a job that was cancelled. */
export function throwIfCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new Error(CANCELLED);
}

/** Runs the steps of a job and tells the windows how it ends, which is the last they hear of it. */
export async function runInstallJob(
  job: InstallJob,
  signal: AbortSignal,
  { profile, label, force, steps }: InstallPlan,
): Promise<InstallResult> {
  const { instanceId } = job;
  const instances = getInstanceManager();
  const instanceDir = instances.getInstanceDirectory(instanceId);
  let hasEnded = false;
  let isChanged = false;
  try {
    const installed = await steps({
      instanceId,
      instanceDir,
      force,
      signal,
      onProgress(progress) {
        // What a step reports late would bring back a row that the window has removed.
        if (!hasEnded && !signal.aborted) updateProgress(job, progress, profile);
      },
      beginChange() {
        throwIfCancelled(signal);
        isChanged = true;
        persistInstallComplete(instanceId, false);
      },
    });
    if (!isChanged) throwIfCancelled(signal);
    hasEnded = true;
    persistInstallComplete(instanceId, true, installed.minecraftVersion);
    sendComplete(job);
    return { success: true, instanceId, instanceDir, ...installed };
  } catch (cause) {
    hasEnded = true;
    const error = failJob(job, cause, { label, isCancelled: signal.aborted && !isChanged });
    return { success: false, instanceId, error, surfaced: true };
  }
}

/** Tells why a job has failed. A cancelled job counts as cancelled, whatever error it ended with. */
export function failJob(
  job: InstallJob,
  cause: unknown,
  { label, isCancelled }: { label: string; isCancelled: boolean },
): string {
  const reason = isCancelled ? new Error(CANCELLED) : cause;
  const error = errorMessage(reason) || 'Installation failed';
  log.error(`${label} failed:`, isCancelled ? CANCELLED : cause);
  sendError(job, reason, error);
  return error;
}

/** Counts a step's report into the whole, and tells the windows. */
export function updateProgress(
  job: InstallJob,
  { phase, percentage, ...figures }: PhaseProgress,
  profile: WeightProfile,
): void {
  job.phase = phase;
  const overall = overallPercentage(profile, phase, percentage);
  job.progress = {
    phase,
    // Later steps may report phases that count as earlier ones.
    overallPercentage: Math.max(job.progress.overallPercentage, overall),
    phasePercentage: percentage,
    ...figures,
  };
  sendProgress(job);
}

function persistInstallComplete(
  instanceId: string,
  installComplete: boolean,
  versionId?: string,
): void {
  const instances = getInstanceManager();
  const record = instances.getInstance(instanceId);
  // A modpack's instance has no record until the pack was read.
  if (!record) return;
  // A built-in instance still has its old version when the new one fails.
  const patch = isDefaultInstance(record)
    ? { installedVersion: versionId ?? record.installedVersion }
    : { installComplete };
  try {
    instances.updateInstance(instanceId, patch);
  } catch (error) {
    log.warn(`Failed to persist installComplete=${installComplete} for ${instanceId}:`, error);
  }
}
