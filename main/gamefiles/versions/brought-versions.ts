import type { VersionJson, VersionLogging } from '../../../bridge/records/version-json.ts';

/**
 * Versions that a pack or another launcher has brought. They name their files as they like, also
 * like those that the game or a loader publishes, so that these lie in places of their own.
 */

interface OwnPlaces {
  /** As descriptions name it. No version can have such an id, and so such a folder. */
  jar: string;
  /** Below the libraries folder. */
  libraries: string;
}

export function ownPlaces(id: string, by: NonNullable<VersionJson['broughtBy']>): OwnPlaces {
  return { jar: `${id}@${by}`, libraries: `${by}s/${id}` };
}

/** The description as it is used: it says where its files lie. Others stay as they are. */
export function withOwnPlaces(version: VersionJson): VersionJson {
  const { jar, ...rest } = version;
  const { id, broughtBy, inheritsFrom, downloads, libraries = [], logging } = rest;
  if (!broughtBy) return version;
  const places = ownPlaces(id, broughtBy);
  // Else it runs the jar of the version that it extends.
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
