import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import type { HashAlgorithm } from '../../base/files/hash.ts';
import { createLogger } from '../../base/log.ts';
import { fetchText } from '../../base/network/fetch-with-retry.ts';
import { isLoopbackHost } from '../../base/network/hosts.ts';
import { endpointTable } from '../../core/endpoints.ts';
import type { ByteCallback } from './fetch-file.ts';
import { factsOf } from './file-facts.ts';
import { DownloadTask, type DownloadItemType, type DownloadResult } from './task.ts';

const log = createLogger('Download');

const CONTENT_IDLE_TIMEOUT_MS = 60_000;
const EXECUTABLE = 0o755;

/**
 * A mod, a resource pack or a jar mod. The servers of the content platforms are slower than the
 * game's own, and know no ranges.
 */
export class ContentDownloadTask extends DownloadTask {
  override resumable = false;
  override idleTimeoutMs = CONTENT_IDLE_TIMEOUT_MS;

  constructor(
    url: string,
    path: string,
    size: number,
    { sha1, sha512 }: { sha1?: string; sha512?: string },
  ) {
    super(url, path, size, 'content', sha1);
    if (!sha512) return;
    this.expectedHash = sha512.toLowerCase();
    this.hashAlgorithm = 'sha512';
  }
}

/** One object of an asset index. It is stored under its hash. */
export class AssetObjectTask extends DownloadTask {
  constructor(hash: string, size: number, assetsDir: string, name: string) {
    if (!/^[0-9a-f]{40}$/i.test(hash)) throw new Error(`Invalid hash of asset ${name}: ${hash}`);
    const object = `${hash.slice(0, 2)}/${hash}`;
    const url = `${endpointTable.MINECRAFT_RESOURCES_BASE}/${object}`;
    super(url, path.join(assetsDir, 'objects', object), size, 'asset', hash);
    this.displayName = name;
  }
}

/**
 * A library whose version doesn't say what hash it must have. Repositories keep one beside the
 * file; without one the file is only taken over a connection that nobody can change on its way.
 */
export class UncheckedLibraryTask extends DownloadTask {
  constructor(url: string, path: string, type: DownloadItemType = 'library') {
    super(url, path, 0, type);
  }

  override async shouldDownload(): Promise<boolean> {
    if (this.force) return true;
    const facts = await factsOf(this.path);
    if (!facts) return true;
    this.size = facts.size;
    this.outcome = 'cached (present)';
    return false;
  }

  override async downloadFromUrl(
    url: string,
    onBytes?: ByteCallback,
    signal?: AbortSignal,
    options?: { resume?: boolean },
  ): Promise<DownloadResult> {
    this.expectedHash = await publishedSha1(url, signal);
    if (!this.expectedHash && !isProtected(url)) {
      return this.failure(`No checksum is published for ${url}, and it isn't served over https`);
    }
    return super.downloadFromUrl(url, onBytes, signal, options);
  }
}

/** The archive of a Java runtime. */
export class JavaArchiveTask extends DownloadTask {
  constructor(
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
  ) {
    super(url, path, size, 'java');
    this.expectedHash = hash?.toLowerCase();
    this.hashAlgorithm = algorithm;
    this.displayName = filename;
  }
}

/** One file of a Java runtime. */
export class RuntimeFileTask extends DownloadTask {
  constructor(
    { url, sha1, size }: { url: string; sha1: string; size: number },
    path: string,
    { executable }: { executable: boolean },
  ) {
    super(url, path, size, 'java', sha1);
    if (executable) this.fileMode = EXECUTABLE;
  }
}

/** What a repository keeps beside the file; none when it has none or can't be asked. */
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

/** Whether nobody can change a file on its way. */
export function isProtected(url: string): boolean {
  const { protocol, hostname } = new URL(url);
  return protocol === 'https:' || isLoopbackHost(hostname);
}
