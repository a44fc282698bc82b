import type { DownloadItemType, DownloadTask } from './task.ts';

export type DownloadPhase =
  | 'preparing'
  | 'java'
  | 'client'
  | 'libraries'
  | 'assets'
  | 'natives'
  | 'content'
  | 'modpack_download'
  | 'modpack_extract'
  | 'complete'
  | 'error';

export const DOWNLOAD_ITEM_PHASES: Record<DownloadItemType, DownloadPhase> = {
  client: 'client',
  library: 'libraries',
  native: 'natives',
  asset: 'assets',
  asset_index: 'assets',
  logging_config: 'assets',
  java: 'java',
  content: 'content',
};

export interface DownloadJobProgress {
  phase: DownloadPhase;
  currentFile: string;
  filesCompleted: number;
  /** Includes the files that were there already. */
  filesTotal: number;
  bytesDownloaded: number;
  bytesTotal: number;
  /** Bytes per second. */
  speed: number;
  percentage: number;
  /** Set while the files on disk are being checked. */
  verifying?: true;
}

/** Shortest time between two reports, apart from those of finished files. */
const DOWNLOAD_PROGRESS_INTERVAL_MS = 100;
const SPEED_WINDOW_MS = 500;

/** Counts a download job's files and bytes, and reports them. */
export class JobProgress {
  phase: DownloadPhase = 'preparing';
  currentFile = '';
  filesCompleted = 0;
  filesTotal = 0;
  onProgress: ((progress: DownloadJobProgress) => void) | undefined;
  #bytesTotal = 0;
  #bytesDone = 0;
  /** Sizes that became known only during the download. */
  readonly #learnedSizes = new Map<DownloadTask, number>();
  /** The bytes that each task has reported so far. */
  readonly #reported = new Map<DownloadTask, number>();
  #speed = 0;
  #window = { start: 0, bytes: 0 };
  #lastReport = -Infinity;

  expect(tasks: readonly DownloadTask[]): void {
    this.filesTotal += tasks.length;
    for (const { size } of tasks) this.#bytesTotal += size;
  }

  /** Called when the downloads begin. */
  startSpeed(): void {
    this.#window = { start: performance.now(), bytes: 0 };
  }

  countPresent({ size }: DownloadTask): void {
    this.filesCompleted++;
    this.#bytesDone += size;
  }

  learnSize(task: DownloadTask, size: number): void {
    if (task.size > 0) return;
    this.#bytesTotal += size - (this.#learnedSizes.get(task) ?? 0);
    this.#learnedSizes.set(task, size);
  }

  countBytes(task: DownloadTask, bytes: number): void {
    const added = bytes - (this.#reported.get(task) ?? 0);
    this.#reported.set(task, bytes);
    this.#bytesDone += added;
    this.#updateSpeed(added);
  }

  /** The bytes of a failed attempt still count: the next attempt mostly continues the file. */
  countFailure(): void {
    // While the network is down, no bytes arrive to update the speed: it would keep its last value.
    this.#updateSpeed(0);
    this.report();
  }

  /** Reports the figures, unless that was done just before. */
  report(changes?: Partial<DownloadJobProgress>): void {
    if (!this.onProgress) return;
    if (performance.now() - this.#lastReport >= DOWNLOAD_PROGRESS_INTERVAL_MS) {
      this.reportNow(changes);
    }
  }

  reportNow(changes: Partial<DownloadJobProgress> = {}): void {
    if (!this.onProgress) return;
    this.#lastReport = performance.now();
    // With files of unknown size, more bytes can arrive than the total says.
    const bytesTotal = this.#bytesTotal && Math.max(this.#bytesTotal, this.#bytesDone);
    this.onProgress({
      phase: this.phase,
      currentFile: this.currentFile,
      filesCompleted: this.filesCompleted,
      filesTotal: this.filesTotal,
      bytesDownloaded: this.#bytesDone,
      bytesTotal,
      speed: this.#speed,
      percentage: bytesTotal && (this.#bytesDone / bytesTotal) * 100,
      ...changes,
    });
  }

  #updateSpeed(added: number): void {
    // `added` is negative when a download starts anew. Its earlier bytes still count for the speed.
    this.#window.bytes += Math.max(0, added);
    const now = performance.now();
    const passed = now - this.#window.start;
    if (passed < SPEED_WINDOW_MS) return;
    this.#speed = (this.#window.bytes / passed) * 1000;
    this.#window = { start: now, bytes: 0 };
  }
}
