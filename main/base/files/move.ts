import { randomUUID } from 'node:crypto';
import { rename, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { removeAll, renameFile } from './held-files.ts';

const log = createLogger('Files');

const OBSTRUCTED = new Set(['EEXIST', 'EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY']);

/**
 * Renames, and replaces whatever stands at the destination. What stood there is moved aside
 * first, and put back if the rename fails.
 */
export async function renameReplacing(source: string, destination: string): Promise<void> {
  try {
    await rename(source, destination);
    return;
  } catch (error) {
    if (!OBSTRUCTED.has(errorCode(error) ?? '')) throw error;
    await replaceObstruction(source, destination);
  }
}

/** Whether a file can move from one folder to the other by a rename. */
export async function isSameFilesystem(folderA: string, folderB: string): Promise<boolean> {
  const name = `.move-probe-${randomUUID()}`;
  const from = path.join(folderA, name);
  const to = path.join(folderB, name);
  try {
    await writeFile(from, '');
    await renameFile(from, to);
    return true;
  } catch (error) {
    if (errorCode(error) === 'EXDEV') return false;
    throw error;
  } finally {
    // An empty probe that stays behind harms nobody.
    await Promise.allSettled([removeAll(from), removeAll(to)]);
  }
}

async function replaceObstruction(source: string, destination: string): Promise<void> {
  const aside = `${destination}.old-${randomUUID().slice(0, 8)}`;
  try {
    await renameFile(destination, aside);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    // Nothing is in the way. A program may hold the source open, and `renameFile` waits for it.
    return renameFile(source, destination);
  }
  try {
    await renameFile(source, destination);
  } catch (error) {
    await renameFile(aside, destination);
    throw error;
  }
  await removeAll(aside).catch((error: unknown) => {
    log.warn(`Failed to remove the replaced ${aside}:`, errorMessage(error));
  });
}
