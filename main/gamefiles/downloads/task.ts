import { errorMessage } from '../../base/errors.ts';
import { TEMP_SUFFIX } from '../../base/files/atomic.ts';
import { fileDigest, type HashAlgorithm } from '../../base/files/hash.ts';
import { statusAtOnce } from '../../base/files/status.ts';
import type { FileFacts } from '../../base/files/versioned-cache.ts';
import { createLogger } from '../../base/log.ts';
import { fetchFile, type ByteCallback, type ExpectedFile } from '../../base/network/fetch-file.ts';
import { claimDestination } from './destinations.ts';
import { classifyDownloadError, failureText, isGone } from './failures.ts';
import { factsOf } from './file-facts.ts';
import { getVerifyCache } from './verify-cache.ts';

const log = createLogger('Download');

export type DownloadItemType =
  'client' | 'library' | 'asset' | 'native' | 'java' | 'asset_index' | 'logging_config' | 'content';

export type DownloadResult =
  { success: true; path: string } | { success: false; path: string; error: unknown };

/** One file that must be on disk: where it comes from, where it goes and what proves it right. */
export class DownloadTask implements ExpectedFile {
  readonly url: string;
  /** Absolute. */
  readonly path: string;
  size: number;
  /** Far more than any file of the game or a loader has. */
  maxBytes = 512 * 1024 ** 2;
  readonly type: DownloadItemType;
  readonly sha1: string | undefined;
  expectedHash: string | undefined;
  hashAlgorithm: HashAlgorithm = 'sha1';
  isArchive = false;
  /** Tried in their order after `url`. */
  fallbackUrls: string[] = [];
  /** True if the file's folder didn't exist: there is no partial download to continue. */
  startsFresh = false;
  idleTimeoutMs = 30_000;
  /** Downloads the file even when it is there and right. */
  force = false;
  /** Reads an existing file again, even if its size and time are those of the last check. */
  isSuspect = false;
  /** Calls of `download`, counted anew from each one that has brought the file further. */
  attempts = 0;
  /** What became of the file, for the log. */
  outcome = '';
  /** Shown in place of the file's name. */
  displayName: string | undefined;
  fileMode: number | undefined;
  /** How much of the file was there when `attempts` last began anew. */
  #furthest = 0;

  constructor(url: string, path: string, size: number, type: DownloadItemType, sha1?: string) {
    this.url = url;
    this.path = path;
    // The size may be missing in the JSON that it comes from, although its type is `number`.
    this.size = size || 0;
    this.type = type;
    this.sha1 = sha1;
    this.expectedHash = sha1?.toLowerCase() || undefined;
  }

  get verifiable(): boolean {
    return this.expectedHash !== undefined;
  }

  /** Flushing thousands of assets would take long, and Java's files are checked at each launch. */
  get mayBeLost(): boolean {
    return this.type === 'asset' || this.type === 'java';
  }

  get mirrored(): boolean {
    return this.fallbackUrls.length > 0;
  }

  /** Whether the file is missing, or not the right one. */
  async shouldDownload(): Promise<boolean> {
    if (this.force) return true;
    const facts = await factsOf(this.path);
    if (!facts) return true;
    if (this.verifiable) return !(await this.#matchesHash(facts, { sizeGate: true }));
    this.outcome = 'cached (no checksum)';
    return false;
  }

  /** With the size gate, a file of another size than expected isn't read at all. */
  async existingFileMatchesHash(options: { sizeGate: boolean }): Promise<boolean> {
    const facts = await factsOf(this.path);
    return facts !== undefined && this.#matchesHash(facts, options);
  }

  /** Tries every URL once. Never throws: the result contains the error. */
  async download(onBytes: ByteCallback = () => {}, signal?: AbortSignal): Promise<DownloadResult> {
    this.attempts++;
    try {
      return await claimDestination(this.path, signal, async ({ hadToWait }) => {
        if (!hadToWait || (await this.shouldDownload())) {
          return this.#downloadFromAny(onBytes, signal);
        }
        onBytes(this.size);
        return { success: true, path: this.path };
      });
    } catch (error) {
      return { success: false, path: this.path, error };
    }
  }

  async downloadFromUrl(
    url: string,
    onBytes: ByteCallback = () => {},
    signal?: AbortSignal,
    { resume = true }: { resume?: boolean } = {},
  ): Promise<DownloadResult> {
    try {
      const mayResume = resume && !this.startsFresh;
      this.startsFresh = false;
      this.outcome = await fetchFile(url, this, { onBytes, signal, resume: mayResume });
      this.#rememberHash();
      return { success: true, path: this.path };
    } catch (error) {
      return { success: false, path: this.path, error };
    }
  }

  async #matchesHash(facts: FileFacts, { sizeGate }: { sizeGate: boolean }): Promise<boolean> {
    if (!this.expectedHash) return false;
    if (sizeGate && this.size > 0 && facts.size !== this.size) return false;
    const cache = getVerifyCache();
    let hash = this.isSuspect
      ? undefined
      : cache.lookupVerifiedHash(this.path, facts, this.hashAlgorithm);
    if (hash === undefined) {
      try {
        hash = await fileDigest(this.path, this.hashAlgorithm);
      } catch (error) {
        log.debug(`Can't read ${this.path}:`, errorMessage(error));
        return false;
      }
      cache.recordVerifiedHash(this.path, facts, this.hashAlgorithm, hash);
    }
    if (hash !== this.expectedHash) return false;
    this.outcome = 'cached (checksum matched)';
    return true;
  }

  async #downloadFromAny(
    onBytes: ByteCallback,
    signal: AbortSignal | undefined,
  ): Promise<DownloadResult> {
    let source = this.url;
    let result = await this.downloadFromUrl(source, onBytes, signal);
    for (const url of this.fallbackUrls) {
      if (result.success || signal?.aborted) break;
      const next = await this.downloadFromUrl(url, onBytes, signal);
      // The file only counts as gone if every server says so.
      if (next.success || !isGone(classifyDownloadError(next.error))) {
        [source, result] = [url, next];
      }
    }
    if (!result.success && !signal?.aborted) {
      this.#countAnewIfFurther();
      // The log leaves out the query: it may contain a key.
      const address = source.replace(/[?#].*/s, '');
      log.warn(`Download failed for ${this.path}: ${failureText(result.error)} (${address})`);
    }
    return result;
  }

  /** Asks for a hundredth more, so that a server that sends single bytes is given up in the end. */
  #countAnewIfFurther(): void {
    const arrived = statusAtOnce(this.path + TEMP_SUFFIX)?.size ?? 0;
    if (arrived <= this.#furthest * 1.01) return;
    this.#furthest = arrived;
    this.attempts = 1;
  }

  #rememberHash(): void {
    const facts = this.expectedHash && statusAtOnce(this.path);
    if (!facts) return;
    getVerifyCache().recordVerifiedHash(this.path, facts, this.hashAlgorithm, this.expectedHash!);
  }
}
