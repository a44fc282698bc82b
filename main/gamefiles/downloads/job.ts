import { existsSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { formatBytes } from '../../../bridge/format-bytes.ts';
import type { FailedFile, FailureReasonCount } from '../../../bridge/records/downloads.ts';
import { endedOrAborted } from '../../base/abort.ts';
import { errorCode } from '../../base/errors.ts';
import { TEMP_SUFFIX } from '../../base/files/atomic.ts';
import { removeIfPossible } from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import type { ByteCallback } from '../../base/network/fetch-file.ts';
import {
  classifyDownloadError,
  failureText,
  groupFailureReasons,
  isGone,
  type DownloadErrorClass,
} from './failures.ts';
import {
  DOWNLOAD_ITEM_PHASES,
  JobProgress,
  type DownloadJobProgress,
  type DownloadPhase,
} from './job-progress.ts';
import type { DownloadTask } from './task.ts';
import { getVerifyCache } from './verify-cache.ts';

const log = createLogger('Download/Job');

const DOWNLOADS_AT_ONCE = 48;
/** Checks of files that are already on disk. */
export const CHECKS_AT_ONCE = 8;
const MAX_ATTEMPTS = 5;
/** Errors after which no file can be saved any more. */
const DISK_REFUSES = new Set(['ENOSPC', 'EDQUOT', 'EROFS']);

/** The wait between the first two attempts. Each further wait is twice as long. */
const FIRST_WAIT_MS = 1000;

export interface DownloadJobResult {
  success: boolean;
  /** How many files could not be downloaded. */
  failed: number;
  failedFiles: FailedFile[];
  reasons: FailureReasonCount[];
  /** The error of the first file that failed. */
  error?: unknown;
  /** Absent when there was nothing to download. */
  cancelled?: boolean;
}

export interface DownloadJobOptions {
  onProgress?: (progress: DownloadJobProgress) => void;
  abortSignal?: AbortSignal;
  /** The wait between the first two attempts. It doubles each time. */
  firstWaitMs?: number;
}

/** Downloads those of its files that are missing or wrong, in parallel. Each job runs only once. */
export class DownloadJob {
  readonly #concurrency: number;
  readonly #tasks: DownloadTask[] = [];
  readonly #progress = new JobProgress();
  readonly #cancelling = new AbortController();
  readonly #failedFiles: FailedFile[] = [];
  #fixedPhase: DownloadPhase | undefined;
  #firstWaitMs = FIRST_WAIT_MS;
  #firstError: unknown;
  #diskFailure: unknown;

  constructor(concurrency = DOWNLOADS_AT_ONCE) {
    this.#concurrency = concurrency;
  }

  addFiles(tasks: readonly DownloadTask[]): void {
    for (const task of tasks) this.#tasks.push(task);
    this.#progress.expect(tasks);
  }

  /** Sets the phase to report. Without this, it follows from the file that is being downloaded. */
  setPhase(phase: DownloadPhase): void {
    this.#fixedPhase = phase;
    this.#progress.phase = phase;
  }

  cancel(): void {
    this.#cancelling.abort();
  }

  /**
   * Fails when the disk is full, and then deletes the job's unfinished files. A file that can't be
   * downloaded is only listed in the result.
   */
  async downloadAll({
    onProgress,
    abortSignal,
    firstWaitMs = FIRST_WAIT_MS,
  }: DownloadJobOptions = {}): Promise<DownloadJobResult> {
    this.#progress.onProgress = onProgress;
    this.#firstWaitMs = firstWaitMs;
    const cancel = (): void => this.cancel();
    if (abortSignal?.aborted) cancel();
    abortSignal?.addEventListener('abort', cancel);
    try {
      const missing = await this.#findMissing();
      getVerifyCache().flushVerifyCache();
      if (this.#isCancelled) return { ...this.#result(), cancelled: true };
      if (missing.length === 0) {
        log.debug(
          `${this.#progress.phase}: all ${this.#tasks.length} files present, nothing to download`,
        );
        this.#progress.currentFile = '';
        this.#progress.reportNow({ percentage: 100 });
        return this.#result();
      }
      await this.#downloadMissing(missing);
      if (this.#diskFailure) {
        // While the disk is full, neither the library nor the world of a running game can be saved.
        for (const task of missing) await removeIfPossible(task.path + TEMP_SUFFIX);
        throw this.#diskFailure;
      }
      return { ...this.#result(), cancelled: this.#isCancelled };
    } finally {
      abortSignal?.removeEventListener('abort', cancel);
      getVerifyCache().flushVerifyCache();
    }
  }

  get #isCancelled(): boolean {
    return this.#cancelling.signal.aborted;
  }

  #result(): DownloadJobResult {
    const failed = this.#failedFiles.length;
    return {
      success: failed === 0 && !this.#isCancelled,
      failed,
      failedFiles: this.#failedFiles,
      reasons: groupFailureReasons(this.#failedFiles),
      ...(failed > 0 && { error: this.#firstError }),
    };
  }

  /** Returns the missing files in the order in which they were added. */
  async #findMissing(): Promise<DownloadTask[]> {
    const missing = new Set<DownloadTask>();
    const remaining = this.#tasks.values();
    // Files in folders that don't exist needn't be looked for: a first installation has thousands.
    const missingFolders = new Set<string>();
    const check = async (): Promise<void> => {
      for (const task of remaining) {
        if (this.#isCancelled) return;
        const folder = path.dirname(task.path);
        if (missingFolders.has(folder) || (await task.shouldDownload())) {
          missing.add(task);
          if (missingFolders.has(folder) || !existsSync(folder)) {
            missingFolders.add(folder);
            task.startsFresh = true;
          }
        } else {
          this.#progress.countPresent(task);
          this.#logSuccess('debug', task);
        }
        this.#progress.currentFile = nameOf(task);
        this.#progress.report({ verifying: true });
      }
    };
    await inParallel(CHECKS_AT_ONCE, check);
    return this.#tasks.filter((task) => missing.has(task));
  }

  async #downloadMissing(queue: DownloadTask[]): Promise<void> {
    const start = performance.now();
    const cached = this.#tasks.length - queue.length;
    const bytes = queue.reduce((sum, { size }) => sum + size, 0);
    log.info(
      `${this.#progress.phase}: downloading ${queue.length} files` +
        `${cached > 0 ? ` (${cached} cached)` : ''}, ${formatBytes(bytes)}, ` +
        `${this.#concurrency} workers`,
    );
    this.#progress.startSpeed();

    let next = 0;
    await inParallel(this.#concurrency, async () => {
      while (next < queue.length && !this.#isCancelled) {
        const task = queue[next++]!;
        if ((await this.#download(task)) === 'again') queue.push(task);
      }
    });

    const ms = Math.round(performance.now() - start);
    const { phase, filesCompleted } = this.#progress;
    const failed = this.#failedFiles.length;
    if (this.#isCancelled) {
      log.info(`${phase}: cancelled after ${filesCompleted} files in ${ms}ms`);
    } else if (failed > 0) {
      const reasons = groupFailureReasons(this.#failedFiles);
      log.warn(
        `${phase}: finished with ${failed} failed, ${filesCompleted} ok in ${ms}ms`,
        reasons,
      );
    } else {
      log.info(`${phase}: finished ${filesCompleted} files in ${ms}ms`);
    }
  }

  async #download(task: DownloadTask): Promise<'ended' | 'again'> {
    const progress = this.#progress;
    progress.phase = this.#phaseOf(task);
    progress.currentFile = nameOf(task);
    const countBytes: ByteCallback = (bytes, promised) => {
      if (this.#isCancelled) return;
      if (promised) progress.learnSize(task, promised);
      progress.countBytes(task, bytes);
      progress.report();
    };
    const result = await task.download(countBytes, this.#cancelling.signal);
    if (result.success) {
      progress.filesCompleted++;
      this.#logSuccess('info', task);
      progress.reportNow();
      return 'ended';
    }

    if (this.#isCancelled) return 'ended';
    progress.countFailure();
    const { error } = result;
    if (DISK_REFUSES.has(errorCode(error) ?? '')) {
      this.#diskFailure = error;
      this.cancel();
      return 'ended';
    }
    const reason = classifyDownloadError(error);
    const isLost = isGone(reason) && !task.mirrored;
    if (!isLost && task.attempts < MAX_ATTEMPTS) {
      if (mayPass(reason)) await this.#waitAfter(task);
      return 'again';
    }
    if (this.#failedFiles.length === 0) this.#firstError = error;
    const raw = failureText(error);
    this.#failedFiles.push({ path: task.path, raw, ...reason });
    log.warn(`Gave up downloading ${task.path}: ${raw}`);
    return 'ended';
  }

  /** The wait isn't random: random waits could be too short to outlast a brief outage. */
  async #waitAfter({ attempts }: DownloadTask): Promise<void> {
    const { signal } = this.#cancelling;
    const waitMs = this.#firstWaitMs * 2 ** (attempts - 1);
    await endedOrAborted(sleep(waitMs, undefined, { signal }), signal);
  }

  #phaseOf(task: DownloadTask): DownloadPhase {
    return this.#fixedPhase ?? DOWNLOAD_ITEM_PHASES[task.type];
  }

  /** Skips assets: they would add thousands of lines to the logs that players share. */
  #logSuccess(level: 'debug' | 'info', task: DownloadTask): void {
    if (task.type === 'asset') return;
    const { filesCompleted, filesTotal } = this.#progress;
    const label = `${this.#phaseOf(task)}: ${nameOf(task)}`;
    log[level](`${label} ${task.outcome} [${filesCompleted}/${filesTotal}]`);
  }
}

/** Whether the trouble is the network's or the server's, and not the file's. */
function mayPass({ reason, status = 0 }: DownloadErrorClass): boolean {
  return reason === 'network' || reason === 'timeout' || status === 429 || status >= 500;
}

function nameOf(task: DownloadTask): string {
  return task.displayName ?? path.basename(task.path);
}

async function inParallel(workers: number, work: () => Promise<void>): Promise<void> {
  await Promise.all(Array.from({ length: workers }, work));
}
