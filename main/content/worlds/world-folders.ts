import { constants } from 'node:fs';
import { open, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../base/errors.ts';
import { removeAsWhole } from '../../base/files/whole-folders.ts';
import { platformInfo } from '../../base/platform-info.ts';

/** The game keeps this file locked while it has the world open. */
const LOCK_FILE = 'session.lock';

const LOCKED = new Set(['EBUSY', 'EPERM', 'EACCES', 'EAGAIN']);
const HELD = new Set(['EBUSY', 'EPERM']);

/** The flag O_SHLOCK of macOS: opening fails while somebody else has the file locked. */
const SHARED_LOCK = 0x10;

/** Opens the file only for reading: otherwise a write-protected one would seem to be locked. */
const LOCK_FILE_FLAGS =
  constants.O_RDONLY | (platformInfo.isMacOS ? SHARED_LOCK | constants.O_NONBLOCK : 0);

/** Whether the game has the world open. */
export async function isWorldLocked(worldDir: string): Promise<boolean> {
  try {
    await using file = await open(path.join(worldDir, LOCK_FILE), LOCK_FILE_FLAGS);
    // Windows lets everybody open the file, but not read what is locked.
    if (platformInfo.isWindows) await file.read(Buffer.alloc(1), 0, 1, 0);
    return platformInfo.isLinux && (await hasLinuxLock((await file.stat()).ino));
  } catch (error) {
    return LOCKED.has(errorCode(error) ?? '');
  }
}

/** A time that changes whenever the game opens the world. */
export async function lastOpening(worldDir: string): Promise<number | undefined> {
  // A world that the game hasn't opened yet may have no lock file.
  return (await stat(path.join(worldDir, LOCK_FILE)).catch(() => undefined))?.mtimeMs;
}

/** Deletes a world as a whole, or leaves it as it is when the game has it open. */
export async function deleteWorldFolder(worldDir: string): Promise<void> {
  if (await isWorldLocked(worldDir)) throw worldIsOpen();
  try {
    await removeAsWhole(worldDir);
  } catch (error) {
    throw HELD.has(errorCode(error) ?? '') ? worldIsOpen() : error;
  }
}

/**
 * Linux opens a locked file like any other, but lists all locks, with each file's device and inode.
 * Only the inode is compared: on some file systems `stat` returns another device.
 */
async function hasLinuxLock(inode: number): Promise<boolean> {
  const locks = await readFile('/proc/locks', 'latin1').catch(() => '');
  return locks.includes(`:${inode} `);
}

function worldIsOpen(): Error {
  return new Error('World is currently open in Minecraft. Close the world before deleting.');
}
