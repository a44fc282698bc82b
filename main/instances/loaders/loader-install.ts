/*
 * Installs a game with its loader in an order that matters: the version is prepared first, its
 * files are fetched next, and the processors run last, since they work on those files. The result
 * lists the files for the instance's record.
 */
import { installGameFiles } from '../install/game-installer.ts';
import type { InstallRun } from '../install/install-job.ts';
import type { LoaderInstallerInfo } from '../records/loader-version.ts';
import { prepareLoaderVersion } from './prepare-version.ts';
import { neededAndMade, runProcessorsFor } from './processors.ts';

/** Installs the game with Forge or NeoForge. */
export async function installLoader(run: InstallRun, loader: LoaderInstallerInfo) {
  const { gameType, mcVersion, loaderVersion } = loader;
  const version = await prepareLoaderVersion(run, loader);
  await installGameFiles(run, version);
  await runProcessorsFor(run, version, mcVersion);
  return {
    files: await neededAndMade(version),
    minecraftVersion: mcVersion,
    loader: { name: gameType, version: loaderVersion },
  };
}
