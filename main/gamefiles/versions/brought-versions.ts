import type { VersionJson, VersionLogging } from '../../../bridge/records/version-json.ts';

/**
 * Versions that a pack or another launcher has brought. Their files may have the same names as
 * those of the game or a loader, so they lie in folders of their own.
 */

interface OwnPlaces {
  /** The name of the jar's folder. It has an "@", so it can't be the id of another version. */
  jar: string;
  /** Relative to the libraries folder. */
  libraries: string;
}

export function ownPlaces(id: string, by: NonNullable<VersionJson['broughtBy']>): OwnPlaces {
  return { jar: `${id}@${by}`, libraries: `${by}s/${id}` };
}

/** Gives the files of a version from a modpack or another launcher their own folders. */
export function withOwnPlaces(version: VersionJson): VersionJson {
  const { jar, ...rest } = version;
  const { id, broughtBy, inheritsFrom, downloads, libraries = [], logging } = rest;
  if (!broughtBy) return version;
  const places = ownPlaces(id, broughtBy);
  // A version without its own jar runs the jar of the version that it extends.
  const hasJar = !inheritsFrom || downloads?.client !== undefined || jar === id;
  return {
    ...rest,
    ...(hasJar && { jar: places.jar }),
    ...(logging && { logging: loggingIn(places.jar, logging) }),
    libraries: libraries.map((library) => ({ ...library, folder: places.libraries })),
  };
}

function loggingIn(folder: string, { client }: VersionLogging): VersionLogging {
  if (!client?.file) return {};
  return { client: { ...client, file: { ...client.file, id: `${folder}/${client.file.id}` } } };
}
