import { existsSync } from 'node:fs';
import { isInstallerLoader } from '../../../bridge/game-types.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import {
  detectOptifineInstaller,
  keptOptifineInstaller,
} from '../../gamefiles/versions/optifine.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import type { VersionCache } from '../../gamefiles/versions/version-cache.ts';
import { isInstallComplete } from './install-complete.ts';
import { getInstaller, type InstallTarget } from './installer.ts';
import { resolveLoaderInstaller } from './loader-version.ts';
import { isFromPlatform, isPackGone, reinstallModpack, resumeImport } from './reinstall-modpack.ts';

/**
 * Installs an instance again from its modpack, or with the installer of its loader or OptiFine.
 * Returns undefined if the description of its version is enough to install the instance.
 */
export async function reinstallByKind(
  record: InstanceRecord,
  { force }: { force: boolean },
  versions: VersionCache,
): Promise<InstallResult | undefined> {
  const { id, gameType, versionId, minecraftVersion: mcVersion, loaderVersion } = record;
  const target = { instanceId: id, force };
  const { modpackInfo, unfinishedImport } = record;
  if (unfinishedImport) return resumeImport(record, unfinishedImport);
  const isComplete = isInstallComplete(record);
  if (force && isFromPlatform(modpackInfo)) {
    // Without its pack, a complete instance can still be repaired like any other.
    const isGone = isComplete && (await isPackGone(modpackInfo));
    if (!isGone) return reinstallModpack(record, modpackInfo);
  }
  if (gameType !== 'optifine' && !isInstallerLoader(gameType)) return undefined;
  if (!loaderVersion) {
    const stored = await versions.readStoredVersion(versionId);
    // A version that the player added himself needs no installer: its stored description is enough.
    const isOwnClient = stored && !stored.processors?.length;
    if (!force || isOwnClient) return undefined;
    throw new Error('instance is missing loader version');
  }
  if (gameType === 'optifine')
    return reinstallOptifine({ mcVersion, edition: loaderVersion }, target);
  try {
    const loader = { gameType, mcVersion, loaderVersion };
    const installer = await resolveLoaderInstaller(loader, versions);
    return await getInstaller().installModded(target, installer);
  } catch (error) {
    const isUnlisted = error instanceof VersionManagerError && error.code === 'VERSION_NOT_FOUND';
    // Even if the loader is no longer listed, its stored version can be repaired.
    if (isUnlisted && isComplete && (await versions.readStoredVersion(versionId))) return undefined;
    throw error;
  }
}

async function reinstallOptifine(
  kept: Parameters<typeof keptOptifineInstaller>[0],
  target: InstallTarget,
): Promise<InstallResult> {
  const installerJarPath = keptOptifineInstaller(kept);
  if (!existsSync(installerJarPath)) {
    throw new Error('OptiFine installer jar is no longer available');
  }
  const info = await detectOptifineInstaller(installerJarPath);
  if (!info) throw new Error('cached OptiFine installer is not recognized');
  // The installer doesn't know the number that the launcher may have added to its edition.
  const numbered = { ...info, edition: kept.edition };
  return getInstaller().installOptifine(target, { info: numbered, installerJarPath });
}
