import { existsSync } from 'node:fs';
import { chmod, readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { flushFolder } from '../../base/files/flush.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { renameReplacing } from '../../base/files/move.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';

const log = createLogger('Updater/Cache');

const INCOMING = '.incoming';
const RUNTIME = platformInfo.isWindows ? 'runtime/node.exe' : 'runtime/node';

/** Unpacks a release beside the other versions. Its folder is there only once it is complete. */
export async function unpackVersion(
  archive: string,
  version: string,
  versionsDir: string,
): Promise<void> {
  const incoming = path.join(versionsDir, INCOMING);
  // Of an attempt that a power cut has ended.
  await removeAll(incoming);
  const inside = `tarnwick/versions/${version}/`;
  try {
    await extractZip(archive, incoming, (name) =>
      name.startsWith(inside) && name !== inside ? name.slice(inside.length) : undefined,
    );
    if (!existsSync(path.join(incoming, 'dist/main/entry.js'))) {
      throw new Error(`Integrity: the archive doesn't hold version ${version}`);
    }
    await chmod(path.join(incoming, RUNTIME), 0o755);
    await flushFolder(incoming);
    await renameReplacing(incoming, path.join(versionsDir, version));
  } catch (error) {
    await removeAll(incoming);
    throw error;
  }
}

/** What can't be removed goes at another time: on Windows an old version may still be ending. */
export async function removeVersions(
  versionsDir: string,
  isUnwanted: (version: string) => boolean,
): Promise<void> {
  for (const name of (await readdir(versionsDir)).filter(isUnwanted)) {
    try {
      await removeAll(path.join(versionsDir, name));
      log.info(`Removed version ${name}`);
    } catch (error) {
      log.warn(`Failed to remove version ${name}:`, errorMessage(error));
    }
  }
}
