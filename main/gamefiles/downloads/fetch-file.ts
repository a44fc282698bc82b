import { statSync, type Stats } from 'node:fs';
import { rm } from 'node:fs/promises';
import { TEMP_SUFFIX } from '../../base/files/atomic.ts';
import { Digests, fileDigest, type HashAlgorithm } from '../../base/files/hash.ts';
import { renameReplacing } from '../../base/files/move.ts';
import { createLogger } from '../../base/log.ts';
import { netFetch, PLAIN_BODY, type NetResponse } from '../../base/network/net-fetch.ts';
import { saveBody } from './save-body.ts';
import { getVerifyCache } from './verify-cache.ts';

const log = createLogger('Download');

/** What is known of a file before it is there. */
export interface ExpectedFile {
  path: string;
  /** In bytes; 0 when unknown. */
  size: number;
  /** In lower-case hex. */
  expectedHash: string | undefined;
  hashAlgorithm: HashAlgorithm;
  /** Longest pause between two pieces of the file. */
  idleTimeoutMs: number;
  /** Permissions; the system's default when absent. */
  fileMode: number | undefined;
}

/** Gets the bytes of the file that have arrived so far, and how many the server promises. */
export type ByteCallback = (bytes: number, promised?: number) => void;

export interface FetchFileOptions {
  onBytes: ByteCallback;
  signal: AbortSignal | undefined;
  /** Goes on with what an earlier attempt left behind. */
  resume: boolean;
}

const HEADERS_TIMEOUT_MS = 60_000;
/** With these a server refuses to continue a file. */
const RANGE_REFUSED = new Set([400, 404, 416, 501]);

/**
 * Downloads a file from one address. It takes its place only when all of it is there and right.
 * Answers, for the log, how that was found out.
 */
export async function fetchFile(
  url: string,
  file: ExpectedFile,
  options: FetchFileOptions,
): Promise<string> {
  const temporary = file.path + TEMP_SUFFIX;
  const startAnew = async (): Promise<string> => {
    await rm(temporary, { force: true });
    return fetchFile(url, file, { ...options, resume: false });
  };

  const mayContinue = options.resume && file.expectedHash !== undefined;
  const offset = (mayContinue && statAtOnce(temporary)?.size) || 0;
  if (offset > 0 && file.size > 0 && offset >= file.size) {
    if ((await fileDigest(temporary, file.hashAlgorithm)) !== file.expectedHash) return startAnew();
    await putInPlace(temporary, file);
    options.onBytes(file.size);
    return 'resumed (checksum verified)';
  }

  const response = await netFetch(url, {
    headers: {
      ...PLAIN_BODY,
      ...(offset > 0 && { range: `bytes=${offset}-` }),
    },
    cache: 'no-store',
    signal: options.signal,
    headersTimeoutMs: HEADERS_TIMEOUT_MS,
    idleTimeoutMs: file.idleTimeoutMs,
  });
  if (offset > 0 && RANGE_REFUSED.has(response.status)) {
    await response.discard();
    log.debug(`Resume rejected for ${file.path} (HTTP ${response.status}), restarting from zero`);
    return startAnew();
  }
  if (!response.ok) {
    await response.discard();
    throw new Error(`HTTP ${response.status}: ${response.statusText}`);
  }
  const isContinued = offset > 0 && response.status === 206;
  await receive(response, temporary, file, {
    offset: isContinued ? offset : 0,
    onBytes: options.onBytes,
  });
  await putInPlace(temporary, file);
  if (isContinued) return 'resumed (checksum verified)';
  return `downloaded (${file.expectedHash ? 'checksum' : 'size'} verified)`;
}

/** Saves the body and checks it; what isn't right is deleted. */
async function receive(
  { body, headers }: NetResponse,
  temporary: string,
  { size, expectedHash, hashAlgorithm, fileMode }: ExpectedFile,
  { offset, onBytes }: { offset: number; onBytes: ByteCallback },
): Promise<void> {
  if (!body) throw new Error('No response body');
  // The beginning of a continued file didn't pass through here.
  const digests = expectedHash && offset === 0 ? new Digests([hashAlgorithm]) : undefined;
  const length = Number(headers.get('content-length'));
  const promised = length > 0 ? offset + length : 0;
  let bytes = offset;
  await saveBody(body, temporary, {
    flags: offset > 0 ? 'a' : 'w',
    mode: fileMode,
    onChunk: (chunk) => {
      digests?.update(chunk);
      bytes += chunk.length;
      onBytes(bytes, promised);
    },
  });

  let mismatch: string | undefined;
  if (expectedHash) {
    const hash = digests
      ? digests.hex()[hashAlgorithm]
      : await fileDigest(temporary, hashAlgorithm);
    if (hash !== expectedHash) mismatch = `Hash mismatch: expected ${expectedHash}, got ${hash}`;
  } else if (bytes === 0 || (size > 0 && bytes !== size)) {
    mismatch = `Size mismatch: expected ${size || 'non-empty'}, got ${bytes}`;
  }
  if (mismatch === undefined) return;
  await rm(temporary, { force: true });
  throw new Error(mismatch);
}

async function putInPlace(temporary: string, file: ExpectedFile): Promise<void> {
  await renameReplacing(temporary, file.path);
  if (!file.expectedHash) return;
  const facts = statAtOnce(file.path);
  if (!facts) return;
  getVerifyCache().recordVerifiedHash(file.path, facts, file.hashAlgorithm, file.expectedHash);
}

/**
 * Waiting for another thread costs many times more than this question, whose answer the system
 * holds in memory: it has just dealt with the folder.
 */
function statAtOnce(file: string): Stats | undefined {
  return statSync(file, { throwIfNoEntry: false });
}
