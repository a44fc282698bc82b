import { existsSync, readFileSync } from 'node:fs';
import type { Logger } from '../log.ts';
import { isJsonObject, writeJsonWithBackup } from './json-backup.ts';

/** Facts of a file by which a cache knows that it did not change. */
export interface FileFacts {
  size: number;
  mtimeMs: number;
}

/** What was once found out about files, by their path. */
export interface VersionedCacheFile<E extends FileFacts> {
  /** The layout of the entries. */
  schemaVersion: number;
  /** What the entries were computed with, such as the hash algorithms. */
  version: string;
  entries: Record<string, E>;
}

/** A cache of another layout or version, or one that can't be read, counts as empty. */
export function loadVersionedCache<E extends FileFacts>(
  file: string,
  schemaVersion: number,
  version: string,
  log: Logger,
): VersionedCacheFile<E> {
  try {
    const stored: unknown = existsSync(file) && JSON.parse(readFileSync(file, 'utf8'));
    if (
      isJsonObject(stored) &&
      stored.schemaVersion === schemaVersion &&
      stored.version === version &&
      isJsonObject(stored.entries)
    ) {
      return { schemaVersion, version, entries: stored.entries as Record<string, E> };
    }
  } catch (error) {
    log.warn(`Ignoring unreadable cache ${file}:`, error);
  }
  return { schemaVersion, version, entries: {} };
}

/** A cache that can't be written only costs time, so its owner need not know. */
export function persistVersionedCache(
  file: string,
  cache: VersionedCacheFile<FileFacts>,
  log: Logger,
): void {
  try {
    writeJsonWithBackup(file, cache);
  } catch (error) {
    log.warn(`Failed to persist cache ${file}:`, error);
  }
}

/** Whether a stored entry still describes the file on disk. */
export function sameSizeAndMtime(a: FileFacts, b: FileFacts): boolean {
  return a.size === b.size && a.mtimeMs === b.mtimeMs;
}
