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
