import { createLogger } from '../log.ts';
import { backoffDelay, waitForRetry } from './backoff.ts';
import {
  abortedByCaller,
  FetchError,
  httpStatusToFetchError,
  parseRetryAfter,
  toFetchError,
} from './fetch-error.ts';
import { netFetch, type NetResponse, type RequestOptions } from './net-fetch.ts';

const log = createLogger('Net');

export interface FetchOptions extends RequestOptions {
  /** For one attempt, the reading of the body included. */
  timeoutMs?: number;
  /** The first attempt included. */
  maxAttempts?: number;
  baseDelayMs?: number;
  maxDelayMs?: number;
  /** Logs nothing: for addresses that hold a secret. */
  silent?: boolean;
}

const DEFAULT_ATTEMPTS = 3;

/** The first answer with a status of 200 to 299, its body unread. Fails with a `FetchError`. */
export async function fetchWithRetry(
  address: string,
  options: FetchOptions = {},
): Promise<NetResponse> {
  const { maxAttempts = DEFAULT_ATTEMPTS, signal, silent = false } = options;
  const limits = {
    baseDelayMs: options.baseDelayMs ?? 400,
    maxDelayMs: options.maxDelayMs ?? 6000,
  };
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    if (signal?.aborted) throw abortedByCaller(attempt - 1);
    const result = await attemptOnce(address, options);
    if (!(result instanceof FetchError)) return result;

    const error = result.afterAttempts(attempt);
    const { kind, status, retryAfterMs } = error;
    if (!error.isRetryable || attempt === maxAttempts) {
      const details = status === undefined ? { kind, attempt } : { kind, attempt, status };
      if (!silent) log.warn(`Giving up on ${address}`, details);
      throw error;
    }
    const wait = backoffDelay(attempt, limits, retryAfterMs);
    if (!silent) {
      log.debug(`Retrying ${address} in ${Math.round(wait)}ms`, { attempt, maxAttempts, kind });
    }
    await waitForRetry(wait, signal, attempt);
  }
  throw new FetchError('unknown', 'fetchWithRetry exhausted without error');
}

async function attemptOnce(
  address: string,
  options: FetchOptions,
): Promise<NetResponse | FetchError> {
  const timeout = AbortSignal.timeout(options.timeoutMs ?? 10_000);
  const signal = options.signal ? AbortSignal.any([options.signal, timeout]) : timeout;
  try {
    const response = await netFetch(address, { ...options, signal });
    if (response.ok) return response;
    await response.discard();
    return statusError(response);
  } catch (error) {
    return toFetchError(error, {
      callerAborted: options.signal?.aborted ?? false,
      timedOut: timeout.aborted,
    });
  }
}

export function statusError(response: NetResponse): FetchError {
  const retryAfterMs = parseRetryAfter(response.headers.get('retry-after'));
  return httpStatusToFetchError(response.status, retryAfterMs);
}

/** The parsed JSON body. What it holds comes from outside: check what you rely on. */
export async function fetchJson<T = unknown>(
  address: string,
  options: FetchOptions = {},
): Promise<T> {
  const response = await fetchWithRetry(address, options);
  const attempts = options.maxAttempts ?? DEFAULT_ATTEMPTS;
  try {
    return (await response.json()) as T;
  } catch (error) {
    const callerAborted = options.signal?.aborted ?? false;
    const failure = toFetchError(error, { callerAborted, timedOut: false });
    if (failure.kind !== 'unknown') throw failure.afterAttempts(attempts);
    throw new FetchError('unknown', 'Failed to parse JSON response', {
      status: response.status,
      attempts,
      cause: error,
    });
  }
}

export async function fetchText(address: string, options: FetchOptions = {}): Promise<string> {
  return (await fetchWithRetry(address, options)).text();
}
