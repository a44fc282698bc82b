import { existsSync } from 'node:fs';
import { opendir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { DEFAULT_INSTANCE_IDS } from '../../../bridge/default-instances.ts';
import { errorCode } from '../../base/errors.ts';
import { backupPath } from '../../base/files/json-backup.ts';
import { isSamePath } from '../../base/files/safe-paths.ts';

/** An empty file that says whose folder it is. */
export const DATA_MARK = '.tarnwick';
export const LIBRARY = 'instances.json';

const ALWAYS_THERE = new Set<string>(DEFAULT_INSTANCE_IDS);

/** Whether a folder holds our data: while a drive is missing, an empty folder may be in its place. */
export function holdsData(folder: string): boolean {
  return [DATA_MARK, LIBRARY].some((name) => existsSync(path.join(folder, name)));
}

/**
 * Fails when neither the library that lies in a folder nor its backup can be read, as in a cloud's folder
 * while the cloud's program doesn't run. The library would pass for an empty one, and be replaced by that.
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
}

/**
 * Whether a folder has a library: then choosing the folder opens that library, and moves no data. The
 * default folder may have got one while the player's drive was missing: it counts only if it was used.
 */
export async function isLibrary(folder: string, defaultDataDir: string): Promise<boolean> {
  if (!holdsData(folder)) return false;
  return !isSamePath(folder, defaultDataDir) || holdsInstances(folder);
}

/** Whether a player has made an instance there, or has files in one that is always there. */
export async function holdsInstances(folder: string): Promise<boolean> {
  const instances = path.join(folder, 'instances');
  try {
    for await (const entry of await opendir(instances, { recursive: true })) {
      const isFolder = entry.isDirectory();
      const isMade = entry.parentPath === instances && !ALWAYS_THERE.has(entry.name);
      // Systems hide files of their own in folders that they have shown.
      if ((!isFolder || isMade) && !entry.name.startsWith('.')) return true;
    }
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  return false;
}
