import type { ResolvedVersion, VersionJson } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { installerVersionId } from '../../gamefiles/versions/installer-versions.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { throwIfCancelled, type InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import type { LoaderInstallerInfo } from '../records/loader-version.ts';
import { fetchInstaller } from './fetch-installer.ts';
import { parseLoaderInstaller } from './installer-jar.ts';
import { injectServerMappings } from './server-mappings.ts';

const log = createLogger('Install/Loader');

/**
 * Makes the version of Forge or NeoForge out of its installer. The caller must still install the
 * game's files and run the processors.
 */
export async function prepareLoaderVersion(
  run: InstallRun,
  loader: LoaderInstallerInfo,
): Promise<ResolvedVersion> {
  const { instanceId, signal, onProgress } = run;
  const { gameType, mcVersion, loaderVersion } = loader;
  try {
    throwIfCancelled(signal);
    const installer = await fetchInstaller(run, loader);
    throwIfCancelled(signal);
    onProgress(phaseProgress('processing_installer', 'Parsing installer...'));
    const parsed = await parseLoaderInstaller(installer, loader, LIBRARIES_DIR);
    throwIfCancelled(signal);

    const id = installerVersionId(gameType, mcVersion, loaderVersion);
    const description = await withServerMappings({
      ...parsed,
      id,
      inheritsFrom: parsed.inheritsFrom ?? mcVersion,
      // The game's jar lies in the version's own folder, where the loader looks for it.
      jar: id,
    });
    const version = await getInstanceManager().resolveVersionFor(instanceId, description);
    throwIfCancelled(signal);
    await getVersionCache().save(description);
    return version;
  } catch (error) {
    log.error('Install failed:', error);
    throw error;
  }
}

/** Never fails: without the mappings, the installer's own programs may still download them. */
async function withServerMappings(loader: VersionJson): Promise<VersionJson> {
  const cache = getVersionCache();
  try {
    const { versions } = await cache.getVanillaManifest();
    const game = versions.find(({ id }) => id === loader.inheritsFrom);
    return game ? injectServerMappings(loader, await cache.getVersionJson(game)) : loader;
  } catch (error) {
    log.warn('Failed to inject server-mappings:', errorMessage(error));
    return loader;
  }
}
