import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { open, rm, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '../errors.ts';
import { createLimiter } from '../limiter.ts';
import { platformInfo } from '../platform-info.ts';
import { isHeld } from './held-files.ts';
import { listFilesRecursive } from './walk.ts';

const FLUSHES_AT_ONCE = 8;

/** The codes of drives that can't flush, such as some network drives. EISDIR is from Windows. */
const CANNOT_FLUSH = new Set(['EINVAL', 'EISDIR', 'ENOSYS', 'ENOTSUP', 'EPERM']);

/**
 * Resolves when the files below a folder are on the disk and no longer in memory alone: only then may
 * a caller delete what they replace. Fails when the drive has lost some of them, or has gone since
 * the folder was filled.
 */
export async function flushFolder(folder: string): Promise<void> {
  if (!(await flushDrive(folder))) await flushEach(folder);
  await checkDriveIsThere(folder);
}

/** Like `flushFolder`, but may leave out the files' content, which must be on the disk already. */
export async function flushNames(folder: string): Promise<void> {
  await flushDrive(folder);
  await checkDriveIsThere(folder);
}

/** Resolves when a file is on the disk. One that can't be opened is left out. */
export async function flushFile(file: string): Promise<void> {
  // Windows flushes only what was opened for writing. Elsewhere, write-protected files refuse that.
  const opening = open(file, platformInfo.isWindows ? 'r+' : 'r');
  await using opened = await opening.catch((error: unknown) => {
    // Nothing is lost: the file is write-protected, or a virus scanner holds it.
    if (isHeld(error)) return undefined;
    throw error;
  });
  if (opened) await flushOpenFile(opened);
}

/** Resolves when all that was written to a file is on the disk, if its drive can tell. */
export async function flushOpenFile(file: FileHandle): Promise<void> {
  try {
    await file.sync();
  } catch (error) {
    if (!CANNOT_FLUSH.has(errorCode(error) ?? '')) throw error;
  }
}

/** Returns whether the system has a command that flushes all files. Fails when some were lost. */
async function flushDrive(folder: string): Promise<boolean> {
  if (platformInfo.isWindows) return false;
  try {
    // On Linux, `-f` flushes only the folder's drive, since another one may be slow or dead.
    await promisify(execFile)('sync', platformInfo.isLinux ? ['-f', folder] : []);
    return true;
  } catch (error) {
    // Only a command that can't be started gives such a code.
    if (errorCode(error)) return false;
    // If the drive has gone or is full, this fails with a code, which tells callers more.
    await checkDriveIsThere(folder);
    throw error;
  }
}

async function flushEach(folder: string): Promise<void> {
  const limit = createLimiter(FLUSHES_AT_ONCE);
  const files = await listFilesRecursive(folder);
  const flushes = files.map((name) => limit(() => flushFile(path.join(folder, name))));
  // All must have ended when this fails: the caller then deletes the folder.
  const results = await Promise.allSettled(flushes);
  const failure = results.find((result) => result.status === 'rejected');
  if (failure) throw failure.reason;
}

/** The flush itself reports no failure when the drive was cut off. */
async function checkDriveIsThere(folder: string): Promise<void> {
  const probe = path.join(folder, `.try-${randomUUID().slice(0, 8)}`);
  try {
    await using file = await open(probe, 'wx');
    await file.writeFile('there');
    await flushOpenFile(file);
  } finally {
    await rm(probe, { force: true }).catch(() => {});
  }
}
