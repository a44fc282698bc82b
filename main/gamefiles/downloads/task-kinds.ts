import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import type { HashAlgorithm } from '../../base/files/hash.ts';
import { isWholeZip } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { MAX_ARCHIVE_BYTES, type ByteCallback } from '../../base/network/fetch-file.ts';
import { fetchText } from '../../base/network/fetch-with-retry.ts';
import { isLoopbackHost } from '../../base/network/hosts.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { factsOf } from './file-facts.ts';
import { DownloadTask, type DownloadItemType, type DownloadResult } from './task.ts';

const log = createLogger('Download');

const CONTENT_IDLE_TIMEOUT_MS = 60_000;
const EXECUTABLE = 0o755;

/**
 * A mod, a resource pack or a jar mod. The servers of the content platforms are slower than the
 * game's own.
 */
export function contentTask(
  url: string,
  path: string,
  size: number,
  { sha1, sha512 }: { sha1?: string; sha512?: string },
): DownloadTask {
  const task = new DownloadTask(url, path, size, 'content', sha1);
  task.maxBytes = MAX_ARCHIVE_BYTES;
  task.idleTimeoutMs = CONTENT_IDLE_TIMEOUT_MS;
  if (sha512) {
    task.expectedHash = sha512.toLowerCase();
    task.hashAlgorithm = 'sha512';
  }
  return task;
}

/** One object of an asset index. It is stored under its hash. */
export function assetObjectTask(
  hash: string,
  size: number,
  assetsDir: string,
  name: string,
): DownloadTask {
  if (!/^[0-9a-f]{40}$/i.test(hash)) throw new Error(`Invalid hash of asset ${name}: ${hash}`);
  const object = `${hash.slice(0, 2)}/${hash}`;
  const url = `${endpointTable.MINECRAFT_RESOURCES_BASE}/${object}`;
  const task = new DownloadTask(url, path.join(assetsDir, 'objects', object), size, 'asset', hash);
  task.displayName = name;
  return task;
}

/**
 * A library for which the game's version names no hash. Repositories publish the hash beside the
 * file; if they don't, the file is only downloaded over https.
 */
export class UncheckedLibraryTask extends DownloadTask {
  /** Whether a pack or another launcher brought the file: a repair then keeps it if it is whole. */
  readonly isBrought: boolean;

  constructor(
    url: string,
    path: string,
    { type = 'library', isBrought = false }: { type?: DownloadItemType; isBrought?: boolean } = {},
  ) {
    super(url, path, 0, type);
    // Some libraries are no ZIP archives, such as text files that a loader's installer needs.
    this.isArchive = /\.(?:jar|zip)$/i.test(path);
    this.isBrought = isBrought;
  }

  override async shouldDownload(): Promise<boolean> {
    const facts = await factsOf(this.path);
    if (!facts || (this.force && !(this.isBrought && (await isWholeZip(this.path))))) return true;
    this.size = facts.size;
    this.outcome = 'cached (present)';
    return false;
  }

  override async download(onBytes?: ByteCallback, signal?: AbortSignal): Promise<DownloadResult> {
    const result = await super.download(onBytes, signal);
    // A repair may be unable to fetch the file anew. The old file then stays, if it is whole.
    if (result.success || signal?.aborted || !(await isWholeZip(this.path))) return result;
    this.outcome = 'kept (can’t be fetched anew)';
    return { success: true, path: this.path };
  }

  override async downloadFromUrl(
    url: string,
    onBytes?: ByteCallback,
    signal?: AbortSignal,
    options?: { resume?: boolean },
  ): Promise<DownloadResult> {
    this.expectedHash = await publishedSha1(url, signal);
    if (!this.expectedHash && !isProtected(url)) {
      const error = new Error(
        `No checksum is published for ${url}, and it isn't served over https`,
      );
      return { success: false, path: this.path, error };
    }
    // The right file stays: on Windows, nobody can replace it while a running game has it open.
    if (await this.existingFileMatchesHash({ sizeGate: false })) {
      return { success: true, path: this.path };
    }
    return super.downloadFromUrl(url, onBytes, signal, options);
  }
}

export function javaArchiveTask(
  url: string,
  path: string,
  size: number,
  {
    hash,
    algorithm = 'sha256',
    filename,
  }: {
    hash?: string | undefined;
    algorithm?: HashAlgorithm | undefined;
    filename: string;
  },
): DownloadTask {
  const task = new DownloadTask(url, path, size, 'java');
  task.maxBytes = MAX_ARCHIVE_BYTES;
  task.expectedHash = hash?.toLowerCase();
  task.hashAlgorithm = algorithm;
  task.displayName = filename;
  return task;
}

export function runtimeFileTask(
  { url, sha1, size }: { url: string; sha1: string; size: number },
  path: string,
  { executable }: { executable: boolean },
): DownloadTask {
  const task = new DownloadTask(url, path, size, 'java', sha1);
  if (executable) task.fileMode = EXECUTABLE;
  return task;
}

/** The hash that a repository publishes beside a file; undefined if none can be fetched. */
export async function publishedSha1(
  url: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  try {
    const text = await fetchText(`${url}.sha1`, {
      maxAttempts: 1,
      silent: true,
      ...(signal && { signal }),
    });
    return /^\s*([0-9a-f]{40})(?:\s|$)/i.exec(text)?.[1]?.toLowerCase();
  } catch (error) {
    log.debug(`No checksum beside ${url}:`, errorMessage(error));
    return undefined;
  }
}

/** Whether a download from this URL is safe from changes on its way. */
export function isProtected(url: string): boolean {
  const { protocol, hostname } = new URL(url);
  return protocol === 'https:' || isLoopbackHost(hostname);
}
