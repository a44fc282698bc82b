import { createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { TEMP_SUFFIX } from '../files/atomic.ts';
import { renameFile } from '../files/held-files.ts';
import { createLogger } from '../log.ts';
import { abortedByCaller, FetchError, toFetchError } from './fetch-error.ts';
import { statusError } from './fetch-with-retry.ts';
import { netFetch, PLAIN_BODY, type NetResponse, type ResponseHeaders } from './net-fetch.ts';
import { retryFetch, type RetryOptions } from './retry.ts';

const log = createLogger('Net');

export interface StreamDownloadOptions extends RetryOptions {
  /** Longest time without a byte once the body streams. */
  idleTimeoutMs?: number;
  headersTimeoutMs?: number;
  /** Keeps parallel downloads to one destination apart while they run. */
  tempSuffix?: string;
  headers?: Record<string, string>;
  /** After every chunk; the total is 0 while it is unknown. */
  onProgress?: (receivedBytes: number, totalBytes: number) => void;
}

/**
 * Downloads a file. The destination changes only when all has arrived; a failure, always a
 * `FetchError`, leaves nothing behind.
 */
export async function streamToFileWithRetry(
  address: string,
  destination: string,
  options: StreamDownloadOptions = {},
): Promise<{ bytes: number }> {
  const { maxAttempts = 4, tempSuffix = '' } = options;
  const temporary = destination + tempSuffix + TEMP_SUFFIX;
  try {
    await mkdir(path.dirname(destination), { recursive: true });
    const result = await retryFetch(
      (attempt) => {
        log.debug(`Downloading ${address} (attempt ${attempt}/${maxAttempts})`);
        return attemptOnce(address, temporary, options);
      },
      { ...options, maxAttempts },
      {
        name: 'streamToFileWithRetry',
        onRetry({ waitMs, attempt, kind }) {
          const next = `attempt ${attempt + 1}/${maxAttempts}, ${kind}`;
          log.info(`Retrying ${address} in ${waitMs}ms (${next})`);
        },
        onGiveUp(kind, details) {
          if (kind !== 'aborted') log.warn(`Gave up downloading ${address}`, details);
        },
      },
    );
    await renameFile(temporary, destination);
    log.debug(`Finished ${address} (${result.bytes} bytes)`);
    return result;
  } catch (error) {
    await rm(temporary, { force: true });
    throw error instanceof FetchError
      ? error
      : toFetchError(error, { callerAborted: false, timedOut: false });
  }
}

async function attemptOnce(
  address: string,
  temporary: string,
  options: StreamDownloadOptions,
): Promise<{ bytes: number } | FetchError> {
  const { headersTimeoutMs = 60_000, idleTimeoutMs = 30_000, signal } = options;
  const stalled = new AbortController();
  const stall = (): void => stalled.abort();
  let watchdog = setTimeout(stall, headersTimeoutMs);
  try {
    const response = await netFetch(address, {
      headers: { ...PLAIN_BODY, ...options.headers },
      signal: signal ? AbortSignal.any([signal, stalled.signal]) : stalled.signal,
    });
    if (!response.ok) {
      await response.discard();
      return statusError(response);
    }
    clearTimeout(watchdog);
    watchdog = setTimeout(stall, idleTimeoutMs);
    return await saveBody(response, temporary, (received, total) => {
      watchdog.refresh();
      options.onProgress?.(received, total);
    });
  } catch (error) {
    if (signal?.aborted) return abortedByCaller(undefined, error);
    if (stalled.signal.aborted) {
      return new FetchError('timeout', 'Stalled - no data received', { cause: error });
    }
    return toFetchError(error, { callerAborted: false, timedOut: false });
  } finally {
    clearTimeout(watchdog);
  }
}

async function saveBody(
  { body, headers }: NetResponse,
  temporary: string,
  onChunk: (receivedBytes: number, totalBytes: number) => void,
): Promise<{ bytes: number } | FetchError> {
  if (!body) return new FetchError('unknown', 'No response body');
  const total = expectedBytes(headers);
  let bytes = 0;
  const incomplete = (cause?: unknown): FetchError =>
    new FetchError('offline', `Incomplete download: ${bytes}/${total || '?'} bytes`, { cause });
  const counter = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      bytes += chunk.length;
      onChunk(bytes, total);
      done(null, chunk);
    },
  });
  try {
    await pipeline(body, counter, createWriteStream(temporary));
  } catch (error) {
    // A connection that ends early is one with too few bytes, however the HTTP client puts it.
    const { kind } = toFetchError(error, { callerAborted: false, timedOut: false });
    if (kind === 'offline') return incomplete(error);
    throw error;
  }
  return bytes === 0 || (total > 0 && bytes !== total) ? incomplete() : { bytes };
}

/** 0 when the server doesn't tell, or tells the length of a packed form of the content. */
function expectedBytes(headers: ResponseHeaders): number {
  const encoding = headers.get('content-encoding');
  if (encoding && encoding !== 'identity') return 0;
  return Number(headers.get('content-length')) || 0;
}
