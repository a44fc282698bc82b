import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { listZipEntries } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { freeWorldFolderName, sanitizeWorldFolderName } from './world-names.ts';

const log = createLogger('Worlds');

/** Every world has it at its top. */
export const LEVEL_FILE = 'level.dat';

export interface InstalledWorld {
  folderName: string;
  /** In bytes. */
  totalSize: number;
}

/**
 * Unpacks a downloaded world beside those that are there, and deletes the archive. The folder is
 * named as in the archive, or after the project when the archive has no folder for the world.
 */
export async function installWorldArchive(
  archive: string,
  savesDir: string,
  projectName: string,
): Promise<InstalledWorld> {
  await mkdir(savesDir, { recursive: true });
  const entries = await listZipEntries(archive);
  const top = findWorldFolder(entries.map(({ fileName }) => fileName));
  const name = sanitizeWorldFolderName(top) || sanitizeWorldFolderName(projectName) || 'world';
  const folderName = freeWorldFolderName(savesDir, name);
  const worldDir = path.join(savesDir, folderName);
  // Fails when somebody else has just taken the name, so that nothing is written over.
  await mkdir(worldDir);
  try {
    const start = top && `${top}/`;
    await extractZip(archive, worldDir, (entry) =>
      entry.startsWith(start) ? entry.slice(start.length) : undefined,
    );
  } catch (error) {
    await removeAll(worldDir).catch((failure: unknown) => {
      log.warn(`Failed to remove the unfinished world ${worldDir}:`, errorMessage(failure));
    });
    throw error;
  }
  await rm(archive, { force: true }).catch((error: unknown) => {
    log.warn(`Failed to delete world zip after extraction: ${archive}`, errorMessage(error));
  });
  return { folderName, totalSize: await folderSize(worldDir) };
}

/** The one folder of an archive that is the world; empty when the archive itself is. */
function findWorldFolder(names: string[]): string {
  if (names.length === 0) throw new Error('World archive is empty');
  if (names.includes(LEVEL_FILE)) return '';
  const tops = new Set(names.map((name) => name.split('/', 1)[0]!));
  const folders = [...tops].filter((top) => names.some((name) => name.startsWith(`${top}/`)));
  if (folders.length > 1) {
    throw new Error(`World archive has multiple top-level directories: ${folders.join(', ')}`);
  }
  const [folder] = folders;
  if (folder === undefined) return '';
  // A note beside the world's folder is no part of the world.
  return tops.size === 1 || names.includes(`${folder}/${LEVEL_FILE}`) ? folder : '';
}
