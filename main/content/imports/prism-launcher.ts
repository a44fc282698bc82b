/*
 * Offers the instances of Prism Launcher and MultiMC for import. Listing finds the instances
 * folder, describes each instance folder in it, and turns one that can't be read into an
 * unreadable item. Running an import finds the same folder again, reads the chosen instance anew
 * and hands it to `importMmcInstance` with its icon and the launcher's data folders. Nothing is
 * kept between the two calls, so the item's id, which is its folder name, is the only link from a
 * listed item to its import.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { ImportItem } from '../../../bridge/records/launcher-import.ts';
import { errorMessage } from '../../base/errors.ts';
import { isPlainName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';
import { prismLauncherDirs } from '../../core/other-launchers.ts';
import { findInstanceIcon } from './import-icon.ts';
import { importMmcInstance } from './import-mmc.ts';
import { describeItems, listedItem, unreadableItem, type ImportSource } from './import-source.ts';
import { firstWithInstances, listInstanceFolders } from './instance-folders.ts';
import { parseIniLike } from './key-value-text.ts';
import {
  countMods,
  findMmcGameDir,
  MMC_SETTINGS_FILE,
  readMmcInstance,
  type MmcInstance,
  type MmcInstanceSettings,
} from './mmc-folder.ts';
import { analyzeMmcComponents } from './mmc-pack.ts';

const log = createLogger('Instance/Import/MMCLauncher');

/** Prism Launcher and MultiMC. */
export const PRISM_LAUNCHER: ImportSource = {
  getDefaultPath: prismLauncherDirs,

  async list(root) {
    const instancesDir = await findInstancesDir(root);
    const folders = await listInstanceFolders(instancesDir, MMC_SETTINGS_FILE);
    const sources = folders.map((folder) => [folder, path.join(instancesDir, folder)] as const);
    return describeItems(sources, (instanceDir) => describe(root, instanceDir));
  },

  async run(root, folder, { name, onStep }) {
    const instancesDir = await findInstancesDir(root);
    const instanceDir = path.join(instancesDir, folder);
    // A name that isn't plain is never joined to a read; it ends in the same error as an instance
    // that can't be read.
    const instance = isPlainName(folder) ? await tryToRead(instanceDir) : undefined;
    if (!instance) throw new Error('Could not read the MMC instance files');
    const { settings } = instance;
    log.info(`Importing MMC instance "${folder}"`);
    return importMmcInstance({
      ...instance,
      instanceDir,
      name: name.trim() || settings.name || folder,
      icon: await findIcon(root, instanceDir, settings),
      launcher: {
        metaDir: findDataFolder('meta', root, instancesDir),
        librariesDir: findDataFolder('libraries', root, instancesDir),
      },
      onStep,
    });
  },
};

async function describe(root: string, instanceDir: string): Promise<ImportItem> {
  const id = path.basename(instanceDir);
  const instance = await tryToRead(instanceDir);
  if (!instance) return unreadableItem(id);
  const { settings, pack } = instance;
  const { reason, gameType, mcVersion } = analyzeMmcComponents(pack);
  return listedItem({
    id,
    name: settings.name ?? id,
    gameType,
    minecraftVersion: reason ? '' : mcVersion,
    modCount: await countMods(findMmcGameDir(instanceDir)),
    icon: await findIcon(root, instanceDir, settings),
    reason,
  });
}

/**
 * Turns a failed read into undefined, so that one broken instance doesn't fail the whole list.
 */
async function tryToRead(instanceDir: string): Promise<MmcInstance | undefined> {
  try {
    // The `await` is needed: without it a rejected read would leave the function past this
    // `catch`.
    return await readMmcInstance(instanceDir);
  } catch (error) {
    log.warn(`No usable instance in ${instanceDir}:`, errorMessage(error));
    return undefined;
  }
}

/** The player may have given the instances another place. */
async function findInstancesDir(root: string): Promise<string> {
  const chosen =
    (await readInstanceDir(root, 'prismlauncher.cfg')) ??
    (await readInstanceDir(root, 'multimc.cfg'));
  // The usual folder stays as the second candidate, after the one from the settings.
  const places = chosen ? [chosen, 'instances'] : ['instances'];
  return firstWithInstances(root, places, MMC_SETTINGS_FILE);
}

async function readInstanceDir(root: string, settingsFile: string): Promise<string | undefined> {
  // Prism Launcher and MultiMC name this file differently, so it may be missing.
  const text = await readFile(path.join(root, settingsFile), 'utf8').catch(() => '');
  // An empty setting becomes undefined too, so that `??` in `findInstancesDir` goes on to the next
  // settings file.
  return parseIniLike(text).get('InstanceDir')?.trim() || undefined;
}

/**
 * Looks in the launcher's root first, then beside the instances folder. With instances in
 * `/games/instances`, `meta` may be `<root>/meta` or `/games/meta`. Undefined if neither exists.
 */
function findDataFolder(name: string, root: string, instancesDir: string): string | undefined {
  const places = [root, path.dirname(instancesDir)].map((folder) => path.join(folder, name));
  return places.find((folder) => existsSync(folder));
}

async function findIcon(
  root: string,
  instanceDir: string,
  { iconKey }: MmcInstanceSettings,
): Promise<string | undefined> {
  const icons = findDataFolder('icons', root, path.dirname(instanceDir));
  const icon = icons && (await findInstanceIcon(icons, iconKey));
  // The launcher's shared icons come first; the instance's own folder is searched only if they
  // give none.
  return icon ?? findInstanceIcon(instanceDir, iconKey);
}
