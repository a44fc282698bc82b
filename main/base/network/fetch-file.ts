import { rm } from 'node:fs/promises';
import { TEMP_SUFFIX } from '../files/atomic.ts';
import { Digests, fileDigest, type HashAlgorithm } from '../files/hash.ts';
import { renameReplacing } from '../files/move.ts';
import { statusAtOnce } from '../files/status.ts';
import { hasZipDirectory } from '../files/zip-read.ts';
import { createLogger } from '../log.ts';
import { FetchError, MismatchError, tooLong } from './fetch-error.ts';
import { statusError } from './fetch-with-retry.ts';
import { netFetch, PLAIN_BODY, type NetResponse, type ResponseHeaders } from './net-fetch.ts';
import { saveBody } from './save-body.ts';

const log = createLogger('Download');

/** What is known of a file before it is there. */
export interface ExpectedFile {
  path: string;
  /** In bytes; 0 when unknown. Not checked where a hash is known: the size may be wrong. */
  size: number;
  /** A download beyond this is given up, whatever `size` says: a faulty server may never stop. */
  maxBytes: number;
  /** In lower-case hex. */
  expectedHash: string | undefined;
  hashAlgorithm: HashAlgorithm;
  /**
   * If true and no hash is known, anything but a ZIP archive is refused: filters of schools and
   * firms answer a blocked download with a page, as if that were the file.
   */
  isArchive?: boolean;
  /** Longest pause between two pieces of the file. */
  idleTimeoutMs: number;
  /** Permissions; the system's default when absent. */
  fileMode?: number | undefined;
  /** If true, a power cut may empty the file: it gets its name while it is in memory alone. */
  mayBeLost?: boolean;
}

/** Receives how many bytes of the file have arrived so far, and how many the server promises. */
export type ByteCallback = (bytes: number, promised?: number) => void;

export interface FetchFileOptions {
  onBytes: ByteCallback;
  signal: AbortSignal | undefined;
  /** Continues the incomplete file of an earlier attempt, if a hash is known to check the whole. */
  resume: boolean;
  headers?: Record<string, string> | undefined;
  headersTimeoutMs?: number | undefined;
  /** Added to the temporary file's name, so that parallel downloads to one path don't share it. */
  tempSuffix?: string | undefined;
}

/** The largest archive that is downloaded: the limit of ZIP without 64-bit fields. */
export const MAX_ARCHIVE_BYTES = 4 * 1024 ** 3;

const HEADERS_TIMEOUT_MS = 60_000;
/** The statuses with which servers, or filters on the way, refuse to continue a file. */
const RANGE_REFUSED = new Set([400, 403, 404, 416, 500, 501]);

/**
 * Downloads a file from one address. Nothing at its path changes until it is complete and checked.
 * Returns how it was checked, for the log. Fails with a `FetchError` if the server refuses, with a
 * `MismatchError` if the file is wrong, or else with the error of the HTTP client or the disk.
 */
export async function fetchFile(
  url: string,
  file: ExpectedFile,
  options: FetchFileOptions,
): Promise<string> {
  const temporary = file.path + (options.tempSuffix ?? '') + TEMP_SUFFIX;
  // What had arrived stays until the server sends the whole: another one may be able to go on.
  const startAnew = (): Promise<string> => fetchFile(url, file, { ...options, resume: false });

  const mayContinue = options.resume && file.expectedHash !== undefined;
  const offset = (mayContinue && statusAtOnce(temporary)?.size) || 0;
  if (offset > 0 && file.size > 0 && offset >= file.size) {
    if ((await fileDigest(temporary, file.hashAlgorithm)) !== file.expectedHash) return startAnew();
    await renameReplacing(temporary, file.path);
    options.onBytes(file.size);
    return 'resumed (checksum verified)';
  }

  const response = await netFetch(url, {
    headers: {
      ...PLAIN_BODY,
      ...(offset > 0 && { range: `bytes=${offset}-` }),
      ...options.headers,
    },
    cache: 'no-store',
    signal: options.signal,
    headersTimeoutMs: options.headersTimeoutMs ?? HEADERS_TIMEOUT_MS,
    idleTimeoutMs: file.idleTimeoutMs,
  });
  if (offset > 0 && RANGE_REFUSED.has(response.status)) {
    await response.discard();
    log.debug(`Resume rejected for ${file.path} (HTTP ${response.status}), restarting from zero`);
    return startAnew();
  }
  if (!response.ok) {
    await response.discard();
    throw statusError(response);
  }
  const isContinued = offset > 0 && response.status === 206;
  try {
    await receive(response, temporary, file, {
      offset: isContinued ? offset : 0,
      onBytes: options.onBytes,
    });
  } catch (error) {
    // What an earlier attempt left may have been a part of another file.
    if (isContinued && error instanceof MismatchError) return startAnew();
    throw error;
  }
  await renameReplacing(temporary, file.path);
  if (isContinued) return 'resumed (checksum verified)';
  return `downloaded (${file.expectedHash ? 'checksum' : 'size'} verified)`;
}

/** Saves the body and checks it; what isn't right is deleted. */
async function receive(
  { body, headers }: NetResponse,
  temporary: string,
  { size, maxBytes, expectedHash, hashAlgorithm, isArchive, fileMode, mayBeLost }: ExpectedFile,
  { offset, onBytes }: { offset: number; onBytes: ByteCallback },
): Promise<void> {
  if (!body) throw new FetchError('offline', 'No response body');
  // A continued file is hashed at the end: its beginning didn't pass through here.
  const digests = expectedHash && offset === 0 ? new Digests([hashAlgorithm]) : undefined;
  const length = expectedBytes(headers);
  const promised = length > 0 ? offset + length : 0;
  let bytes = offset;
  try {
    await saveBody(body, temporary, {
      flags: offset > 0 ? 'a' : 'w',
      mode: fileMode,
      mayBeLost,
      onChunk: (chunk) => {
        bytes += chunk.length;
        if (bytes > maxBytes) throw tooLong(maxBytes);
        digests?.update(chunk);
        onBytes(bytes, promised);
      },
    });
  } catch (error) {
    // The next attempt continues an incomplete file only if a hash is known.
    if (!expectedHash || bytes > maxBytes) await rm(temporary, { force: true });
    throw error;
  }

  let mismatch: MismatchError | undefined;
  if (expectedHash) {
    const hash = digests
      ? digests.hex()[hashAlgorithm]
      : await fileDigest(temporary, hashAlgorithm);
    if (hash !== expectedHash) mismatch = new MismatchError('Hash', expectedHash, hash);
  } else if (bytes === 0 || (size > 0 && bytes !== size)) {
    mismatch = new MismatchError('Size', size || 'non-empty', bytes);
  } else if (isArchive && !(await hasZipDirectory(temporary))) {
    const type = headers.get('content-type') ?? 'another file';
    mismatch = new MismatchError('Type', 'a ZIP archive', type);
  }
  if (!mismatch) return;
  await rm(temporary, { force: true });
  throw mismatch;
}

/** 0 when the server doesn't tell, or tells the length of a packed form of the content. */
function expectedBytes(headers: ResponseHeaders): number {
  const encoding = headers.get('content-encoding');
  if (encoding && encoding !== 'identity') return 0;
  return Number(headers.get('content-length')) || 0;
}
