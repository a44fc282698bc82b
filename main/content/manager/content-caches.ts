import path from 'node:path';
import { removeFileSync } from '../../base/files/held-files.ts';
import { isSafeName } from '../../base/files/names.ts';
import {
  loadVersionedCache,
  persistVersionedCache,
  type FileFacts,
} from '../../base/files/versioned-cache.ts';
import { createLogger } from '../../base/log.ts';
import { CONTENT_CACHE_DIR } from '../../core/paths.ts';
import type { IdentifyingHashes } from '../platforms/curseforge-fingerprint.ts';
import type { ModMetadata } from './mod-metadata.ts';

const hashLog = createLogger('Content/HashCache');
const metadataLog = createLogger('Content/ModMetadataCache');

const SCHEMA_VERSION = 1;
const HASHES = 'sha1+sha512+murmur2';
const METADATA_VERSION = '1';

/** What was found out about the files of an instance, by their relative path. */
export type CacheEntries<E> = Record<string, FileFacts & E>;
/** `sameSizeAndMtime` tells whether an entry is still good. */
export type ContentHashEntries = CacheEntries<IdentifyingHashes>;
export type ModMetadataEntries = CacheEntries<{ info: ModMetadata }>;

export function loadContentHashCache(instanceId: string): ContentHashEntries {
  const file = contentHashCachePath(instanceId);
  return loadVersionedCache<ContentHashEntries[string]>(file, SCHEMA_VERSION, HASHES, hashLog)
    .entries;
}

/** A failure is only logged. */
export function saveContentHashCache(instanceId: string, entries: ContentHashEntries): void {
  const cache = { schemaVersion: SCHEMA_VERSION, version: HASHES, entries };
  persistVersionedCache(contentHashCachePath(instanceId), cache, hashLog);
}

export function loadModMetadataCache(instanceId: string): ModMetadataEntries {
  const file = modMetadataCachePath(instanceId);
  return loadVersionedCache<ModMetadataEntries[string]>(
    file,
    SCHEMA_VERSION,
    METADATA_VERSION,
    metadataLog,
  ).entries;
}

/** A failure is only logged. */
export function saveModMetadataCache(instanceId: string, entries: ModMetadataEntries): void {
  const cache = { schemaVersion: SCHEMA_VERSION, version: METADATA_VERSION, entries };
  persistVersionedCache(modMetadataCachePath(instanceId), cache, metadataLog);
}

const contentHashCachePath = cacheFile('hashes');
const modMetadataCachePath = cacheFile('mod-metadata');
export const updateCheckCachePath = cacheFile('updates');
export const modScanCachePath = cacheFile('mod-scan');

/** For an instance that is deleted or emptied: the next one with its id is another. */
export function removeContentCaches(instanceId: string): void {
  const caches = [
    contentHashCachePath,
    modMetadataCachePath,
    updateCheckCachePath,
    modScanCachePath,
  ];
  for (const pathOf of caches) {
    removeFileSync(pathOf(instanceId));
  }
}

function cacheFile(kind: string): (instanceId: string) => string {
  return (instanceId) => {
    if (!isSafeName(instanceId)) throw new Error(`Invalid instance id: ${instanceId}`);
    return path.join(CONTENT_CACHE_DIR, kind, `${instanceId}.json`);
  };
}
