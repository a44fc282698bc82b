import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '../errors.ts';
import { createLimiter, type Limiter } from '../limiter.ts';
import { createLogger } from '../log.ts';

const log = createLogger('Files');

const QUERIES_AT_ONCE = 50;
/** Not logged: the folder was deleted meanwhile, or isn't ours to read. */
const EXPECTED = new Set(['ENOENT', 'EACCES', 'EPERM']);

/** Bytes of all regular files below a folder; an aborted walk returns what it has so far. */
export function folderSize(folder: string, signal?: AbortSignal): Promise<number> {
  return sumFolder(folder, createLimiter(QUERIES_AT_ONCE), signal);
}

async function sumFolder(folder: string, limit: Limiter, signal?: AbortSignal): Promise<number> {
  if (signal?.aborted) return 0;
  const entries = await limit(() => listFolder(folder));
  const sizes = entries.map((entry) => {
    const target = path.join(folder, entry.name);
    if (entry.isDirectory()) return sumFolder(target, limit, signal);
    return entry.isFile() ? limit(() => sizeOf(target, signal)) : 0;
  });
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

async function listFolder(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (!EXPECTED.has(errorCode(error) ?? '')) {
      log.debug(`readdir failed for ${folder}:`, errorMessage(error));
    }
    return [];
  }
}

async function sizeOf(file: string, signal?: AbortSignal): Promise<number> {
  if (signal?.aborted) return 0;
  try {
    return (await lstat(file)).size;
  } catch {
    // Deleted meanwhile, or not ours to read.
    return 0;
  }
}
