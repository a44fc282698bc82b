import { stat, statSync, type Stats } from 'node:fs';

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
 * The same at once, for a file whose folder was just dealt with: the system holds the answer in
 * memory then, and waiting for another thread costs many times more than the question.
 */
export function statusAtOnce(file: string): Stats | undefined {
  return statSync(file, { throwIfNoEntry: false });
}
