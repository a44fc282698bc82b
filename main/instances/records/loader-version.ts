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

/** Returns the version of the Fabric or Quilt loader that is among the libraries. */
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

/** Returns the loader version of a stored version, or of a version that it extends. */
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
 * Returns the game version on which a stored version builds: the last one in the chain of versions
 * that it extends. For the player's own client without a loader, it is unknown: then this returns
 * the client's own id.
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

export interface LoaderInstallerInfo extends LoaderChoice {
  installerUrl: string;
  /** The build's version in its Maven repository. */
  rawLoaderVersion: string;
}

/** Finds a build's installer. Without the network, the stored list of builds is used. */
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
