import { setTimeout as sleep } from 'node:timers/promises';
import { abortedByCaller, FetchError, type FetchErrorKind } from './fetch-error.ts';

const LEAST_WAIT_MS = 50;

export interface RetryOptions {
  /** The first attempt included. */
  maxAttempts?: number | undefined;
  baseDelayMs?: number | undefined;
  maxDelayMs?: number | undefined;
  signal?: AbortSignal | undefined;
}

interface RetryReport {
  /** The name of the calling function, for an error. */
  name: string;
  onRetry(next: { waitMs: number; attempt: number; kind: FetchErrorKind }): void;
  /** The details are for the log. */
  onGiveUp(kind: FetchErrorKind, details: object): void;
}

/** Asks again after failures that may pass, with growing waits. Fails with the last error. */
export async function retryFetch<T>(
  attemptOnce: (attempt: number) => Promise<T | FetchError>,
  {
    maxAttempts,
    baseDelayMs = 400,
    maxDelayMs = 6000,
    signal,
  }: RetryOptions & { maxAttempts: number },
  report: RetryReport,
): Promise<T> {
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    if (signal?.aborted) throw abortedByCaller(attempt - 1);
    const result = await attemptOnce(attempt);
    if (!(result instanceof FetchError)) return result;

    const error = result.afterAttempts(attempt);
    const { kind, status, retryAfterMs, message: reason } = error;
    if (!error.isRetryable || attempt === maxAttempts) {
      report.onGiveUp(kind, { kind, attempt, ...(status === undefined ? { reason } : { status }) });
      throw error;
    }
    const waitMs = backoffDelay(attempt, { baseDelayMs, maxDelayMs }, retryAfterMs);
    report.onRetry({ waitMs: Math.round(waitMs), attempt, kind });
    try {
      await sleep(waitMs, undefined, signal && { signal });
    } catch (interruption) {
      throw abortedByCaller(attempt, interruption);
    }
  }
  throw new FetchError('unknown', `${report.name} exhausted without error`);
}

/**
 * Returns the wait after attempt number `attempt`, in ms. It is random unless the server has named
 * a time: many callers that failed together should not ask again together.
 */
export function backoffDelay(
  attempt: number,
  { baseDelayMs, maxDelayMs }: { baseDelayMs: number; maxDelayMs: number },
  retryAfterMs?: number,
): number {
  if (retryAfterMs !== undefined) return Math.min(retryAfterMs, maxDelayMs * 2);
  const step = Math.min(maxDelayMs, baseDelayMs * 2 ** (attempt - 1));
  return Math.max(LEAST_WAIT_MS, Math.random() * step);
}
