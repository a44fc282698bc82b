import { existsSync } from 'node:fs';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import {
  detectOptifineInstaller,
  keptOptifineInstaller,
} from '../../gamefiles/versions/optifine.ts';
import type { VersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getInstaller, type InstallTarget } from './installer.ts';
import { resolveLoaderInstaller } from './loader-version.ts';
import { isFromPlatform, reinstallModpack, resumeImport } from './reinstall-modpack.ts';

/**
 * Installs an instance again whose version is made on this machine: by a pack, by the installer of
 * its loader or by OptiFine. Answers nothing for the others, whose versions have descriptions that
 * can be fetched.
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
  if (force && isFromPlatform(modpackInfo)) return reinstallModpack(record, modpackInfo);
  if (gameType !== 'optifine' && gameType !== 'forge' && gameType !== 'neoforge') return undefined;
  if (!loaderVersion) {
    // No installer has made it here: a client of the player's own has what it needs in its folder.
    const stored = await versions.readStoredVersion(versionId);
    if (!force || !stored?.processors?.length) return undefined;
    throw new Error('instance is missing loader version');
  }
  if (gameType === 'optifine')
    return reinstallOptifine({ mcVersion, edition: loaderVersion }, target);
  const installer = await resolveLoaderInstaller({ gameType, mcVersion, loaderVersion }, versions);
  return getInstaller().installModded(target, installer);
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
  return getInstaller().installOptifine(target, { info, installerJarPath });
}
