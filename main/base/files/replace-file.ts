import { rm } from 'node:fs/promises';
import { TEMP_SUFFIX } from './atomic.ts';
import { renameReplacing } from './move.ts';

/**
 * For a file that takes long to write: `write` makes it under another name, and only when it is
 * complete does it replace the old one.
 */
export async function replaceFile(
  file: string,
  write: (temporary: string) => Promise<void>,
): Promise<void> {
  const temporary = file + TEMP_SUFFIX;
  try {
    await write(temporary);
    await renameReplacing(temporary, file);
  } catch (error) {
    // A temporary file that can't be removed does no harm: the next attempt replaces it.
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}
