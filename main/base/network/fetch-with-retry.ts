import { createLogger } from '../log.ts';
import {
  FetchError,
  httpStatusToFetchError,
  parseRetryAfter,
  toFetchError,
} from './fetch-error.ts';
import { netFetch, type NetResponse, type RequestOptions } from './net-fetch.ts';
import { retryFetch, type RetryOptions } from './retry.ts';

const log = createLogger('Net');

export interface FetchOptions extends RequestOptions, RetryOptions {
  /** For one attempt, the reading of the body included. */
  timeoutMs?: number;
  /** Logs nothing: for addresses that hold a secret. */
  silent?: boolean;
}

const DEFAULT_ATTEMPTS = 3;

/** The first answer with a status of 200 to 299, its body unread. Fails with a `FetchError`. */
export async function fetchWithRetry(
  address: string,
  options: FetchOptions = {},
): Promise<NetResponse> {
  const { maxAttempts = DEFAULT_ATTEMPTS, silent = false } = options;
  return retryFetch(
    () => attemptOnce(address, options),
    { ...options, maxAttempts },
    {
      name: 'fetchWithRetry',
      onRetry({ waitMs, attempt, kind }) {
        if (silent) return;
        log.debug(`Retrying ${address} in ${waitMs}ms`, { attempt, maxAttempts, kind });
      },
      onGiveUp(_kind, details) {
        if (!silent) log.warn(`Giving up on ${address}`, details);
      },
    },
  );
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
