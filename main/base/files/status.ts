import { stat, statSync, type Stats } from 'node:fs';
import { isSamePath } from './safe-paths.ts';

/**
 * None when there is no file, or none that can be asked. With a callback the question costs a
 * quarter of what it costs with a promise of the runtime, which counts with thousands of files.
 */
export function statusOf(file: string): Promise<Stats | undefined> {
  return new Promise((resolve) => {
    stat(file, (error, status) => resolve(error ? undefined : status));
  });
}

/**
 * Asks at once. Where the file's folder was just dealt with, the system holds the answer in memory,
 * and waiting for another thread costs many times more than the question.
 */
export function statusAtOnce(file: string): Stats | undefined {
  try {
    return statSync(file, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/**
 * Equal for all paths that lead to one file or folder, whatever their letters. None when there is
 * nothing, and where the file system numbers nothing.
 */
export function identityOf(file: string): string | undefined {
  try {
    // Windows has numbers that are only exact as big ones.
    const status = statSync(file, { bigint: true, throwIfNoEntry: false });
    return status?.ino ? `${status.dev}:${status.ino}` : undefined;
  } catch {
    return undefined;
  }
}

/** Whether two paths lead to one file or folder, or would if there were one. */
export function isSameFile(a: string, b: string): boolean {
  if (isSamePath(a, b)) return true;
  const identity = identityOf(a);
  return identity !== undefined && identity === identityOf(b);
}
