import { existsSync, type Dirent } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { WorldInfo, WorldOperationResult } from '../../../bridge/records/worlds.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { removeAll, renameFile } from '../../base/files/held-files.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';
import { getInstances } from '../../core/registry.ts';
import { copyGameData } from '../imports/game-folder-copy.ts';
import { loadContentManifest, saveContentManifest } from '../manager/content-manifest.ts';
import { withInstanceLock } from '../manager/instance-lock.ts';
import { readLevelDat, UNKNOWN_LEVEL } from './level-data.ts';
import { LEVEL_FILE } from './world-archive.ts';
import { deleteWorldFolder, isWorldLocked } from './world-folders.ts';
import { readWorldIcon } from './world-icon.ts';
import { isInvalidWorldFolderName, uniqueWorldFolderName } from './world-names.ts';

const log = createLogger('Worlds');

const WORLDS_AT_ONCE = 4;

interface Refusal {
  success: false;
  error: string;
}

const INVALID_NAME = refused('Invalid world folder name');
const NO_INSTANCE = refused('Instance not found');
const NO_WORLD = refused('World not found');

/** The one played last comes first. What can't be read is left out. */
export async function listWorlds(instanceId: string): Promise<WorldInfo[]> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return [];
  let entries: Dirent[];
  try {
    entries = await readdir(savesDirOf(instance), { withFileTypes: true });
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') {
      log.warn(`Failed to read saves dir for instance ${instanceId}:`, errorMessage(error));
    }
    return [];
  }
  const projectIds = new Map(
    loadContentManifest(instanceId)
      .content.filter(isWorldItem)
      .map((item) => [item.filename, item.projectId]),
  );
  const limit = createLimiter(WORLDS_AT_ONCE);
  const worlds = await Promise.all(
    entries
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => limit(() => readWorld(instance, name, projectIds.get(name)))),
  );
  return worlds.filter((world) => world !== undefined).sort((a, b) => timeOf(b) - timeOf(a));
}

export async function deleteWorld(
  instanceId: string,
  folderName: string,
): Promise<WorldOperationResult> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return NO_INSTANCE;
  if (isInvalidWorldFolderName(folderName)) return INVALID_NAME;
  const worldDir = path.join(savesDirOf(instance), folderName);
  if (!existsSync(worldDir)) return NO_WORLD;
  if (await isWorldLocked(worldDir)) {
    return refused('World is open in Minecraft. Close it before deleting.');
  }
  try {
    await deleteWorldFolder(worldDir);
  } catch (error) {
    return refused(errorMessage(error) || 'Failed to delete world');
  }
  await forgetWorld(instanceId, folderName);
  return { success: true };
}

/** Also copies a world that the game has open. */
export async function copyWorld(
  fromId: string,
  folderName: string,
  toId: string,
): Promise<WorldOperationResult> {
  const places = findPlaces(fromId, folderName, toId);
  return 'error' in places ? places : copyWorldFolder(places.worldDir, await freePlace(places));
}

export async function moveWorld(
  fromId: string,
  folderName: string,
  toId: string,
): Promise<WorldOperationResult> {
  if (isInvalidWorldFolderName(folderName)) return INVALID_NAME;
  if (fromId === toId) return { success: true, newFolderName: folderName };
  const places = findPlaces(fromId, folderName, toId);
  if ('error' in places) return places;
  const { worldDir } = places;
  if (await isWorldLocked(worldDir)) {
    return refused('World is open in Minecraft. Close it before moving.');
  }
  const target = await freePlace(places);
  try {
    await renameFile(worldDir, target);
    return { success: true, newFolderName: path.basename(target) };
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') return refused(errorMessage(error) || 'Failed to move world');
  }
  const copied = await copyWorldFolder(worldDir, target);
  if (!copied.success) return copied;
  try {
    await removeAll(worldDir);
    return copied;
  } catch (error) {
    log.warn(`Move copied to ${target} but source ${worldDir} could not be removed:`, error);
    return {
      ...refused('Copied to destination, but the original could not be deleted.'),
      newFolderName: copied.newFolderName,
    };
  }
}

function savesDirOf({ directory }: InstanceRecord): string {
  return path.join(directory, 'saves');
}

/** Nothing for a folder that is no world, or has just gone. */
async function readWorld(
  instance: InstanceRecord,
  folderName: string,
  projectId: string | undefined,
): Promise<WorldInfo | undefined> {
  const worldDir = path.join(savesDirOf(instance), folderName);
  const levelFile = path.join(worldDir, LEVEL_FILE);
  if (!existsSync(levelFile)) return undefined;
  const [status, icon, sizeBytes, level, locked] = await Promise.all([
    stat(worldDir).catch(() => undefined),
    readWorldIcon(instance, folderName),
    folderSize(worldDir),
    readLevelDat(levelFile),
    isWorldLocked(worldDir),
  ]);
  if (!status) return undefined;
  return {
    folderName,
    ...(level ?? UNKNOWN_LEVEL),
    ...(icon && { iconDataUrl: icon }),
    sizeBytes,
    modifiedAt: status.mtime.toISOString(),
    locked,
    fromCurseforge: projectId !== undefined,
    ...(projectId && { projectId }),
  };
}

function timeOf({ lastPlayedMs, modifiedAt }: WorldInfo): number {
  return lastPlayedMs || Date.parse(modifiedAt);
}

interface Places {
  worldDir: string;
  targetSavesDir: string;
}

function findPlaces(fromId: string, folderName: string, toId: string): Places | Refusal {
  if (isInvalidWorldFolderName(folderName)) return INVALID_NAME;
  const [from, to] = [fromId, toId].map((id) => getInstances().getInstance(id));
  if (!from || !to) return NO_INSTANCE;
  const worldDir = path.join(savesDirOf(from), folderName);
  return existsSync(worldDir) ? { worldDir, targetSavesDir: savesDirOf(to) } : NO_WORLD;
}

async function freePlace({ worldDir, targetSavesDir }: Places): Promise<string> {
  await mkdir(targetSavesDir, { recursive: true });
  const name = uniqueWorldFolderName(targetSavesDir, path.basename(worldDir));
  return path.join(targetSavesDir, name);
}

async function copyWorldFolder(worldDir: string, target: string): Promise<WorldOperationResult> {
  try {
    // Fails when somebody else has just taken the name, so that nothing is mixed or removed.
    await mkdir(target);
  } catch (error) {
    return refused(errorMessage(error) || 'Failed to copy world');
  }
  try {
    await copyGameData(worldDir, target);
    return { success: true, newFolderName: path.basename(target) };
  } catch (error) {
    // The failure to copy is what counts.
    await removeAll(target).catch(() => {});
    return refused(errorMessage(error) || 'Failed to copy world');
  }
}

/** The manifest then no longer says that the world is installed. */
async function forgetWorld(instanceId: string, folderName: string): Promise<void> {
  try {
    await withInstanceLock(instanceId, () => {
      const manifest = loadContentManifest(instanceId);
      const content = manifest.content.filter(
        (item) => !isWorldItem(item) || item.filename !== folderName,
      );
      if (content.length === manifest.content.length) return;
      saveContentManifest(instanceId, { ...manifest, content });
    });
  } catch (error) {
    log.warn(`Failed to clear manifest entry for deleted world ${folderName}:`, error);
  }
}

function isWorldItem({ contentType }: ContentItem): boolean {
  return contentType === 'world';
}

function refused(error: string): Refusal {
  return { success: false, error };
}
