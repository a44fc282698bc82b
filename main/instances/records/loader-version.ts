import type { GameType, InstallerLoader } from '../../../bridge/game-types.ts';
import type { LibraryEntry } from '../../../bridge/records/version-json.ts';
import { mavenVersion } from '../../gamefiles/libraries/maven.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { findUnlistedNeoForge } from '../../gamefiles/versions/neoforge-builds.ts';
import { ornitheGameVersion } from '../../gamefiles/versions/ornithe.ts';
import type { VersionCache } from '../../gamefiles/versions/version-cache.ts';
import {
  followVersionChain,
  rootOfVersionChain,
} from '../../gamefiles/versions/version-folders.ts';

const LOADER_LIBRARIES = ['net.fabricmc:fabric-loader:', 'org.quiltmc:quilt-loader:'];

/** The version of the Fabric-like loader that a version brings along. */
export function readLoaderVersionFromVersionJson({
  libraries = [],
}: {
  libraries?: readonly LibraryEntry[];
}): string | undefined {
  const loader = libraries.find(({ name }) =>
    LOADER_LIBRARIES.some((library) => name.toLowerCase().startsWith(library)),
  );
  return (loader && mavenVersion(loader.name)) || undefined;
}

/** Of a version on this machine, which may have its loader from one that it extends. */
export async function readLoaderVersion(
  versionId: string,
  versions: VersionCache,
): Promise<string | undefined> {
  const chain = followVersionChain(versionId, (id) => versions.readStoredVersion(id));
  for await (const { version } of chain) {
    const loaderVersion = readLoaderVersionFromVersionJson(version);
    if (loaderVersion) return loaderVersion;
  }
  return undefined;
}

/**
 * The game version for which a version on this machine was made: the one at the end of what it
 * extends. For a client of the player's own without a loader nobody knows it: then this returns the
 * client's own id.
 */
export async function readGameVersion(
  versionId: string,
  gameType: GameType,
  versions: VersionCache,
): Promise<string> {
  if (gameType === 'custom') return versionId;
  const read = (id: string) => versions.readStoredVersion(id);
  const description = gameType === 'ornithe' ? await read(versionId) : undefined;
  const ofOrnithe = description && ornitheGameVersion(description);
  return ofOrnithe ?? rootOfVersionChain(versionId, read);
}

/** One build of Forge or NeoForge. */
export interface LoaderChoice {
  gameType: InstallerLoader;
  mcVersion: string;
  loaderVersion: string;
}

/** With what its installation needs. */
export interface LoaderInstallerInfo extends LoaderChoice {
  installerUrl: string;
  /** The build's version in its Maven repository. */
  rawLoaderVersion: string;
}

/** Without the network the list of yesterday serves. */
export async function resolveLoaderInstaller(
  { gameType, mcVersion, loaderVersion }: LoaderChoice,
  cache: VersionCache,
): Promise<LoaderInstallerInfo> {
  const { versions } = await cache.getModdedManifest(gameType);
  const build =
    versions.find(({ minecraft, loader }) => minecraft === mcVersion && loader === loaderVersion) ??
    (gameType === 'neoforge' ? await findUnlistedNeoForge(mcVersion, loaderVersion) : undefined);
  const { installerUrl, raw } = build ?? {};
  if (!installerUrl || !raw) {
    throw new VersionManagerError(
      'VERSION_NOT_FOUND',
      `Loader version ${loaderVersion} not found for ${mcVersion}`,
    );
  }
  return { gameType, mcVersion, loaderVersion, installerUrl, rawLoaderVersion: raw };
}
