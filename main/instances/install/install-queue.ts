/*
 * Keeps installations in line and runs them one at a time. `enqueue` wraps a request in an entry
 * with its own abort controller and promise, and starts the loop if nothing runs; the loop takes
 * entries from the front, runs them and resolves their promises. The windows are sent a job's
 * progress when it waits, moves up, starts or is cancelled while waiting. An entry is in the
 * waiting list or in `#running`, not in both, and lookups by instance search the two together.
 */
import type { InstallJob, InstallResult } from '../../../bridge/records/installation.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { isInstanceId } from '../records/instance-ids.ts';
import { sendProgress } from './job-events.ts';

const log = createLogger('Install');

export const CANCELLED = 'Installation cancelled';

export interface QueuedInstall extends Pick<
  InstallJob,
  'instanceId' | 'type' | 'instanceName' | 'instanceIcon'
> {
  /** Never throws: the result tells whether the installation has failed. */
  run: (job: InstallJob, signal: AbortSignal) => Promise<InstallResult>;
}

/**
 * A job with what is needed to run, cancel and answer it. Everybody who asks for the instance's
 * result gets the same `answer`.
 */
interface Entry {
  job: InstallJob;
  run: QueuedInstall['run'];
  cancelling: AbortController;
  answer: PromiseWithResolvers<InstallResult>;
}

/** Runs installations one after the other. An instance can have only one in the queue. */
export class InstallQueue {
  readonly #clock: Clock;
  /** In the order of their arrival, without the one that runs. */
  readonly #waiting: Entry[] = [];
  #running: Entry | undefined;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Adds a job and returns its result, or that of the job that the instance already has. */
  enqueue(install: QueuedInstall): Promise<InstallResult> {
    const { instanceId } = install;
    // An unusable id gives a failed result instead of a rejected promise, and no job is made for
    // it.
    if (!isInstanceId(instanceId)) {
      return Promise.resolve(failed(String(instanceId), 'Invalid instance id'));
    }
    const known = this.getResult(instanceId);
    if (known) return known;
    const entry: Entry = {
      job: newJob(install, this.#clock),
      run: install.run,
      cancelling: new AbortController(),
      answer: Promise.withResolvers(),
    };
    this.#waiting.push(entry);
    this.#sendPositions();
    // `#runAll` sets `#running` before its first await, so another call of `enqueue` can't start a
    // second loop.
    if (!this.#running) void this.#runAll();
    return entry.answer.promise;
  }

  /** Returns whether there was a job to cancel. */
  cancel(instanceId: string): boolean {
    log.info(
      'cancel requested',
      instanceId,
      this.getAllJobs().map(({ id }) => id),
    );
    const entry = this.#find(instanceId);
    if (!entry) {
      log.info('cancel no-op (not found)', instanceId);
      return false;
    }
    entry.job.phase = 'cancelled';
    entry.cancelling.abort();
    // A running job isn't answered here: its `run` gets the aborted signal, and `#runAll` passes
    // on the result. That may still be a success if the job was past the point where it can be
    // cancelled.
    if (entry === this.#running) return true;

    this.#waiting.splice(this.#waiting.indexOf(entry), 1);
    Object.assign(entry.job.progress, { phase: 'cancelled', queuePosition: 0 });
    sendProgress(entry.job);
    // No run will settle this entry, so it is resolved here; otherwise `whenIdle` would wait
    // forever.
    entry.answer.resolve({ success: false, instanceId, error: CANCELLED, surfaced: true });
    this.#sendPositions();
    return true;
  }

  /**
   * Looks again after each answer, because a new job for the instance may have been added
   * meanwhile. Resolves at once if there is none.
   */
  async whenIdle(instanceId: string): Promise<void> {
    for (let entry = this.#find(instanceId); entry; entry = this.#find(instanceId)) {
      await entry.answer.promise;
    }
  }

  getResult(instanceId: string): Promise<InstallResult> | undefined {
    return this.#find(instanceId)?.answer.promise;
  }

  getJob(instanceId: string): InstallJob | null {
    return this.#find(instanceId)?.job ?? null;
  }

  /** Returns the waiting jobs in their order, then the running one. */
  getAllJobs(): InstallJob[] {
    return [...this.#waiting, ...(this.#running ? [this.#running] : [])].map(({ job }) => job);
  }

  #find(instanceId: string): Entry | undefined {
    return [this.#running, ...this.#waiting].find((entry) => entry?.job.id === instanceId);
  }

  /**
   * There is no await between clearing `#running` and taking the next entry, so `enqueue` can't
   * slip in between and start another loop.
   */
  async #runAll(): Promise<void> {
    for (let entry = this.#waiting.shift(); entry; entry = this.#waiting.shift()) {
      this.#running = entry;
      log.debug(
        'processQueue shift',
        this.#waiting.map(({ job }) => job.id),
      );
      this.#sendPositions();
      const result = await this.#run(entry);
      // Cleared before the result is returned: the caller may then add a new job for this instance.
      this.#running = undefined;
      entry.answer.resolve(result);
    }
  }

  async #run({ job, run, cancelling }: Entry): Promise<InstallResult> {
    job.startedAt = this.#clock.now();
    job.phase = 'preparing';
    // A running job has no place in the line any more; a leftover position would be sent along
    // with its progress.
    delete job.progress.queuePosition;
    job.progress.phase = 'preparing';
    sendProgress(job);
    try {
      return await run(job, cancelling.signal);
    } catch (error) {
      log.error('Unexpected runner throw:', error);
      return failed(job.id, errorMessage(error) || 'Unknown error');
    }
  }

  /**
   * Places count from 1. Must be called after each change of `#waiting`, since the others may have
   * moved up.
   */
  #sendPositions(): void {
    for (const [i, { job }] of this.#waiting.entries()) {
      Object.assign(job.progress, { phase: 'queued', queuePosition: i + 1 });
      sendProgress(job);
    }
  }
}

/**
 * The job's id is the instance's id, which `#find` relies on. An empty icon is left out
 * altogether.
 */
export function newJob(
  {
    instanceId,
    type,
    kind = 'install',
    instanceName,
    instanceIcon,
  }: Omit<QueuedInstall, 'run'> & Partial<Pick<InstallJob, 'kind'>>,
  clock: Clock,
): InstallJob {
  return {
    id: instanceId,
    type,
    kind,
    instanceId,
    instanceName,
    ...(instanceIcon && { instanceIcon }),
    phase: 'queued',
    progress: {
      phase: 'queued',
      overallPercentage: 0,
      phasePercentage: 0,
      currentFile: '',
      filesCompleted: 0,
      filesTotal: 0,
      bytesDownloaded: 0,
      bytesTotal: 0,
      speed: 0,
    },
    createdAt: clock.now(),
  };
}

function failed(instanceId: string, error: string): InstallResult {
  return { success: false, instanceId, error };
}
