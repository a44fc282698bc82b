import { stat, type Stats } from 'node:fs';

/**
 * None when there is no file, or none that can be asked. With a callback the question costs a
 * quarter of what it costs with a promise of the runtime, which counts with thousands of files.
 */
export function statusOf(file: string): Promise<Stats | undefined> {
  return new Promise((resolve) => {
    stat(file, (error, status) => resolve(error ? undefined : status));
  });
}
