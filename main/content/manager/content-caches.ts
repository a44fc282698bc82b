/*
 * Keeps facts about an instance's files on disk, in one JSON file for each kind of cache and
 * instance. `ContentCache` loads and saves entries for two of the kinds, while for the other two
 * only the path is made here. All four paths come from `cacheFile`, and `removeContentCaches`
 * deletes all four files together.
 */
import path from 'node:path';
import { removeFileSync } from '../../base/files/held-files.ts';
import { isSafeName } from '../../base/files/names.ts';
import {
  loadVersionedCache,
  persistVersionedCache,
  type FileFacts,
} from '../../base/files/versioned-cache.ts';
import { createLogger, type Logger } from '../../base/log.ts';
import { CONTENT_CACHE_DIR } from '../../core/paths.ts';
import type { IdentifyingHashes } from '../platforms/curseforge-fingerprint.ts';
import type { ModMetadata } from './mod-metadata.ts';

const SCHEMA_VERSION = 1;

/** Entries by their file's relative path. `sameSizeAndMtime` tells whether an entry is valid. */
export type FileEntries<E> = Record<string, FileFacts & E>;

/** Keeps for each instance what was found out about its files. */
export class ContentCache<E> {
  /**
   * A function in a field, not a method, so `removeContentCaches` can pass it on without its
   * object.
   */
  readonly pathOf: (instanceId: string) => string;
  readonly #version: string;
  readonly #log: Logger;

  constructor(options: { kind: string; version: string; log: Logger }) {
    this.pathOf = cacheFile(options.kind);
    this.#version = options.version;
    this.#log = options.log;
  }

  load(instanceId: string): FileEntries<E> {
    const file = this.pathOf(instanceId);
    return loadVersionedCache<FileFacts & E>(file, SCHEMA_VERSION, this.#version, this.#log)
      .entries;
  }

  /** A failure is only logged. */
  save(instanceId: string, entries: FileEntries<E>): void {
    const cache = { schemaVersion: SCHEMA_VERSION, version: this.#version, entries };
    persistVersionedCache(this.pathOf(instanceId), cache, this.#log);
  }
}

export const hashCache = new ContentCache<IdentifyingHashes>({
  kind: 'hashes',
  version: 'sha1+sha512+murmur2',
  log: createLogger('Content/HashCache'),
});
export const modMetadataCache = new ContentCache<{ info: ModMetadata }>({
  kind: 'mod-metadata',
  version: '1',
  log: createLogger('Content/ModMetadataCache'),
});
export const updateCheckCachePath = cacheFile('updates');
export const modScanCachePath = cacheFile('mod-scan');

/** For an instance that is deleted or emptied: a new one may get the same id. */
export function removeContentCaches(instanceId: string): void {
  // A new kind of cache must be added here, or its file outlives the instance.
  const paths = [hashCache.pathOf, modMetadataCache.pathOf, updateCheckCachePath, modScanCachePath];
  for (const pathOf of paths) removeFileSync(pathOf(instanceId));
}

/**
 * Returns a function that maps an instance to its file: kind `hashes` and id `a` give
 * `hashes/a.json` in the cache folder. The id is checked at each call, since it becomes part of a
 * path that is written and deleted.
 */
function cacheFile(kind: string): (instanceId: string) => string {
  return (instanceId) => {
    if (!isSafeName(instanceId)) throw new Error(`Invalid instance id: ${instanceId}`);
    return path.join(CONTENT_CACHE_DIR, kind, `${instanceId}.json`);
  };
}
