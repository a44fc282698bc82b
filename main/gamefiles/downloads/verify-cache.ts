/*
 * Keeps one table from a file's path to its size, time, algorithm and hash, shared through
 * `getVerifyCache`. The table is loaded at the first lookup or record and then changed in memory
 * only. New records reach the disk when `flushVerifyCache` is called.
 */
import type { HashAlgorithm } from '../../base/files/hash.ts';
import {
  loadVersionedCache,
  persistVersionedCache,
  sameSizeAndMtime,
  type FileFacts,
  type VersionedCacheFile,
} from '../../base/files/versioned-cache.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { VERIFIED_DOWNLOADS_FILE } from '../../core/paths.ts';

const log = createLogger('Download/VerifyCache');

const SCHEMA_VERSION = 1;
const ALGORITHMS = 'sha1|sha256|sha512';

interface VerifyCacheEntry extends FileFacts {
  algorithm: HashAlgorithm;
  hash: string;
}

/** Remembers the hashes of files, so that thousands of them need not be read again. */
class VerifyCache {
  readonly #file: string;
  #loaded: VersionedCacheFile<VerifyCacheEntry> | undefined;
  #isDirty = false;

  constructor(file: string) {
    this.#file = file;
  }

  /** Undefined if the file has changed since its hash was computed. */
  lookupVerifiedHash(path: string, facts: FileFacts, algorithm: HashAlgorithm): string | undefined {
    // A hash of another algorithm is no answer: a path recorded with sha1 gives undefined when
    // asked for sha512.
    const entry = this.#cache.entries[path];
    const isCurrent = entry?.algorithm === algorithm && sameSizeAndMtime(entry, facts);
    return isCurrent ? entry.hash : undefined;
  }

  recordVerifiedHash(
    path: string,
    { size, mtimeMs }: FileFacts,
    algorithm: HashAlgorithm,
    hash: string,
  ): void {
    // There is one entry for each path, so a record with a second algorithm replaces the first.
    this.#cache.entries[path] = { size, mtimeMs, algorithm, hash };
    this.#isDirty = true;
  }

  flushVerifyCache(): void {
    if (!this.#isDirty) return;
    persistVersionedCache(this.#file, this.#cache, log);
    // Cleared only after saving, so that a save that throws can be tried again.
    this.#isDirty = false;
  }

  get #cache(): VersionedCacheFile<VerifyCacheEntry> {
    return (this.#loaded ??= loadVersionedCache(this.#file, SCHEMA_VERSION, ALGORITHMS, log));
  }
}

export const getVerifyCache = service(() => new VerifyCache(VERIFIED_DOWNLOADS_FILE));
