import path from 'node:path';
import type { ContentItem } from '../../../bridge/records/content.ts';
import { errorMessage, isDiskFull } from '../../base/errors.ts';
import { entryExists } from '../../base/files/status.ts';
import { contentFolderFor, isArchive } from '../../content/manager/content-folders.ts';
import { findPackedWorld, installWorldArchive } from '../../content/worlds/world-archive.ts';
import { describePackFile, log, nameIn, type PackFile } from './modpack.ts';

/**
 * Unpacks a world that has just been downloaded for a pack, since the game lists no archives. Returns its
 * entry in the content manifest. The world is the player's own from then on, so no update of the pack
 * brings it again. Returns undefined for other files, and for an archive that stays as it is.
 */
export async function unpackWorld(
  file: PackFile,
  { folder, instanceDir, now }: { folder: string; instanceDir: string; now: string },
): Promise<ContentItem | undefined> {
  const { source, contentType, path: filePath, enabled, project } = file;
  const archive = path.join(folder, filePath);
  // Only CurseForge offers worlds. Other packs may name single files of a world.
  const isWorld = source === 'curseforge' && contentType === 'world' && isArchive(filePath);
  if (!isWorld || !enabled || !(await entryExists(archive))) return undefined;
  const saves = contentFolderFor('world');
  const projectName = project?.slug || nameIn(filePath);
  try {
    const { name } = await findPackedWorld(archive, projectName);
    // A world of that name may be the same one: from the pack's own archive, or unpacked by the player.
    for (const place of [instanceDir, folder]) {
      if (await entryExists(path.join(place, saves, name))) return undefined;
    }
    const savesDir = path.join(instanceDir, saves);
    const { folderName, totalSize: size } = await installWorldArchive(
      archive,
      savesDir,
      projectName,
    );
    const world = { ...file, path: `${saves}/${folderName}`, hashes: {}, size };
    return { ...describePackFile(world, { filePath: world.path, now }), origin: 'user' };
  } catch (error) {
    // The player can make room and try again. Any other fault would stop the pack each time.
    if (isDiskFull(error)) throw error;
    log.warn(`${filePath} stays an archive:`, errorMessage(error));
    return undefined;
  }
}
