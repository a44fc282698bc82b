import { setTimeout as sleep } from 'node:timers/promises';
import { abortedByCaller } from './fetch-error.ts';

const LEAST_WAIT_MS = 50;

export interface BackoffLimits {
  baseDelayMs: number;
  maxDelayMs: number;
}

/**
 * The wait after attempt number `attempt`, in ms. Random over the whole step, so that many callers
 * that failed together don't come back together.
 */
export function backoffDelay(
  attempt: number,
  { baseDelayMs, maxDelayMs }: BackoffLimits,
  retryAfterMs?: number,
): number {
  if (retryAfterMs !== undefined) return Math.min(retryAfterMs, maxDelayMs * 2);
  const step = Math.min(maxDelayMs, baseDelayMs * 2 ** (attempt - 1));
  return Math.max(LEAST_WAIT_MS, Math.random() * step);
}

/** Waits before the next attempt; the caller's signal ends the wait as `aborted`. */
export async function waitForRetry(
  ms: number,
  signal: AbortSignal | undefined,
  attempts: number,
): Promise<void> {
  try {
    await sleep(ms, undefined, signal && { signal });
  } catch (error) {
    throw abortedByCaller(attempts, error);
  }
}
