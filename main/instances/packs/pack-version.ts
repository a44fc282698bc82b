/*
 * Finds the version description that a pack's instance is to run. Installer loaders go through
 * `resolveLoader`, other loaders get a profile made for the loader and the game together, and a
 * pack without a loader version gets the plain game. Except for a freshly prepared installer
 * loader, the description is then resolved for the instance by the instance manager.
 */
import { isInstallerLoader } from '../../../bridge/game-types.ts';
import type { ResolvedVersion, VersionJson } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import {
  fabricMetaConfig,
  fabricMetaProfileUrl,
  fabricMetaVersionId,
} from '../../gamefiles/versions/fabric-meta.ts';
import { installerVersionId } from '../../gamefiles/versions/installer-versions.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import { prepareLoaderVersion } from '../loaders/prepare-version.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import {
  resolveLoaderInstaller,
  type LoaderChoice,
  type LoaderInstallerInfo,
} from '../records/loader-version.ts';
import type { Modpack } from './modpack.ts';

/** The game with the loader that a pack is made for. The game's files aren't downloaded yet. */
export async function resolvePackVersion(
  run: InstallRun,
  { gameType, minecraftVersion, loaderVersion }: Modpack,
): Promise<ResolvedVersion> {
  run.onProgress(phaseProgress('collecting_files', 'Resolving game version...'));
  if (loaderVersion && isInstallerLoader(gameType)) {
    return resolveLoader(run, { gameType, mcVersion: minecraftVersion, loaderVersion });
  }
  const description = loaderVersion
    ? await fetchProfile(gameType, minecraftVersion, loaderVersion)
    : await fetchGame(minecraftVersion);
  return getInstanceManager().resolveVersionFor(run.instanceId, description);
}

async function fetchGame(id: string): Promise<VersionJson> {
  const versions = getVersionCache();
  const entry = await versions.findVanillaVersion(id);
  if (entry) return versions.getVersionJson(entry);
  throw new VersionManagerError('VERSION_NOT_FOUND', `Minecraft version ${id} not found`);
}

/** The version gets the same id as when the player picks it from a list. */
async function fetchProfile(gameType: string, game: string, loader: string): Promise<VersionJson> {
  const id = fabricMetaVersionId(fabricMetaConfig(gameType), game, loader);
  const url = fabricMetaProfileUrl(gameType, game, loader);
  try {
    // The `await` is needed: without it a rejected promise would leave the `try` block before
    // `catch` could add the loader and game to the message.
    return await getVersionCache().getVersionJson({ url, id });
  } catch (error) {
    throw new Error(
      `Failed to resolve ${gameType} loader ${loader} for Minecraft ${game}, ${errorMessage(error)}`,
      { cause: error },
    );
  }
}

/** If the loader's build is no longer offered, returns the version from an earlier installation. */
async function resolveLoader(run: InstallRun, loader: LoaderChoice): Promise<ResolvedVersion> {
  const versions = getVersionCache();
  let installer: LoaderInstallerInfo;
  try {
    installer = await resolveLoaderInstaller(loader, versions);
  } catch (error) {
    // Only this code means that the build isn't listed. Other errors, such as a failed connection,
    // are passed on, so they don't lead to the stored version.
    const isUnlisted = error instanceof VersionManagerError && error.code === 'VERSION_NOT_FOUND';
    if (!isUnlisted) throw error;
    const { gameType, loaderVersion, mcVersion } = loader;
    const made = await versions.readStoredVersion(
      installerVersionId(gameType, mcVersion, loaderVersion),
    );
    // A stored version is the result of an earlier preparation, so it skips
    // `prepareLoaderVersion`, which would need the installer that couldn't be found.
    if (made) return getInstanceManager().resolveVersionFor(run.instanceId, made);
    const text = `${gameType} version ${loaderVersion} not found for MC ${mcVersion}`;
    throw new VersionManagerError('VERSION_NOT_FOUND', text, error);
  }
  // This stands outside the `try` block, so an error during preparation is never mistaken for an
  // unlisted build.
  return prepareLoaderVersion(run, installer);
}
