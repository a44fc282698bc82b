import { isInstallerLoader } from '../../../bridge/game-types.ts';
import type { ResolvedVersion, VersionJson } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import {
  fabricMetaConfig,
  fabricMetaProfileUrl,
  fabricMetaVersionId,
} from '../../gamefiles/versions/fabric-meta.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getVersionResolver } from '../../gamefiles/versions/version-resolver.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import { prepareLoaderVersion } from '../loaders/prepare-version.ts';
import { resolveLoaderInstaller, type LoaderInstallerInfo } from '../records/loader-version.ts';
import type { Modpack } from './modpack.ts';

/** The game with the loader that a pack is made for. Its files aren't downloaded yet. */
export async function resolvePackVersion(
  run: InstallRun,
  { gameType, minecraftVersion, loaderVersion }: Modpack,
): Promise<ResolvedVersion> {
  run.onProgress(phaseProgress('collecting_files', 'Resolving game version...'));
  if (loaderVersion && isInstallerLoader(gameType)) {
    const loader = { gameType, mcVersion: minecraftVersion, loaderVersion };
    return prepareLoaderVersion(run, await findInstaller(loader));
  }
  const description = loaderVersion
    ? await fetchProfile(gameType, minecraftVersion, loaderVersion)
    : await fetchGame(minecraftVersion);
  return getVersionResolver().resolve(description, getVersionCache());
}

async function fetchGame(id: string): Promise<VersionJson> {
  const versions = getVersionCache();
  const entry = await versions.findVanillaVersion(id);
  if (entry) return versions.getVersionJson(entry);
  throw new VersionManagerError('VERSION_NOT_FOUND', `Minecraft version ${id} not found`);
}

/** Named as when the player chooses the version himself. */
async function fetchProfile(gameType: string, game: string, loader: string): Promise<VersionJson> {
  const id = fabricMetaVersionId(fabricMetaConfig(gameType), game, loader);
  const url = fabricMetaProfileUrl(gameType, game, loader);
  try {
    return await getVersionCache().getVersionJson({ url, id });
  } catch (error) {
    throw new Error(
      `Failed to resolve ${gameType} loader ${loader} for Minecraft ${game}, ${errorMessage(error)}`,
      { cause: error },
    );
  }
}

async function findInstaller(
  loader: Parameters<typeof resolveLoaderInstaller>[0],
): Promise<LoaderInstallerInfo> {
  try {
    return await resolveLoaderInstaller(loader, getVersionCache());
  } catch (error) {
    const isUnknown = error instanceof VersionManagerError && error.code === 'VERSION_NOT_FOUND';
    if (!isUnknown) throw error;
    const { gameType, loaderVersion, mcVersion } = loader;
    const text = `${gameType} version ${loaderVersion} not found for MC ${mcVersion}`;
    throw new VersionManagerError('VERSION_NOT_FOUND', text, error);
  }
}
