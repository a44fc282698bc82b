import { lstat, mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '../errors.ts';
import { createLimiter } from '../limiter.ts';
import { createLogger } from '../log.ts';
import { removeAll } from './held-files.ts';

const log = createLogger('Files');

const REMOVALS_AT_ONCE = 20;

/** Empties a folder. A link is replaced by a new folder: its target may be another launcher's. */
export async function emptyOwnFolder(folder: string): Promise<void> {
  const status = await lstat(folder).catch(() => undefined);
  if (status?.isSymbolicLink()) {
    await removeAll(folder);
    await mkdir(folder);
  }
  await clearDirectoryContents(folder);
}

/**
 * Empties a folder, which itself stays. An entry that can't be removed is passed over; links are
 * removed, not what they lead to.
 */
export async function clearDirectoryContents(folder: string): Promise<void> {
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    log.warn(`readdir failed for clear ${folder}:`, errorMessage(error));
    throw error;
  }
  const limit = createLimiter(REMOVALS_AT_ONCE);
  const remove = async (name: string): Promise<void> => {
    try {
      await removeAll(path.join(folder, name));
    } catch (error) {
      log.warn(`Failed to remove ${path.join(folder, name)}:`, errorMessage(error));
    }
  };
  await Promise.all(names.map((name) => limit(() => remove(name))));
}
