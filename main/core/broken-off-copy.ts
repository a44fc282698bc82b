import { existsSync, unlinkSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';

/** Lies in the folder of a new instance while files are copied into it. */
const MARK = '.copy-unfinished';

/**
 * Marks the folder while files are copied into it. If copying fails or the program is killed, the
 * mark stays: it shows that worlds may be missing.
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

/** Like `isCopyBrokenOff`, but deletes the mark, so that the player is warned only once. */
export function takeBrokenOffCopy(directory: string): boolean {
  try {
    unlinkSync(path.join(directory, MARK));
    return true;
  } catch {
    // No copy was broken off.
    return false;
  }
}
