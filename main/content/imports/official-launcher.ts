import type { GameType } from '../../../bridge/game-types.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import type { CopiedTree } from '../../base/files/copy-trees.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { officialLauncherDir } from '../../core/other-launchers.ts';
import { getInstances, type InstanceImport } from '../../core/registry.ts';
import {
  copyGameFolder,
  isCopiedInstanceEntry,
  keepForOfficialImport,
  moveBack,
  moveGameFolder,
} from './game-folder-copy.ts';
import { identifyCopiedContent } from './import-game-files.ts';
import { sortItems, type ImportSource, type ReportStep } from './import-source.ts';
import { parseJvmArgs } from './jvm-arguments.ts';
import {
  classifyProfileVersion,
  describeProfile,
  readLauncherProfiles,
  resolveProfileGameDir,
  textOf,
  type OfficialProfile,
} from './official-profiles.ts';
import { copyProfileAssets, copyProfileVersionChain } from './official-versions.ts';

const log = createLogger('Instance/Import');

/** Of a window for which a profile names only the width. */
const HEIGHT_OF_WIDTH = 9 / 16;

/** The official launcher. The previous major version of this one kept its profiles there too. */
export const OFFICIAL_PROFILES_IMPORTER: ImportSource = {
  getDefaultPath: officialLauncherDir,

  async list(root) {
    const profiles = await readLauncherProfiles(root);
    const items = Array.from(profiles, ([key, profile]) => describeProfile(root, key, profile));
    return sortItems(await Promise.all(items));
  },

  async run(root, key, { name, move = false, onStep }) {
    const profile = (await readLauncherProfiles(root)).get(key);
    if (!profile) throw new Error('Profile not found');
    const versionId = textOf(profile.lastVersionId);
    const { reason, ...version } = await classifyProfileVersion(root, versionId);
    if (reason) throw new Error(`Profile cannot be imported (${reason})`);

    const instances = getInstances();
    const instanceName = name.trim() || textOf(profile.name) || versionId;
    const id = instances.allocateInstanceId(instanceName);
    try {
      const directory = instances.createInstanceDirectory(id);
      const instance = { ...version, id, directory, name: instanceName, versionId };
      const record = await importProfile(profile, instance, { root, move, onStep });
      await identifyCopiedContent(record, { launcher: 'official launcher', log });
    } finally {
      instances.releaseInstanceId(id);
    }
    log.info(`Imported official-launcher profile "${key}" as instance ${id}`);
    return id;
  },
};

async function importProfile(
  profile: OfficialProfile,
  instance: InstanceImport & { gameType: GameType },
  { root, move, onStep }: { root: string; move: boolean; onStep: ReportStep },
): Promise<InstanceRecord> {
  const { versionId, gameType, directory } = instance;
  const moved: CopiedTree[] = [];
  try {
    onStep({ phase: 'version' });
    await copyProfileVersionChain(root, versionId, { isCustom: gameType === 'custom' });
    await copyProfileAssets(root, versionId);

    onStep({ phase: 'gamedata' });
    const ownFolder = resolveProfileGameDir(root, profile.gameDir);
    await (move ? moveGameFolder : copyGameFolder)({
      source: ownFolder ?? root,
      target: directory,
      keep: ownFolder ? keepForOfficialImport : (name) => isCopiedInstanceEntry(name, gameType),
      onEntry: (detail) => onStep({ phase: 'gamedata', detail }),
      onMoved: (tree) => moved.push(tree),
    });

    onStep({ phase: 'finalizing' });
    return await getInstances().importCustomInstance({ ...instance, ...settingsOf(profile) });
  } catch (error) {
    // Without an instance, nobody would find the player's worlds here. The rest are copies.
    if (await moveBack(moved)) await removeCopies(directory);
    throw error;
  }
}

function settingsOf({ javaArgs, javaDir, icon, resolution }: OfficialProfile) {
  const { width, height } = isJsonObject(resolution) ? resolution : {};
  const [iconValue, javaPath] = [textOf(icon), textOf(javaDir)];
  return {
    ...parseJvmArgs(textOf(javaArgs)),
    ...(iconValue && { icon: iconValue }),
    ...(javaPath && { javaPath }),
    ...(typeof width === 'number' && {
      resolution: {
        width,
        height: typeof height === 'number' ? height : Math.round(width * HEIGHT_OF_WIDTH),
        fullscreen: false,
      },
    }),
  };
}

async function removeCopies(directory: string): Promise<void> {
  await removeAll(directory).catch((error: unknown) => {
    log.warn(`Failed to remove the unfinished ${directory}:`, errorMessage(error));
  });
}
