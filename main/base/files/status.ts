import { stat, statSync, type Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { errorCode } from '../errors.ts';
import { isSamePath } from './safe-paths.ts';

/**
 * Returns undefined when there is no file, or the system doesn't tell. `stat` with a callback is
 * four times as fast as the one with a promise, which matters with thousands of files.
 */
export function statusOf(file: string): Promise<Stats | undefined> {
  return new Promise((resolve) => {
    stat(file, (error, status) => resolve(error ? undefined : status));
  });
}

/**
 * Like `statusOf`, but blocks the thread. Meant for files whose folder was just read or written:
 * the system still has the answer in memory, so this is many times faster than a promise.
 */
export function statusAtOnce(file: string): Stats | undefined {
  try {
    return statSync(file, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** True also for a link that leads nowhere. Fails when the system doesn't tell. */
export async function entryExists(target: string): Promise<boolean> {
  try {
    await lstat(target);
    return true;
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return false;
  }
}

/**
 * An id that is the same for all paths that lead to one file or folder. Undefined when nothing is there,
 * and where the file system doesn't number its files.
 */
export function identityOf(file: string): string | undefined {
  try {
    // Some of Windows' numbers are too large to be exact without `bigint`.
    const status = statSync(file, { bigint: true, throwIfNoEntry: false });
    return status?.ino ? `${status.dev}:${status.ino}` : undefined;
  } catch {
    return undefined;
  }
}

/** Whether two paths lead to the same file or folder. Equal paths do, even if nothing is there. */
export function isSameFile(a: string, b: string): boolean {
  if (isSamePath(a, b)) return true;
  const identity = identityOf(a);
  return identity !== undefined && identity === identityOf(b);
}
