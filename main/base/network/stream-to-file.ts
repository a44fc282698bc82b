import { createLogger } from '../log.ts';
import { abortedByCaller, FetchError, MismatchError, toFetchError } from './fetch-error.ts';
import { fetchFile, MAX_ARCHIVE_BYTES } from './fetch-file.ts';
import { retryFetch, type RetryOptions } from './retry.ts';

const log = createLogger('Net');

export interface StreamDownloadOptions extends RetryOptions {
  /** Longest time without a byte once the body streams. */
  idleTimeoutMs?: number;
  headersTimeoutMs?: number;
  /** Added to the temporary file's name, so that parallel downloads to one path don't share it. */
  tempSuffix?: string;
  headers?: Record<string, string>;
  /** In hex. With it a download that breaks off is continued, by a later call too. */
  sha512?: string;
  /** After every chunk; the total is 0 while it is unknown. */
  onProgress?: (receivedBytes: number, totalBytes: number) => void;
}

/**
 * Downloads a file, with further attempts where they may help. The destination changes only when all
 * has arrived. Fails with a `FetchError`, or a `MismatchError` of the hash. An incomplete download
 * is kept only if a later call can continue it.
 */
export async function streamToFileWithRetry(
  address: string,
  destination: string,
  options: StreamDownloadOptions = {},
): Promise<{ bytes: number }> {
  const { maxAttempts = 4 } = options;
  const result = await retryFetch(
    (attempt) => {
      log.debug(`Downloading ${address} (attempt ${attempt}/${maxAttempts})`);
      return attemptOnce(address, destination, options);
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
  log.debug(`Finished ${address} (${result.bytes} bytes)`);
  return result;
}

async function attemptOnce(
  address: string,
  destination: string,
  { idleTimeoutMs = 30_000, sha512, onProgress, signal, ...options }: StreamDownloadOptions,
): Promise<{ bytes: number } | FetchError> {
  let bytes = 0;
  let total = 0;
  const file = {
    path: destination,
    size: 0,
    maxBytes: MAX_ARCHIVE_BYTES,
    expectedHash: sha512?.toLowerCase(),
    hashAlgorithm: 'sha512' as const,
    idleTimeoutMs,
  };
  try {
    await fetchFile(address, file, {
      ...options,
      signal,
      resume: true,
      onBytes(received, promised = 0) {
        bytes = received;
        total = promised;
        onProgress?.(received, promised);
      },
    });
    return { bytes };
  } catch (error) {
    if (signal?.aborted) return abortedByCaller(undefined, error);
    const isMismatch = error instanceof MismatchError;
    if (isMismatch && error.subject === 'Hash') throw error;
    const failure = toFetchError(error);
    if (isMismatch || (failure.kind === 'offline' && bytes > 0)) {
      const message = `Incomplete download: ${bytes}/${total || '?'} bytes`;
      return new FetchError('offline', message, { cause: error });
    }
    if (failure.kind !== 'timeout' || failure.status !== undefined) return failure;
    return new FetchError('timeout', 'Stalled - no data received', { cause: error });
  }
}
