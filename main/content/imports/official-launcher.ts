/*
 * Lists the profiles found in a launcher's folder and imports one of them as an instance. An
 * import copies the version and its assets first, then makes the instance's record, and only then
 * fills its folder. Listing and importing each read the profiles afresh and share only the
 * profile's key. The new instance's id is reserved before the first copy and given back at the
 * end, whether or not the import worked.
 */
import { isJsonObject } from '../../base/files/json-backup.ts';
import { statusOf } from '../../base/files/status.ts';
import { createLogger } from '../../base/log.ts';
import { officialLauncherDir } from '../../core/other-launchers.ts';
import { getInstances } from '../../core/registry.ts';
import { isCopiedInstanceEntry, keepForOfficialImport } from './game-folder-copy.ts';
import { copyIntoInstance, identifyCopiedContent } from './import-game-files.ts';
import { describeItems, type ImportSource } from './import-source.ts';
import { parseJvmArgs } from './jvm-arguments.ts';
import {
  classifyProfileVersion,
  describeProfile,
  iconOf,
  readLauncherProfiles,
  resolveProfileGameDir,
  textOf,
  type OfficialProfile,
} from './official-profiles.ts';
import { copyProfileAssets, copyProfileVersionChain } from './official-versions.ts';

const log = createLogger('Instance/Import');

/** For a profile that names only the width of the game's window. */
const HEIGHT_OF_WIDTH = 9 / 16;

/** Imports profiles of the official launcher and of this launcher's previous major version. */
export const OFFICIAL_PROFILES_IMPORTER: ImportSource = {
  getDefaultPath: officialLauncherDir,

  async list(root) {
    const profiles = await readLauncherProfiles(root);
    return describeItems(profiles, (profile, key) => describeProfile(root, key, profile));
  },

  async run(root, key, { name, move = false, onStep }) {
    const profile = (await readLauncherProfiles(root)).get(key);
    if (!profile) throw new Error('Profile not found');
    const versionId = textOf(profile.lastVersionId);
    // Splitting off `reason` leaves just the game type and version, which are spread into the
    // record below. A profile that plays "latest-release" stops here with 'rolling'.
    const { reason, ...version } = await classifyProfileVersion(root, versionId);
    if (reason) throw new Error(`Profile cannot be imported (${reason})`);

    // Null means that the files come from the launcher's folder itself. This can throw, so it runs
    // before an id is reserved.
    const ownFolder = resolveProfileGameDir(root, profile.gameDir);
    const instances = getInstances();
    const instanceName = name.trim() || textOf(profile.name) || versionId;
    // Reserved this early because the steps below wait for the disk, and another import could pick
    // the same id meanwhile.
    const id = instances.allocateInstanceId(instanceName);
    try {
      onStep({ phase: 'version' });
      const isCustom = version.gameType === 'custom';
      const idHere = await copyProfileVersionChain(root, versionId, { isCustom });
      await copyProfileAssets(root, versionId);
      // Makes the instance first, so that it remains even if copying the game folder fails.
      const record = await instances.importCustomInstance({
        ...version,
        id,
        directory: instances.getInstanceDirectory(id),
        name: instanceName,
        versionId: idHere,
        // The copied version may have a new id: `minecraftVersion` must not keep the old one.
        ...(version.minecraftVersion === versionId && { minecraftVersion: idHere }),
        ...(await settingsOf(profile)),
      });
      // The launcher's folder gets a filter of its own, which also depends on the game type.
      await copyIntoInstance(record, {
        source: ownFolder ?? root,
        keep: ownFolder
          ? keepForOfficialImport
          : (entry) => isCopiedInstanceEntry(entry, version.gameType),
        move,
        onStep,
      });
      onStep({ phase: 'finalizing' });
      await identifyCopiedContent(record, { launcher: 'official launcher', log });
    } finally {
      // Without this, a failed import would leave its id reserved.
      instances.releaseInstanceId(id);
    }
    log.info(`Imported official-launcher profile "${key}" as instance ${id}`);
    return id;
  },
};

async function settingsOf(profile: OfficialProfile) {
  const { javaArgs, javaDir, resolution } = profile;
  // The field may hold anything; what isn't an object counts as no resolution. A width of 1280
  // alone gives a height of 720, while a height alone is ignored.
  const { width, height } = isJsonObject(resolution) ? resolution : {};
  const [icon, javaPath] = [iconOf(profile), textOf(javaDir)];
  // Spreading false, undefined or an empty text adds no key, so a setting that the profile lacks
  // is left out of the record.
  return {
    ...parseJvmArgs(textOf(javaArgs)),
    ...(icon && { icon }),
    // A Java that is gone would keep the game from being installed.
    ...((await statusOf(javaPath))?.isFile() && { javaPath }),
    ...(typeof width === 'number' && {
      resolution: {
        width,
        height: typeof height === 'number' ? height : Math.round(width * HEIGHT_OF_WIDTH),
        fullscreen: false,
      },
    }),
  };
}
