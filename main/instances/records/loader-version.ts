import type { LibraryEntry } from '../../../bridge/records/version-json.ts';
import { listForgeVersions } from '../../gamefiles/versions/forge-builds.ts';
import type { LoaderBuild } from '../../gamefiles/versions/loader-build.ts';
import { listNeoForgeVersions } from '../../gamefiles/versions/neoforge-builds.ts';
import { mavenVersion } from '../../gamefiles/libraries/maven.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';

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

/** The installer of one build of Forge or NeoForge. */
export interface LoaderInstallerInfo {
  gameType: LoaderBuild['loader'];
  mcVersion: string;
  loaderVersion: string;
  installerUrl: string;
  /** The build's version in its Maven repository. */
  rawLoaderVersion: string;
  format: LoaderBuild['format'];
}

export async function resolveLoaderInstaller(
  gameType: LoaderBuild['loader'],
  mcVersion: string,
  loaderVersion: string,
): Promise<LoaderInstallerInfo> {
  const listVersions = gameType === 'forge' ? listForgeVersions : listNeoForgeVersions;
  const builds = await listVersions(mcVersion);
  const build = builds.find((each) => each.loaderVersion === loaderVersion);
  if (!build) {
    throw new VersionManagerError(
      'VERSION_NOT_FOUND',
      `Loader version ${loaderVersion} not found for ${mcVersion}`,
    );
  }
  const { installerUrl, raw, format } = build;
  return { gameType, mcVersion, loaderVersion, installerUrl, rawLoaderVersion: raw, format };
}
