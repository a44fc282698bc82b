import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { buildOptifineVersionJson } from '../../gamefiles/versions/optifine.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getVersionResolver } from '../../gamefiles/versions/version-resolver.ts';
import { installGameFiles } from '../install/game-installer.ts';
import { throwIfCancelled, type InstallRun } from '../install/install-job.ts';
import type { OptifineInstaller } from '../records/installer.ts';
import { patchOptifine } from './optifine-patch.ts';
import { prepareProgramJava } from './prepare-java.ts';
import { neededAndMade } from './processors.ts';

/** Installs the game with OptiFine, from the player's own copy of OptiFine's installer. */
export async function installOptifine(run: InstallRun, installer: OptifineInstaller) {
  const { info } = installer;
  const versions = getVersionCache();
  const game = await findGame(info.mcVersion);
  throwIfCancelled(run.signal);
  const description = buildOptifineVersionJson(info, game);
  const version = await getVersionResolver().resolve(description, versions);
  await versions.save(description);
  await installGameFiles(run, version);
  const purpose = { what: 'OptiFine', task: 'patch OptiFine' };
  const java = await prepareProgramJava(run, version, purpose);
  await patchOptifine(run, installer, java);
  return {
    files: await neededAndMade(version),
    minecraftVersion: info.mcVersion,
    loader: { name: 'optifine', version: info.edition },
  };
}

async function findGame(id: string): Promise<VersionJson> {
  const cache = getVersionCache();
  const entry = await cache.findVanillaVersion(id);
  if (entry) return cache.getVersionJson(entry);
  throw new VersionManagerError(
    'VERSION_NOT_FOUND',
    `Minecraft ${id} is not available. OptiFine for this version can't be installed as a client.`,
  );
}
