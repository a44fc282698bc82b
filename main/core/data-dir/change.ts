import { mkdir, readdir, rm } from 'node:fs/promises';
import { getCompileCacheDir } from 'node:module';
import path from 'node:path';
import type { DataDirChangeResult } from '../../../bridge/records/storage.ts';
import { errorCode, isDiskFull } from '../../base/errors.ts';
import { clearDirectoryContents } from '../../base/files/clear-folder.ts';
import { getDiskSpace } from '../../base/files/disk-space.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { isSameFilesystem } from '../../base/files/move.ts';
import { realPlace } from '../../base/files/real-place.ts';
import { isInsidePath, isSamePath } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { readBootConfig, writeBootConfig } from './boot-config.ts';
import { DATA_MARK, isLibrary } from './data-folder.ts';

const log = createLogger('DataDir');

const FORBIDDEN = new Set(['EACCES', 'EPERM', 'EROFS']);

export interface DataDirChange {
  bootFile: string;
  dataDir: string;
  defaultDataDir: string;
  /** The program's folder. Players delete it to reinstall the program: no data may go there. */
  programDir: string;
  isInstalling: () => boolean;
  /** Whether Java can run in a folder of this name, and read files there. */
  isReadableName: (folder: string) => Promise<boolean>;
  /** Frees space on the launcher's own drive: a full one may be why the player moves the data. */
  makeRoom: () => Promise<void>;
  /** Waits until nothing is going on, and then restarts only if `isWanted` still says so. */
  restart: (isWanted: () => boolean) => void;
}

/**
 * Saves the choice of another data folder, and restarts the program. The next start moves the data
 * there, unless that folder has a library already.
 */
export async function changeDataDir(
  folder: unknown,
  options: DataDirChange,
): Promise<DataDirChangeResult> {
  const { bootFile, dataDir, defaultDataDir, programDir, isInstalling, restart } = options;
  if (typeof folder !== 'string' || !folder.trim()) return { success: false, error: 'invalid' };
  const target = path.resolve(folder);
  const current = path.resolve(dataDir);
  if (isSamePath(target, current)) {
    await writeWithRoom(() => withdrawChange(options), options);
    return { success: false, error: 'same' };
  }
  if (isInsidePath(target, current) || isInsidePath(current, target)) {
    return { success: false, error: 'nested' };
  }
  const isDefault = isSamePath(target, defaultDataDir);
  let holdsLibrary = false;
  try {
    holdsLibrary = await isLibrary(target, defaultDataDir);
    const isNew = !isDefault && !holdsLibrary;
    // No data may move into the program's folder. A library that is already there can be opened.
    if (isNew && isInsidePath(await realPlace(target), await realPlace(programDir))) {
      return { success: false, error: 'invalid' };
    }
    if (isInstalling()) return { success: false, error: 'busy' };
    if (!(await options.isReadableName(target)))
      return { success: false, error: 'unreadable-name' };
    await mkdir(target, { recursive: true });
    if (isNew && (await readdir(target)).length > 0) return { success: false, error: 'not-empty' };
    const shortage = holdsLibrary ? undefined : await findShortage(current, target);
    if (shortage) return { success: false, error: 'insufficient-space', ...shortage };
    // A mark in the target tells the next start that the data has come: an old one must go.
    if (!holdsLibrary) await rm(path.join(target, DATA_MARK), { force: true });
  } catch (error) {
    log.error('Failed to validate data directory change:', error);
    // On a drive's root, Windows always refuses `mkdir`, also if the player may write there.
    if (path.dirname(target) === target) return { success: false, error: 'not-empty' };
    const isForbidden = FORBIDDEN.has(errorCode(error) ?? '');
    return { success: false, error: isForbidden ? 'not-writable' : 'write-failed' };
  }
  const queue = (): void =>
    writeBootConfig(bootFile, {
      dataDir: isDefault ? undefined : target,
      // A folder that has a library already is only opened: no data moves there.
      prevDataDir: holdsLibrary ? undefined : current,
    });
  try {
    await writeWithRoom(queue, options);
  } catch (error) {
    log.error('Failed to queue data directory change:', error);
    return { success: false, error: 'write-failed' };
  }
  log.info(`Data directory change queued: ${current} -> ${target}, relaunching`);
  restart(() => isQueued(options));
  return { success: true };
}

/** Writes to the launcher's own drive, and frees space there first if it is full. */
export async function writeWithRoom(
  write: () => void | Promise<void>,
  { makeRoom }: Pick<DataDirChange, 'makeRoom'>,
): Promise<void> {
  try {
    await write();
  } catch (error) {
    if (!isDiskFull(error)) throw error;
    await makeRoom();
    await write();
  }
}

/** Deletes the cache of compiled code. The launcher's next start then takes a moment longer. */
export async function makeRoom(): Promise<void> {
  const cache = getCompileCacheDir();
  if (cache) await clearDirectoryContents(cache);
}

/** Takes back a change whose restart still has to wait, such as for the end of a game. */
function withdrawChange(options: DataDirChange): void {
  if (!isQueued(options)) return;
  const { bootFile, dataDir, defaultDataDir } = options;
  log.info(`The data stays in ${dataDir}`);
  writeBootConfig(bootFile, isSamePath(dataDir, defaultDataDir) ? {} : { dataDir, isMarked: true });
}

function isQueued({ bootFile, dataDir, defaultDataDir }: DataDirChange): boolean {
  return !isSamePath(readBootConfig(bootFile).dataDir ?? defaultDataDir, dataDir);
}

/** Only a move to another volume needs space. A volume of unknown size counts as large enough. */
async function findShortage(
  current: string,
  target: string,
): Promise<{ requiredBytes: number; freeBytes: number } | undefined> {
  if (await isSameFilesystem(current, target)) return undefined;
  const requiredBytes = await folderSize(current);
  const { totalBytes, freeBytes } = await getDiskSpace(target);
  return totalBytes > 0 && freeBytes < requiredBytes ? { requiredBytes, freeBytes } : undefined;
}
