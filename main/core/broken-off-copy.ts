import { existsSync, unlinkSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';

/** Lies in the folder of a new instance while files are copied into it. */
const MARK = '.copy-unfinished';

/**
 * Marks the folder while files are copied into it. The mark stays when that fails or the program is
 * killed: otherwise the instance would look as if all its worlds had come.
 */
export async function markedWhile(directory: string, copy: () => Promise<void>): Promise<void> {
  const mark = path.join(directory, MARK);
  await mkdir(directory, { recursive: true });
  await writeFile(mark, '');
  await copy();
  await rm(mark, { force: true });
}

export function isCopyBrokenOff(directory: string): boolean {
  return existsSync(path.join(directory, MARK));
}

/** Whether a copy was broken off. True only once: the player is told, and may go on with what has come. */
export function takeBrokenOffCopy(directory: string): boolean {
  try {
    unlinkSync(path.join(directory, MARK));
    return true;
  } catch {
    // No copy was broken off.
    return false;
  }
}
