import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { addWhenComplete } from '../../base/files/whole-folders.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { listZipEntries } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { LEVEL_FILES } from './level-data.ts';
import { freeWorldFolderName, sanitizeWorldFolderName } from './world-names.ts';

const log = createLogger('Worlds');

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
  const { top, name } = await findPackedWorld(archive, projectName);
  const start = top && `${top}/`;
  const worldDir = await addWhenComplete(
    savesDir,
    () => freeWorldFolderName(savesDir, name),
    async (place) => {
      await extractZip(archive, place, (entry) =>
        entry.startsWith(start) ? entry.slice(start.length) : undefined,
      );
    },
  );
  await rm(archive, { force: true }).catch((error: unknown) => {
    log.warn(`Failed to delete world zip after extraction: ${archive}`, errorMessage(error));
  });
  return { folderName: path.basename(worldDir), totalSize: await folderSize(worldDir) };
}

/**
 * Returns the archive's folder that holds the world, and the name that this folder gets among the
 * player's worlds if it is free there. Fails if the archive holds no world, or several.
 */
export async function findPackedWorld(
  archive: string,
  projectName: string,
): Promise<{ top: string; name: string }> {
  const entries = await listZipEntries(archive);
  const top = findWorldFolder(entries.map(({ fileName }) => fileName));
  const name =
    sanitizeWorldFolderName(path.posix.basename(top)) ||
    sanitizeWorldFolderName(projectName) ||
    'world';
  return { top, name };
}

/**
 * Returns the archive's folder that holds the world; empty for a world at the archive's top.
 * Worlds in deeper folders are ignored, as they may be copies of it.
 */
function findWorldFolder(names: string[]): string {
  if (names.length === 0) throw new Error('World archive is empty');
  const levelFiles = names.filter((name) => LEVEL_FILES.includes(path.posix.basename(name)));
  const folders = [
    ...new Set(levelFiles.map((file) => (file.includes('/') ? path.posix.dirname(file) : ''))),
  ];
  const depthOf = (folder: string): number => (folder ? folder.split('/').length : 0);
  const depth = Math.min(...folders.map(depthOf));
  const [world, ...others] = folders.filter((folder) => depthOf(folder) === depth);
  if (world === undefined) throw new Error('World archive holds no world');
  if (others.length > 0) {
    const worlds = [world, ...others].join(', ');
    throw new Error(`World archive has multiple top-level directories: ${worlds}`);
  }
  return world;
}
