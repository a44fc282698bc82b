import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Logger } from '../log.ts';
import { TEMP_SUFFIX } from './atomic.ts';
import { renameFileSync } from './held-files.ts';
import { isJsonObject } from './json-backup.ts';

/** The facts that show whether a file has changed since its cache entry was made. */
export interface FileFacts {
  size: number;
  mtimeMs: number;
}

/** What was found out about files. Each entry is stored under its file's path. */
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

/**
 * Writes the cache, but doesn't wait for the disk: that can take seconds after a large download. A
 * lost cache only costs time, so a failure is only logged.
 */
export function persistVersionedCache(
  file: string,
  cache: VersionedCacheFile<FileFacts>,
  log: Logger,
): void {
  const temporary = file + TEMP_SUFFIX;
  try {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(temporary, JSON.stringify(cache));
    renameFileSync(temporary, file);
  } catch (error) {
    log.warn(`Failed to persist cache ${file}:`, error);
  }
}

/** Whether a stored entry still describes the file on disk. */
export function sameSizeAndMtime(a: FileFacts, b: FileFacts): boolean {
  return a.size === b.size && a.mtimeMs === b.mtimeMs;
}
