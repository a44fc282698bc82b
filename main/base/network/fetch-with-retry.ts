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
  /** For one attempt, until the head of the answer is there. The body may take longer. */
  timeoutMs?: number;
  /** Logs nothing: for addresses that hold a secret. */
  silent?: boolean;
}

const IDLE_TIMEOUT_MS = 30_000;
const DEFAULT_ATTEMPTS = 3;

/** The first answer with a status of 200 to 299, its body unread. Fails with a `FetchError`. */
export function fetchWithRetry(address: string, options: FetchOptions = {}): Promise<NetResponse> {
  return fetchAndRead(address, options, async (response) => response);
}

/** Returns the body. This and the functions below send the request again if the body breaks off. */
export function fetchBytes(address: string, options: FetchOptions = {}): Promise<Buffer> {
  return fetchAndRead(address, options, (response) => response.bytes());
}

export function fetchText(address: string, options: FetchOptions = {}): Promise<string> {
  return fetchAndRead(address, options, (response) => response.text());
}

/** The parsed JSON body. What it holds comes from outside: check what you rely on. */
export async function fetchJson<T = unknown>(
  address: string,
  options: FetchOptions = {},
): Promise<T> {
  const { status, text } = await fetchAndRead(address, options, async (response) => ({
    status: response.status,
    text: await response.text(),
  }));
  try {
    return JSON.parse(text) as T;
  } catch (cause) {
    const attempts = options.maxAttempts ?? DEFAULT_ATTEMPTS;
    throw new FetchError('unknown', 'Failed to parse JSON response', { status, attempts, cause });
  }
}

function fetchAndRead<T>(
  address: string,
  options: FetchOptions,
  read: (response: NetResponse) => Promise<T>,
): Promise<T> {
  const { maxAttempts = DEFAULT_ATTEMPTS, silent = false } = options;
  return retryFetch(
    () => attemptOnce(address, options, read),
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

async function attemptOnce<T>(
  address: string,
  options: FetchOptions,
  read: (response: NetResponse) => Promise<T>,
): Promise<T | FetchError> {
  const late = new AbortController();
  const tooLate = new DOMException('Request timed out', 'TimeoutError');
  const timer = setTimeout(() => late.abort(tooLate), options.timeoutMs ?? 10_000);
  const signal = options.signal ? AbortSignal.any([options.signal, late.signal]) : late.signal;
  try {
    const response = await netFetch(address, {
      idleTimeoutMs: IDLE_TIMEOUT_MS,
      ...options,
      signal,
    });
    clearTimeout(timer);
    if (response.ok) return await read(response);
    await response.discard();
    return statusError(response);
  } catch (error) {
    return toFetchError(error, {
      callerAborted: options.signal?.aborted ?? false,
      timedOut: late.signal.aborted,
    });
  } finally {
    clearTimeout(timer);
  }
}

export function statusError({ status, statusText, headers }: NetResponse): FetchError {
  // Some servers send no Retry-After with a 429, but say in this header how long to wait.
  const reset = status === 429 ? headers.get('x-ratelimit-reset') : undefined;
  const retryAfterMs = parseRetryAfter(headers.get('retry-after') ?? reset);
  return httpStatusToFetchError(status, { retryAfterMs, cause: statusText || undefined });
}
