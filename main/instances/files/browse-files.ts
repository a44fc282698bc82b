import { existsSync } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { FileEntry } from '../../../bridge/records/instance-files.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { isPlainName } from '../../base/files/names.ts';
import { isSamePath } from '../../base/files/safe-paths.ts';
import { statusOf } from '../../base/files/status.ts';
import { removeAsWhole } from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { changeFailure } from '../../content/manager/content-tools.ts';
import { isWorldLocked } from '../../content/worlds/world-folders.ts';
import { getGames } from '../../core/registry.ts';
import { isFolderMissing } from '../../gamefiles/missing-folder.ts';
import { getPlatform } from '../../platform/current.ts';
import { resolveBelow, resolveInInstance } from './instance-path.ts';

const log = createLogger('Instances/Files');

/** The error when the folder of the instance itself is missing. */
export const FOLDER_MISSING = 'folder_missing';
const INVALID_PATH = { success: false, error: 'invalid_path' } as const;
const WORLD_IN_USE = { success: false, error: 'instance_running' } as const;

/** Folders first. */
export async function listInstanceFiles(
  instance: InstanceRecord,
  subPath: string,
): Promise<FileEntry[]> {
  const folder = resolveInInstance(instance, subPath);
  if (!folder) return [];
  try {
    const names = await readdir(folder);
    const files = await Promise.all(names.map((name) => describeEntry(folder, name)));
    return files.sort(
      (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || a.name.localeCompare(b.name),
    );
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') log.error('Failed to list files:', error);
    return [];
  }
}

/** Opens a folder, and makes it first if need be. Never opens a file: it could be a program. */
export async function openInstanceFolder(
  instance: InstanceRecord,
  subPath: string,
): Promise<SuccessResult> {
  const folder = resolveInInstance(instance, subPath);
  if (!folder) return INVALID_PATH;
  if (isFolderMissing(instance)) return { success: false, error: FOLDER_MISSING };
  await mkdir(folder, { recursive: true }).catch((error: unknown) =>
    log.warn('Failed to ensure directory exists:', errorMessage(error)),
  );
  return attempt(instance, 'open directory', async () => {
    if (!(await stat(folder)).isDirectory()) return INVALID_PATH;
    await getPlatform().shell.openPath(folder);
    return { success: true };
  });
}

export async function revealInstanceFile(
  instance: InstanceRecord,
  subPath: string,
): Promise<SuccessResult> {
  const file = resolveInInstance(instance, subPath);
  if (!file) return INVALID_PATH;
  return attempt(instance, 'reveal file', async () => {
    await getPlatform().shell.showItemInFolder(file);
    return { success: true };
  });
}

/** Deletes a file or folder, unless a world there is being played. */
export async function deleteInstanceFile(
  instance: InstanceRecord,
  subPath: string,
): Promise<SuccessResult> {
  if (subPath.trim() === '') return { success: false, error: 'cannot_delete_root' };
  const file = resolveBelow(instance.directory, subPath);
  if (!file) return INVALID_PATH;
  return attempt(instance, 'delete file', async () => {
    if (await isPlayedWorld(instance, file)) return WORLD_IN_USE;
    await removeAsWhole(file);
    return { success: true };
  });
}

export async function renameInstanceFile(
  instance: InstanceRecord,
  subPath: string,
  newName: string,
): Promise<SuccessResult> {
  if (!isPlainName(newName)) return { success: false, error: 'invalid_name' };
  const file = resolveBelow(instance.directory, subPath);
  if (!file) return INVALID_PATH;
  const target = path.join(path.dirname(file), newName);
  // On Windows and macOS, "a.txt" and "A.txt" are the same file, so this is no collision.
  const isOtherCase = target !== file && isSamePath(target, file);
  if (existsSync(target) && !isOtherCase) return { success: false, error: 'collision' };
  return attempt(instance, 'rename file', async () => {
    if (await isPlayedWorld(instance, file)) return WORLD_IN_USE;
    await renameFile(file, target);
    return { success: true };
  });
}

/**
 * Whether a game may be playing a world at this path or inside it. If that world were renamed, the
 * game would go on saving under the old name, and the world would be split between two folders.
 */
async function isPlayedWorld({ id, directory }: InstanceRecord, file: string): Promise<boolean> {
  const [top = '', world] = path.relative(directory, file).split(path.sep);
  if (!isSamePath(top, 'saves')) return false;
  // Windows needs no such check: it refuses to move or delete files that a game has open.
  if (!platformInfo.isWindows && getGames().isLaunchingOrRunning(id)) return true;
  // Another instance may share these worlds by a link, and be playing one.
  const saves = path.join(directory, top);
  for (const name of world ? [world] : await readdir(saves).catch(() => [])) {
    if (await isWorldLocked(path.join(saves, name))) return true;
  }
  return false;
}

async function describeEntry(folder: string, name: string): Promise<FileEntry> {
  // A broken link, or a file that was deleted just now, is still listed.
  const status = await statusOf(path.join(folder, name));
  return {
    name,
    isDirectory: status?.isDirectory() ?? false,
    size: status?.size ?? 0,
    modifiedAt: (status?.mtime ?? new Date()).toISOString(),
  };
}

async function attempt(
  instance: InstanceRecord,
  what: string,
  work: () => Promise<SuccessResult>,
): Promise<SuccessResult> {
  try {
    return await work();
  } catch (error) {
    log.error(`Failed to ${what}:`, error);
    return { success: false, error: changeFailure(instance, error) };
  }
}
