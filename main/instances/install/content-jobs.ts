import type { InstallJob } from '../../../bridge/records/installation.ts';
import type { Clock } from '../../base/clock.ts';
import { newJob } from './install-queue.ts';
import { sendProgress } from './job-events.ts';

type JobAbout = Omit<Parameters<typeof newJob>[0], 'type'>;

interface Entry {
  job: InstallJob;
  cancelling: AbortController;
  ended: Promise<unknown>;
}

/**
 * Jobs that install or update mods and other content. A job waits for the earlier jobs of its own
 * instance, but not for those of other instances.
 */
export class ContentJobs {
  readonly #clock: Clock;
  readonly #whenInstalled: (instanceId: string) => Promise<void>;
  /** In the order of their arrival. */
  #entries: Entry[] = [];

  constructor(clock: Clock, whenInstalled: (instanceId: string) => Promise<void>) {
    this.#clock = clock;
    this.#whenInstalled = whenInstalled;
  }

  async run<T>(
    about: JobAbout,
    work: (job: InstallJob, signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const { instanceId } = about;
    const earlier = this.whenIdle(instanceId);
    const job = newJob({ ...about, type: 'modpack' }, this.#clock);
    const cancelling = new AbortController();
    const working = (async (): Promise<T> => {
      await earlier;
      await this.#whenInstalled(instanceId);
      job.startedAt = this.#clock.now();
      // Until now, the windows may have shown an earlier job of the instance.
      sendProgress(job);
      return work(job, cancelling.signal);
    })();
    const entry = { job, cancelling, ended: working.catch(() => {}) };
    this.#entries.push(entry);
    try {
      return await working;
    } finally {
      this.#entries = this.#entries.filter((each) => each !== entry);
    }
  }

  /** Cancels all jobs of the instance. Returns whether there were any. */
  cancel(instanceId: string): boolean {
    const entries = this.#of(instanceId);
    for (const { job, cancelling } of entries) {
      job.phase = 'cancelled';
      cancelling.abort();
    }
    return entries.length > 0;
  }

  async whenIdle(instanceId: string): Promise<void> {
    await Promise.all(this.#of(instanceId).map(({ ended }) => ended));
  }

  /** Returns the oldest job of the instance. */
  getJob(instanceId: string): InstallJob | null {
    return this.#of(instanceId)[0]?.job ?? null;
  }

  getAllJobs(): InstallJob[] {
    return this.#entries.map(({ job }) => job);
  }

  #of(instanceId: string): Entry[] {
    return this.#entries.filter(({ job }) => job.instanceId === instanceId);
  }
}
