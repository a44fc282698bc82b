import type { VersionJson, VersionLogging } from '../../../bridge/records/version-json.ts';

/**
 * Versions that a pack or another launcher has brought. Their files may have the names of those that
 * the game or a loader publishes, and so lie in places of their own.
 */

interface OwnPlaces {
  /** The folder of the jar, as in a description's `jar`. No version's id can be the same. */
  jar: string;
  /** Below the libraries folder. */
  libraries: string;
}

export function ownPlaces(id: string, by: NonNullable<VersionJson['broughtBy']>): OwnPlaces {
  return { jar: `${id}@${by}`, libraries: `${by}s/${id}` };
}

/** Adds the places of its files to a version that was brought. Other versions stay as they are. */
export function withOwnPlaces(version: VersionJson): VersionJson {
  const { jar, ...rest } = version;
  const { id, broughtBy, inheritsFrom, downloads, libraries = [], logging } = rest;
  if (!broughtBy) return version;
  const places = ownPlaces(id, broughtBy);
  // Without a jar of its own, a version runs that of the version that it extends.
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
