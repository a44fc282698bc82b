import { existsSync, unlinkSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';

/** Lies in the folder of a new instance while files are copied into it. */
const MARK = '.copy-unfinished';

/**
 * When the copy fails or the program is killed meanwhile, the instance would look as if all its
 * worlds had come. Then the mark stays.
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

/** Answers true once: the player knows by then, and may play with what has come. */
export function takeBrokenOffCopy(directory: string): boolean {
  try {
    unlinkSync(path.join(directory, MARK));
    return true;
  } catch {
    // No copy was broken off.
    return false;
  }
}
