import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';

/** Some launchers give each instance a folder with a file that describes it. */

/** Lists the folders with a file named `description`; none if `instancesDir` can't be read. */
export async function listInstanceFolders(
  instancesDir: string,
  description: string,
): Promise<string[]> {
  const names = await readdir(instancesDir).catch(() => []);
  return names.filter((name) => existsSync(path.join(instancesDir, name, description)));
}

/**
 * Returns the first folder in which instances lie: one of these places in `root`, `root` itself or, if
 * the player has chosen a single instance, the folder around it. If none has any, returns the first place.
 */
export async function firstWithInstances(
  root: string,
  places: readonly string[],
  description: string,
): Promise<string> {
  const folders = [...places, '.', '..'].map((place) => path.resolve(root, place));
  for (const folder of folders) {
    if ((await listInstanceFolders(folder, description)).length > 0) return folder;
  }
  return folders[0]!;
}
