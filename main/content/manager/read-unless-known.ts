/*
 * Returns data about an instance's files through a per-instance cache, so that a file is read
 * again only when its size or modification time differs from its cached entry. Entries of files
 * that are gone from disk are dropped, and the cache is saved only if something was read or
 * dropped.
 */
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { sameSizeAndMtime } from '../../base/files/versioned-cache.ts';
import { createLimiter } from '../../base/limiter.ts';
import type { ContentCache } from './content-caches.ts';
import { itemPath } from './content-folders.ts';
import { log } from './content-tools.ts';

export const FILES_AT_ONCE = 8;

/**
 * The cache's entries of these files, by relative path. Files that are new or have changed are read;
 * unreadable ones are left out.
 */
export async function readUnlessKnown<E>(
  instance: InstanceRecord,
  filePaths: readonly string[],
  { cache, read }: { cache: ContentCache<E>; read: (file: string) => Promise<E> },
): Promise<Map<string, E>> {
  const entries = cache.load(instance.id);
  const limit = createLimiter(FILES_AT_ONCE);
  const found = new Map<string, E>();
  let isChanged = false;
  const readOne = async (filePath: string): Promise<void> => {
    try {
      const file = itemPath(instance, { filePath });
      const { size, mtimeMs } = await stat(file);
      let entry = entries[filePath];
      if (!entry || !sameSizeAndMtime(entry, { size, mtimeMs })) {
        // The size and time were taken before the read, so a file that changes during the read
        // looks changed the next time and is read again.
        entry = { size, mtimeMs, ...(await read(file)) };
        entries[filePath] = entry;
        isChanged = true;
      }
      found.set(filePath, entry);
    } catch (error) {
      log.debug(`Can't read ${filePath}:`, error);
    }
  };
  await Promise.all(filePaths.map((filePath) => limit(() => readOne(filePath))));
  // An entry goes only if its file is gone from disk. A file that exists but couldn't be read, or
  // wasn't asked for, keeps its entry.
  const gone = Object.keys(entries).filter(
    (filePath) => !found.has(filePath) && !existsSync(path.join(instance.directory, filePath)),
  );
  for (const filePath of gone) delete entries[filePath];
  if (isChanged || gone.length > 0) cache.save(instance.id, entries);
  return found;
}
