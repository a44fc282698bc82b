import { existsSync } from 'node:fs';
import { lstat, mkdir, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { WorldInfo, WorldOperationResult } from '../../../bridge/records/worlds.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { measureTrees } from '../../base/files/copy-trees.ts';
import { flushFolder } from '../../base/files/flush.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { realPlace } from '../../base/files/real-place.ts';
import { isSamePath } from '../../base/files/safe-paths.ts';
import {
  addWhenComplete,
  clearHiddenLeftovers,
  hideForDeletion,
  isHidden,
  removeIfPossible,
} from '../../base/files/whole-folders.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';
import { withFilesLock, withWorldsLock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { folderMissing, isFolderMissing } from '../../gamefiles/missing-folder.ts';
import { copyGameData } from '../imports/game-folder-copy.ts';
import { loadContentManifest, saveContentManifest } from '../manager/content-manifest.ts';
import { isWorldFolder, readDataVersion, readLevelDat, UNKNOWN_LEVEL } from './level-data.ts';
import { deleteWorldFolder, isWorldLocked, lastOpening } from './world-folders.ts';
import { readWorldIcon } from './world-icon.ts';
import { isInvalidWorldFolderName, uniqueWorldFolderName } from './world-names.ts';

const log = createLogger('Worlds');

const WORLDS_AT_ONCE = 4;

const INVALID_NAME = refused('Invalid world folder name');
const NO_INSTANCE = refused('Instance not found');
const NO_WORLD = refused('World not found');

/** The world played last comes first. Folders that hold no world are left out. */
export async function listWorlds(instanceId: string): Promise<WorldInfo[]> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return [];
  let names: string[];
  try {
    names = await readdir(savesDirOf(instance));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') {
      log.warn(`Failed to read saves dir for instance ${instanceId}:`, errorMessage(error));
    }
    return [];
  }
  if (names.some(isHidden)) void clearLeftovers(instance);
  const projectIds = new Map(
    loadContentManifest(instanceId)
      .content.filter(isWorldItem)
      .map((item) => [item.filename, item.projectId]),
  );
  const limit = createLimiter(WORLDS_AT_ONCE);
  const worlds = await Promise.all(
    names
      .filter((name) => !isHidden(name))
      .map((name) => limit(() => readWorld(instance, name, projectIds.get(name)))),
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
  return withFilesLock(instanceId, async () => {
    if (!existsSync(worldDir)) return NO_WORLD;
    if (await isWorldLocked(worldDir)) {
      return refused('World is open in Minecraft. Close it before deleting.');
    }
    try {
      await deleteWorldFolder(worldDir);
    } catch (error) {
      return refused(error);
    }
    forgetWorld(instanceId, folderName);
    return { success: true };
  });
}

/**
 * Works even while the game has the world open. If the game opens it only during the copy, the copy
 * stays, but the player is told to make it again: parts of it may be older than the rest.
 */
export function copyWorld(
  fromId: string,
  folderName: string,
  toId: string,
): Promise<WorldOperationResult> {
  return transfer(fromId, folderName, toId, async (places) => {
    // The time of an open world says nothing: Windows may change it when the game closes the file.
    const wasOpen = await isWorldLocked(places.worldDir);
    const openedBefore = await lastOpening(places.worldDir);
    const copied = await copyWorldFolder(places);
    if (!copied.success || wasOpen) return copied;
    if ((await lastOpening(places.worldDir)) === openedBefore) return copied;
    const error = 'The world was opened in Minecraft while it was copied. Copy it again.';
    return { ...copied, success: false, error, code: 'WORLD_PLAYED' };
  });
}

export async function moveWorld(
  fromId: string,
  folderName: string,
  toId: string,
): Promise<WorldOperationResult> {
  if (isInvalidWorldFolderName(folderName)) return INVALID_NAME;
  if (fromId === toId) return { success: true, newFolderName: folderName };
  return transfer(fromId, folderName, toId, moveWorldFolder);
}

/**
 * Whether the world may have been saved by a newer version of the game than `dataVersion`. A world that
 * can't be read may be from any version.
 */
export async function mayBeFromNewerGame(
  instance: InstanceRecord,
  folderName: string,
  dataVersion: number,
): Promise<boolean> {
  if (isInvalidWorldFolderName(folderName)) return true;
  const worldDir = path.join(savesDirOf(instance), folderName);
  const saved = await readDataVersion(worldDir);
  return saved === null ? existsSync(worldDir) : saved > dataVersion;
}

function savesDirOf({ directory }: InstanceRecord): string {
  return path.join(directory, 'saves');
}

/** Undefined for a folder that is no world, or has just gone. */
async function readWorld(
  instance: InstanceRecord,
  folderName: string,
  projectId: string | undefined,
): Promise<WorldInfo | undefined> {
  const worldDir = path.join(savesDirOf(instance), folderName);
  if (!(await isWorldFolder(worldDir))) return undefined;
  const [status, icon, sizeBytes, level, locked] = await Promise.all([
    stat(worldDir).catch(() => undefined),
    readWorldIcon(instance, folderName),
    folderSize(worldDir),
    readLevelDat(worldDir),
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

/** Locks both instances, so that neither can be deleted before the transfer has ended. */
async function transfer(
  fromId: string,
  folderName: string,
  toId: string,
  run: (places: Places) => Promise<WorldOperationResult>,
): Promise<WorldOperationResult> {
  if (isInvalidWorldFolderName(folderName)) return INVALID_NAME;
  const [from, to] = [fromId, toId].map((id) => getInstances().getInstance(id));
  if (!from || !to) return NO_INSTANCE;
  if (isFolderMissing(to)) return refused(folderMissing(to));
  const places = {
    worldDir: path.join(savesDirOf(from), folderName),
    targetSavesDir: savesDirOf(to),
  };
  return withWorldsLock([fromId, toId], async () => {
    if (!existsSync(places.worldDir)) return NO_WORLD;
    await mkdir(places.targetSavesDir, { recursive: true });
    return run(places);
  });
}

async function moveWorldFolder(places: Places): Promise<WorldOperationResult> {
  const { worldDir, targetSavesDir } = places;
  // If "saves" is a link, both instances may use the same folder. The world is then already there.
  if (isSamePath(await realPlace(path.dirname(worldDir)), await realPlace(targetSavesDir))) {
    return { success: true, newFolderName: path.basename(worldDir) };
  }
  if (await isWorldLocked(worldDir)) {
    return refused('World is open in Minecraft. Close it before moving.');
  }
  const newFolderName = freeNameFor(places);
  try {
    // A link isn't moved but copied as a folder: in its new place it could lead nowhere, or elsewhere.
    if (!(await lstat(worldDir)).isSymbolicLink()) {
      await renameFile(worldDir, path.join(targetSavesDir, newFolderName));
      return { success: true, newFolderName };
    }
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') return refused(error);
  }
  try {
    // What can't be copied would be lost with the source.
    const destination = path.join(targetSavesDir, newFolderName);
    await measureTrees([{ source: worldDir, destination }], { needsAll: true });
  } catch (error) {
    return refused(error);
  }
  const openedBefore = await lastOpening(worldDir);
  const copied = await copyWorldFolder(places);
  if (!copied.success) return copied;
  const copy = path.join(targetSavesDir, copied.newFolderName);
  const stays = (reason: string): WorldOperationResult => {
    return { ...refused(reason), newFolderName: copied.newFolderName };
  };
  try {
    await flushFolder(copy);
  } catch (error) {
    log.warn(`${copy} is not safe, so ${worldDir} stays:`, errorMessage(error));
    return stays('The copy may not be safe on its drive, so the world stays where it was.');
  }
  if ((await lastOpening(worldDir)) !== openedBefore || (await isWorldLocked(worldDir))) {
    return stays('The world was played meanwhile and stays where it was. The copy may be older.');
  }
  try {
    // Hides the folder first: if only a part can be deleted, the rest isn't listed as a world.
    await removeIfPossible(await hideForDeletion(worldDir));
    return copied;
  } catch (error) {
    log.warn(
      `Move copied to ${targetSavesDir} but source ${worldDir} could not be removed:`,
      error,
    );
    return stays('Copied to destination, but the original could not be deleted.');
  }
}

async function copyWorldFolder(places: Places) {
  const { worldDir, targetSavesDir } = places;
  try {
    const target = await addWhenComplete(
      targetSavesDir,
      () => freeNameFor(places),
      (destination) => copyGameData([{ source: worldDir, destination }]),
    );
    return { success: true, newFolderName: path.basename(target) } as const;
  } catch (error) {
    return refused(error);
  }
}

function freeNameFor({ worldDir, targetSavesDir }: Places): string {
  return uniqueWorldFolderName(targetSavesDir, path.basename(worldDir));
}

/** Deletes worlds that were left half copied or half deleted when the launcher was killed. */
async function clearLeftovers(instance: InstanceRecord): Promise<void> {
  await withWorldsLock(instance.id, () => clearHiddenLeftovers(savesDirOf(instance))).catch(
    (error: unknown) => log.warn(`Failed to clear the saves of ${instance.id}:`, error),
  );
}

/** Removes a deleted world from the manifest. */
function forgetWorld(instanceId: string, folderName: string): void {
  try {
    const manifest = loadContentManifest(instanceId);
    const content = manifest.content.filter(
      (item) => !isWorldItem(item) || item.filename !== folderName,
    );
    if (content.length === manifest.content.length) return;
    saveContentManifest(instanceId, { ...manifest, content });
  } catch (error) {
    log.warn(`Failed to clear manifest entry for deleted world ${folderName}:`, error);
  }
}

function isWorldItem({ contentType }: ContentItem): boolean {
  return contentType === 'world';
}

function refused(reason: unknown) {
  return { success: false, error: errorMessage(reason), code: errorCode(reason) } as const;
}
