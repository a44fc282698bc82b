import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstallJob, InstallResult } from '../../../bridge/records/installation.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { waitForDataDirReady } from '../../core/data-dir/startup.ts';
import { getGames, getInstallations } from '../../core/registry.ts';
import { InstallError } from '../../gamefiles/downloads/install-failure.ts';
import { missingFiles } from '../../gamefiles/downloads/needed-files.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { CANCELLED } from './install-queue.ts';
import { sendComplete, sendError, sendProgress } from './job-events.ts';
import type { PhaseProgress, ReportProgress } from './phase-progress.ts';
import { overallPercentage, type WeightProfile } from './phase-weights.ts';

const log = createLogger('Install');

/** When to look for the files again after their installation: some virus scanners take seconds. */
const LATER_LOOKS_MS = [3000, 10_000];

/** What the installers of one job work with. */
export interface InstallRun {
  instanceId: string;
  instanceDir: string;
  /** Whether to repeat steps that an earlier installation has already completed. */
  force: boolean;
  signal: AbortSignal;
  onProgress: ReportProgress;
  /**
   * Must be called before the first step that removes something from the instance. If the job fails
   * earlier, the instance can be played as before. After the call, the job can't be cancelled.
   */
  beginChange: () => void;
}

type Installed = Omit<
  Extract<InstallResult, { success: true }>,
  'success' | 'instanceId' | 'instanceDir'
> & {
  /** The paths of all files that the installed version needs. */
  files: string[];
};

/** Runs the steps of one kind of installation. It may throw any error. */
export type InstallSteps = (run: InstallRun) => Promise<Installed>;

export interface InstallPlan {
  /** How the progress of the steps adds up. */
  profile: WeightProfile;
  /** For the log: "Vanilla install". */
  label: string;
  force: boolean;
  steps: InstallSteps;
  clock: Clock;
}

/** Called between two steps, so that a cancelled job goes no further. */
export function throwIfCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new Error(CANCELLED);
}

/** Runs the steps of a job, then tells the windows how it ended. Later progress isn't sent. */
export async function runInstallJob(
  job: InstallJob,
  signal: AbortSignal,
  { profile, label, force, steps, clock }: InstallPlan,
): Promise<InstallResult> {
  const { instanceId } = job;
  const instances = getInstanceManager();
  const instanceDir = instances.getInstanceDirectory(instanceId);
  let hasEnded = false;
  let isChanged = false;
  try {
    const { files, ...installed } = await steps({
      instanceId,
      instanceDir,
      force,
      signal,
      onProgress(progress) {
        // A late report would bring back the job's row, which the window has removed.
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
    await assertNotTaken(instanceId, files);
    sendComplete(job);
    for (const ms of LATER_LOOKS_MS) clock.after(ms, () => void lookAgain(job, files, label));
    return { success: true, instanceId, instanceDir, ...installed };
  } catch (cause) {
    hasEnded = true;
    const error = failJob(job, cause, { label, isCancelled: signal.aborted && !isChanged });
    return { success: false, instanceId, error, surfaced: true };
  }
}

/**
 * Fails if files are missing that were just installed: a virus scanner may have taken them away. The
 * instance must count as complete by now.
 */
async function assertNotTaken(instanceId: string, files: string[]): Promise<void> {
  const { lacksFiles } = await getGames().isInstalled(instanceId);
  if (!lacksFiles) return;
  // The game may lack files that were never there: on a Mac, a Java that the player has chosen
  // meanwhile can need those for another processor. Sizes don't count: a version's description may
  // name wrong ones.
  const missing = await missingFiles(files.map((path) => ({ path, size: 0 })));
  if (missing.length === 0) return;
  const failure = { reason: 'files_taken', retryable: true, detail: '' } as const;
  throw new InstallError('Files have disappeared right after their installation', failure);
}

/** Tells the windows if anybody but the launcher has removed files since the last look. */
async function lookAgain(job: InstallJob, files: string[], label: string): Promise<void> {
  try {
    await waitForDataDirReady();
    // An installation may have put shared files aside.
    if (getInstallations().getAllJobs().length > 0) return;
    const games = getGames();
    // This is still the answer of the last look, unless the launcher has changed files since then.
    if (!(await games.isInstalled(job.instanceId)).installed) return;
    games.invalidateVerificationCache();
    await assertNotTaken(job.instanceId, files);
  } catch (cause) {
    failJob(job, cause, { label, isCancelled: false });
  }
}

/** Tells the windows why a job has failed. For a cancelled job, `cause` doesn't count. */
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

/** Adds a step's progress to that of the whole job, and tells the windows. */
export function updateProgress(
  job: InstallJob,
  { phase, percentage, ...figures }: PhaseProgress,
  profile: WeightProfile,
): void {
  job.phase = phase;
  const overall = overallPercentage(profile, phase, percentage);
  job.progress = {
    phase,
    // The progress must not go back, though a later step may report an earlier phase.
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
  // Built-in instances store the installed version: it can still be played if an update fails.
  const patch = isDefaultInstance(record)
    ? { installedVersion: versionId ?? record.installedVersion }
    : { installComplete };
  try {
    instances.updateInstance(instanceId, patch);
  } catch (error) {
    log.warn(`Failed to persist installComplete=${installComplete} for ${instanceId}:`, error);
  }
}
