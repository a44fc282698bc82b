import { lstat, readlink } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { within } from '../../base/clock.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { realPlace } from '../../base/files/real-place.ts';
import { isInsidePath, isSamePath } from '../../base/files/safe-paths.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import type { InstanceTools } from './instance-tools.ts';

/** Another instance has a link to files that would be deleted with this one. */
export class LinkedFilesError extends VersionManagerError {
  /** The name of the instance that has the link. */
  readonly linkedFrom: string;

  constructor(id: string, linkedFrom: string) {
    super('FILES_LINKED', `Instance "${linkedFrom}" has a link to files of ${id}`);
    this.linkedFrom = linkedFrom;
  }
}

/**
 * How long to search another instance for links: its drive may have to wake up first, or never
 * answer. After that, only the links found so far count.
 */
const PATIENCE_MS = 10_000;

/** Asks for each real path only once at a time: a few calls that hang would hold up all others. */
const asking = singleFlight<string>();

/**
 * Called before an instance's files are deleted. Fails if another instance has links to them, such
 * as to worlds that both play. If the instance's folder is itself a link, only that link is
 * deleted, so only links that lead through it count.
 */
export async function assertNotLinked(id: string, { list, storage }: InstanceTools): Promise<void> {
  // If the folder of all instances is itself a link, other links may name it or its target.
  const parents = [
    storage.getInstancesDirectory(),
    await realPlace(storage.getInstancesDirectory()),
  ];
  const folders = parents.map((parent) => path.join(parent, id));
  const check = async ({ id: other, name }: InstanceRecord): Promise<void> => {
    const places: string[] = [];
    const search = findPlaces(storage.getInstanceDirectory(other), places).then(() =>
      followNamed(id, places),
    );
    await within(PATIENCE_MS, search);
    const isLinked = places.some((place) => folders.some((folder) => leadsInto(place, folder)));
    if (isLinked) throw new LinkedFilesError(id, name);
  };
  await Promise.all(list.records.filter((record) => record.id !== id).map(check));
}

/** Adds to `places` the instance's real folder, and the targets of links in it and in "saves". */
async function findPlaces(instance: string, places: string[]): Promise<void> {
  // `instance` may itself be a link. Relative links in it are resolved from the real folder.
  const real = await realPlace(instance);
  places.push(real);
  for (const folder of [real, path.join(real, 'saves')]) {
    // Reads the links' text only: a drive to which they lead may be missing, or never answer.
    const isFolder = (await lstat(folder).catch(() => undefined))?.isDirectory();
    const entries = isFolder ? await entriesOf(folder).catch(() => []) : [];
    for (const link of entries.filter((entry) => entry.isSymbolicLink())) {
      const text = await readlink(path.join(folder, link.name)).catch(() => '');
      places.push(path.resolve(folder, text));
    }
  }
}

/**
 * A link may lead to the instance through another one, such as "~/mc" for the folder of all
 * instances. So this adds to `places` the real path of each folder that is named like the instance.
 * Other links are not followed: their drives may never answer.
 */
async function followNamed(id: string, places: string[]): Promise<void> {
  const named = places.map((place) => pathUpTo(id, place)).filter((folder) => folder !== '');
  await Promise.all(
    named.map(async (folder) => places.push(await asking(() => realPlace(folder), folder))),
  );
}

/** Returns a path up to the last part with this name; an empty text if there is none. */
function pathUpTo(name: string, place: string): string {
  const parts = place.split(path.sep);
  return parts.slice(0, parts.findLastIndex((part) => isSamePath(part, name)) + 1).join(path.sep);
}

/** Some links on Windows hold the long form of a path, such as "\\?\C:\Games". */
function leadsInto(place: string, folder: string): boolean {
  return isInsidePath(path.toNamespacedPath(place), path.toNamespacedPath(folder));
}
