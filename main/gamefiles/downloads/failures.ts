import type {
  DownloadFailureReport,
  FailedFile,
  FailureReasonCount,
  FileFailureReason,
} from '../../../bridge/records/downloads.ts';

/** Files of an installation could not be downloaded. */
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
  /** With "http". */
  status?: number;
}

const REASONS: [RegExp, FileFailureReason][] = [
  [/hash mismatch/i, 'hash_mismatch'],
  [/timed out|timeout|ETIMEDOUT|abort/i, 'timeout'],
  [
    /ENOTFOUND|ECONNRESET|ECONNREFUSED|EAI_AGAIN|getaddrinfo|socket hang up|fetch failed|network|No response body/i,
    'network',
  ],
  // Further words of the HTTP client and the system for a connection that broke.
  [/other side closed|terminated|EPIPE|ENETUNREACH|EHOSTUNREACH|ENETDOWN/i, 'network'],
];

/** Reads the error text of a download. */
export function classifyDownloadError(text: string): DownloadErrorClass {
  const status = /^HTTP (\d{3})/.exec(text)?.[1];
  if (status) return { reason: 'http', status: Number(status) };
  return { reason: REASONS.find(([pattern]) => pattern.test(text))?.[1] ?? 'other' };
}

/** Counts failures of the same kind, most frequent first. */
export function groupFailureReasons(files: readonly FailedFile[]): FailureReasonCount[] {
  const groups = Map.groupBy(files, ({ reason, status }) => `${reason} ${status ?? ''}`);
  return Array.from(groups.values(), ([first, ...others]) => {
    const { reason, status } = first!;
    return { reason, ...(status !== undefined && { status }), count: 1 + others.length };
  }).sort((a, b) => b.count - a.count);
}
