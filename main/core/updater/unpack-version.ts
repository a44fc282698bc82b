import { existsSync } from 'node:fs';
import { chmod, readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { flushFolder } from '../../base/files/flush.ts';
import {
  addWhenComplete,
  clearHiddenLeftovers,
  hideForDeletion,
  isHidden,
  removeIfPossible,
} from '../../base/files/whole-folders.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { RELEASE_FOLDER } from './release.ts';

const log = createLogger('Updater/Cache');

const RUNTIME = platformInfo.isWindows ? 'runtime/node.exe' : 'runtime/node';

/**
 * Unpacks a release beside the other versions. Its folder appears only when it is complete. Another
 * user of the computer may unpack the same release at the same time.
 */
export async function unpackVersion(
  archive: string,
  version: string,
  versionsDir: string,
): Promise<void> {
  const inside = `${RELEASE_FOLDER}/versions/${version}/`;
  try {
    // Makes room on the disk: a power cut may have left an unfinished version there.
    await clearHiddenLeftovers(versionsDir);
    await addWhenComplete(
      versionsDir,
      () => version,
      async (place) => {
        await extractZip(archive, place, (name) =>
          name.startsWith(inside) && name !== inside ? name.slice(inside.length) : undefined,
        );
        if (!existsSync(path.join(place, 'dist/main/entry.js'))) {
          throw new Error(`Integrity: the archive doesn't hold version ${version}`);
        }
        await chmod(path.join(place, RUNTIME), 0o755);
        await flushFolder(place);
      },
    );
  } catch (error) {
    // No failure if another user's launcher has unpacked the same version meanwhile.
    if (!existsSync(path.join(versionsDir, version))) throw error;
  }
}

/**
 * Removes each unwanted version as a whole or not at all: one that stays may be started again.
 * What can't be removed yet is left to a later call: on Windows an old version may still be ending.
 * Folders of others stay: the player may have unpacked the program among the game's versions.
 */
export async function removeVersions(
  versionsDir: string,
  isUnwanted: (version: string) => boolean,
): Promise<void> {
  // An earlier call may have left folders that it could not delete.
  await clearHiddenLeftovers(versionsDir);
  // Even a damaged version of ours has `dist`. It must go, or it could never be unpacked anew.
  const versions = (await readdir(versionsDir)).filter(
    (name) => !isHidden(name) && existsSync(path.join(versionsDir, name, 'dist')),
  );
  for (const version of versions.filter(isUnwanted)) {
    try {
      await removeIfPossible(await hideForDeletion(path.join(versionsDir, version)));
      log.info(`Removed version ${version}`);
    } catch (error) {
      log.warn(`Failed to remove version ${version}:`, errorMessage(error));
    }
  }
}
