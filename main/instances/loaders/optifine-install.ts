/*
 * Turns OptiFine's installer jar into a version that an instance can play. `installOptifine` looks
 * up the vanilla version that the installer names, builds a description from both, and resolves it
 * for the instance. Then it unpacks the wrapper, saves the description, installs the game's files,
 * gets a Java and patches. This order matters, since later steps rely on files that earlier ones
 * have put in place.
 */
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { ZipArchive } from '../../base/files/zip-archive.ts';
import { extractZipEntry } from '../../base/files/zip-extract.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import {
  buildOptifineVersionJson,
  optifineLaunchwrapperLibraryName,
} from '../../gamefiles/versions/optifine.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { installGameFiles } from '../install/game-installer.ts';
import { throwIfCancelled, type InstallRun } from '../install/install-job.ts';
import type { OptifineInstaller } from '../records/installer.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { patchOptifine } from './optifine-patch.ts';
import { prepareProgramJava } from './prepare-java.ts';
import { neededAndMade } from './processors.ts';

/** Installs the game with OptiFine, from the player's own copy of OptiFine's installer. */
export async function installOptifine(run: InstallRun, installer: OptifineInstaller) {
  const { info } = installer;
  const versions = getVersionCache();
  const game = await findGame(info.mcVersion);
  // A cancellation during the lookup ends here, before the wrapper is unpacked or the description
  // saved.
  throwIfCancelled(run.signal);
  const description = buildOptifineVersionJson(info, game);
  const version = await getInstanceManager().resolveVersionFor(run.instanceId, description);
  // Other instances may play this version, even if the installation fails further on. So the wrapper
  // must be there before the description that names it.
  await unpackLaunchwrapper(installer);
  await versions.save(description);
  // Must come before the patch: `patchOptifine` reads the vanilla client jar and fails if it isn't
  // there.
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

/**
 * Without an entry for the id this throws, so a Minecraft version that can't be found stops the
 * installation before it has written a library or a description.
 */
async function findGame(id: string): Promise<VersionJson> {
  const cache = getVersionCache();
  const entry = await cache.findVanillaVersion(id);
  if (entry) return cache.getVersionJson(entry);
  throw new VersionManagerError(
    'VERSION_NOT_FOUND',
    `Minecraft ${id} is not available. OptiFine for this version can't be installed as a client.`,
  );
}

async function unpackLaunchwrapper({ info, installerJarPath }: OptifineInstaller): Promise<void> {
  const name = optifineLaunchwrapperLibraryName(info);
  // No name means that this installer's version needs no wrapper of its own, so the archive isn't
  // even opened.
  if (!name) return;
  await using archive = await ZipArchive.open(installerJarPath);
  // With a `launchwrapperVersion` of "2.2", the entry is "launchwrapper-of-2.2.jar". The name must
  // match exactly, or the installation fails.
  const entryName = `launchwrapper-of-${info.launchwrapperVersion}.jar`;
  const entry = archive.find(entryName);
  if (!entry) {
    const message = `OptiFine installer is missing ${entryName}`;
    throw new VersionManagerError('FORGE_INSTALLER_FAILED', message);
  }
  await extractZipEntry(archive, entry, safeJoinInside(LIBRARIES_DIR, mavenPath(name)));
}
