import { stat } from 'node:fs';
import type { FileFacts } from '../../base/files/versioned-cache.ts';

/**
 * None when there is no file, or none that can be asked. With a callback the question costs a
 * quarter less, which counts with thousands of files.
 */
export function factsOf(file: string): Promise<FileFacts | undefined> {
  return new Promise((resolve) => {
    stat(file, (error, facts) => resolve(!error && facts.isFile() ? facts : undefined));
  });
}
