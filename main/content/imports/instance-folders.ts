import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';

/** For launchers that give each instance a folder with a file that describes it. */

/** The names of the folders that hold such a file. A folder that can't be read has none. */
export async function listInstanceFolders(
  instancesDir: string,
  description: string,
): Promise<string[]> {
  const names = await readdir(instancesDir).catch(() => []);
  return names.filter((name) => existsSync(path.join(instancesDir, name, description)));
}

/** The first of these places in which instances lie; if there are none, simply the first. */
export async function firstWithInstances(
  places: readonly string[],
  description: string,
): Promise<string> {
  for (const place of places) {
    if ((await listInstanceFolders(place, description)).length > 0) return place;
  }
  return places[0]!;
}
