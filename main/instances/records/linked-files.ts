import { lstat, readdir, readlink } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { realPlace } from '../../base/files/real-place.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import type { InstanceTools } from './instance-tools.ts';

/** Another instance has a link to files that would be deleted with this one. */
export class LinkedFilesError extends VersionManagerError {
  /** The name of the other one. */
  readonly linkedFrom: string;

  constructor(id: string, linkedFrom: string) {
    super('FILES_LINKED', `Instance "${linkedFrom}" has a link to files of ${id}`);
    this.linkedFrom = linkedFrom;
  }
}

/** For a drive that has to wake up. If it stays silent, the instance can be deleted all the same. */
const PATIENCE_MS = 10_000;

/**
 * For whoever is about to delete the files of an instance: fails when another one has some of them by
 * a link, such as the worlds that both play. Of an instance whose folder is itself a link, only
 * that link is deleted.
 */
export async function assertNotLinked(id: string, { list, storage }: InstanceTools): Promise<void> {
  // If the folder of all instances is itself a link, other links may name it, or the place it leads to.
  const parents = [
    storage.getInstancesDirectory(),
    await realPlace(storage.getInstancesDirectory()),
  ];
  const folders = parents.map((parent) => path.join(parent, id));
  const check = async ({ id: other, name }: InstanceRecord): Promise<void> => {
    const places: string[] = [];
    const search = findPlaces(storage.getInstanceDirectory(other), places);
    await Promise.race([search, sleep(PATIENCE_MS, undefined, { ref: false })]);
    const isLinked = places.some((place) => folders.some((folder) => leadsInto(place, folder)));
    if (isLinked) throw new LinkedFilesError(id, name);
  };
  await Promise.all(list.records.filter((record) => record.id !== id).map(check));
}

/** Adds where an instance lies, and where the links in it and among its worlds lead. */
async function findPlaces(instance: string, places: string[]): Promise<void> {
  // A relative link starts from where its folder really lies.
  const real = await realPlace(instance);
  places.push(real);
  for (const folder of [real, path.join(real, 'saves')]) {
    // Of links only their text is read: a drive behind one may be away, or never answer.
    const isFolder = (await lstat(folder).catch(() => undefined))?.isDirectory();
    const entries = isFolder ? await readdir(folder, { withFileTypes: true }).catch(() => []) : [];
    for (const link of entries.filter((entry) => entry.isSymbolicLink())) {
      const text = await readlink(path.join(folder, link.name)).catch(() => '');
      places.push(path.resolve(folder, text));
    }
  }
}

/** Some links of Windows have the long form of a path. */
function leadsInto(place: string, folder: string): boolean {
  return isInsidePath(path.toNamespacedPath(place), path.toNamespacedPath(folder));
}
