import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { DEFAULT_INSTANCE_IDS } from '../../../bridge/default-instances.ts';
import { errorCode } from '../../base/errors.ts';
import { entriesBelow } from '../../base/files/folder-entries.ts';
import { backupPath } from '../../base/files/json-backup.ts';
import { isSamePath } from '../../base/files/safe-paths.ts';

/** An empty file that marks a folder as the launcher's data folder. */
export const DATA_MARK = '.tarnwick';
export const LIBRARY = 'instances.json';

/** The instances, and the files by which `holdsData` knows them, in the order in which they arrive. */
const LAST_TO_ARRIVE = ['instances', backupPath(LIBRARY), LIBRARY, DATA_MARK];

const ALWAYS_THERE = new Set<string>(DEFAULT_INSTANCE_IDS);

/** Whether a folder holds our data, and isn't just an empty one in the place of a missing drive. */
export function holdsData(folder: string): boolean {
  return [DATA_MARK, LIBRARY].some((name) => existsSync(path.join(folder, name)));
}

/**
 * Sorts the names of a data folder's entries for a move. Until the last one has arrived, nobody takes
 * the new folder for a whole library. Whoever deletes them does so in the opposite order.
 */
export function inOrderOfArrival(names: string[]): string[] {
  return names.toSorted((a, b) => LAST_TO_ARRIVE.indexOf(a) - LAST_TO_ARRIVE.indexOf(b));
}

/**
 * Fails if a library exists, but neither it nor its backup can be read, as in a cloud folder while
 * the cloud's program isn't running. Otherwise the library would seem empty and be overwritten.
 * Fails, too, if the instances are closed to this user, and would seem to be gone: Windows moves a
 * folder together with its rights.
 */
export async function assertReadableLibrary(folder: string): Promise<void> {
  const library = path.join(folder, LIBRARY);
  try {
    await readFile(library);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    await readFile(backupPath(library)).catch(() => {
      throw error;
    });
  }
  await readdir(path.join(folder, 'instances')).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
}

/**
 * Whether a folder has a library. If so, a player who chooses the folder opens that library, and no
 * data is moved. In the default folder, a library counts only if the player has used its instances:
 * the launcher may have made it while the drive with the player's own library was missing.
 */
export async function isLibrary(folder: string, defaultDataDir: string): Promise<boolean> {
  if (!holdsData(folder)) return false;
  return !isSamePath(folder, defaultDataDir) || holdsInstances(folder);
}

/** Whether a player has made an instance there, or has files in a default instance. */
export async function holdsInstances(folder: string): Promise<boolean> {
  const instances = path.join(folder, 'instances');
  try {
    for await (const entry of entriesBelow(instances)) {
      const isFolder = entry.isDirectory();
      const isMade = entry.parentPath === instances && !ALWAYS_THERE.has(entry.name);
      // Hidden files don't count: macOS, for one, leaves .DS_Store in folders that it has shown.
      if ((!isFolder || isMade) && !entry.name.startsWith('.')) return true;
    }
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  return false;
}
