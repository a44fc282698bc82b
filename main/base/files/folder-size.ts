import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '../errors.ts';
import { createLimiter, type Limiter } from '../limiter.ts';
import { createLogger } from '../log.ts';

const log = createLogger('Files');

/** Whoever holds it may set it to stop a running computation. */
export interface CancelToken {
  cancelled: boolean;
}

export function newCancelToken(): CancelToken {
  return { cancelled: false };
}

const QUERIES_AT_ONCE = 50;
/** Folders and files that others delete meanwhile, or that aren't ours to read. */
const EXPECTED = new Set(['ENOENT', 'EACCES', 'EPERM']);

/** Bytes of all regular files below a folder; a cancelled walk answers what it has so far. */
export function directorySize(folder: string, token = newCancelToken()): Promise<number> {
  const isCounted = (entry: Dirent): boolean => entry.isFile();
  return sumTree(folder, { token, isCounted, limit: createLimiter(QUERIES_AT_ONCE) });
}

/** The same with what symbolic links themselves take. */
export function folderSize(folder: string): Promise<number> {
  const isCounted = (entry: Dirent): boolean => entry.isFile() || entry.isSymbolicLink();
  const token = newCancelToken();
  return sumTree(folder, { token, isCounted, limit: createLimiter(QUERIES_AT_ONCE) });
}

interface Walk {
  token: CancelToken;
  isCounted: (entry: Dirent) => boolean;
  limit: Limiter;
}

async function sumTree(folder: string, walk: Walk): Promise<number> {
  if (walk.token.cancelled) return 0;
  const entries = await walk.limit(() => listFolder(folder));
  const sizes = entries.map((entry) => {
    const target = path.join(folder, entry.name);
    if (entry.isDirectory()) return sumTree(target, walk);
    return walk.isCounted(entry) ? walk.limit(() => sizeOf(target, walk.token)) : 0;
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

async function sizeOf(file: string, token: CancelToken): Promise<number> {
  if (token.cancelled) return 0;
  try {
    return (await lstat(file)).size;
  } catch {
    // Deleted meanwhile, or not ours to read.
    return 0;
  }
}
