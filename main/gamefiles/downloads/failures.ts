/*
 * Reduces whatever a download throws to a reason, with an HTTP status where there is one.
 * classifyDownloadError sorts a single error, isGone judges the status it found, and
 * groupFailureReasons counts files that carry such results. DownloadIncompleteError takes a
 * finished report along to its catcher.
 */
import type {
  DownloadFailureReport,
  FailedFile,
  FailureReasonCount,
  FileFailureReason,
} from '../../../bridge/records/downloads.ts';
import { errorMessage } from '../../base/errors.ts';
import { MismatchError, toFetchError } from '../../base/network/fetch-error.ts';

export class DownloadIncompleteError extends Error {
  override name = 'DownloadIncompleteError';
  readonly code = 'DOWNLOAD_INCOMPLETE';
  readonly failure: DownloadFailureReport;

  constructor(failure: DownloadFailureReport) {
    super(`Failed to download ${failure.failed} ${failure.scope} file(s)`);
    this.failure = failure;
  }
}

export interface DownloadErrorClass {
  reason: FileFailureReason;
  /** Only with the reason "http". */
  status?: number;
}

export function classifyDownloadError(error: unknown): DownloadErrorClass {
  if (error instanceof MismatchError) {
    return { reason: error.subject === 'Size' ? 'other' : 'hash_mismatch' };
  }
  const { kind, status } = toFetchError(error);
  // The status goes before the kind: an error with status 503 becomes "http" with 503, whatever
  // its kind.
  if (status !== undefined) return { reason: 'http', status };
  if (kind === 'offline') return { reason: 'network' };
  return { reason: kind === 'timeout' ? 'timeout' : 'other' };
}

/** Whether a server says that it will never have the file. */
export function isGone({ status }: Pick<DownloadErrorClass, 'status'>): boolean {
  return status === 404 || status === 410;
}

/** Returns the text of a failure for players and the log. */
export function failureText(error: unknown): string {
  const cause = error instanceof Error && error.cause ? errorMessage(error.cause) : '';
  // "Around" caused by "disk" reads "Around: disk"; filtering drops empty parts, so no stray colon
  // remains.
  return [errorMessage(error), cause].filter(Boolean).join(': ') || 'Download failed';
}

/** Counts failures of the same kind, most frequent first. */
export function groupFailureReasons(files: readonly FailedFile[]): FailureReasonCount[] {
  // The key joins both values, so HTTP 404 and HTTP 503 are counted apart.
  const groups = Map.groupBy(files, ({ reason, status }) => `${reason} ${status ?? ''}`);
  return Array.from(groups.values(), ([first, ...others]) => {
    // A group exists only because a file fell into it, so there is a first one.
    const { reason, status } = first!;
    return { reason, ...(status !== undefined && { status }), count: 1 + others.length };
  }).sort((a, b) => b.count - a.count);
}
