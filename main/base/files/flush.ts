import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '../errors.ts';
import { createLimiter } from '../limiter.ts';
import { createLogger } from '../log.ts';
import { platformInfo } from '../platform-info.ts';
import { listFilesRecursive } from './walk.ts';

const log = createLogger('Files');

const FLUSHES_AT_ONCE = 8;

/**
 * Resolves when the files below a folder are on the disk and no longer in memory alone: only then may
 * a caller delete what they replace. Fails when the drive has gone since the folder was filled.
 */
export async function flushFolder(folder: string): Promise<void> {
  if (platformInfo.isWindows) {
    await flushEach(folder).catch((error: unknown) => warn(folder, error));
  }
  await flushNames(folder);
}

/** Like `flushFolder`, but may leave out the files' content, which must be on the disk already. */
export async function flushNames(folder: string): Promise<void> {
  if (!platformInfo.isWindows) {
    // On Linux, `-f` flushes only the folder's drive, since another one may be slow or dead.
    const command = promisify(execFile)('sync', platformInfo.isLinux ? ['-f', folder] : []);
    await command.catch((error: unknown) => warn(folder, error));
  }
  await checkDriveIsThere(folder);
}

function warn(folder: string, error: unknown): void {
  log.warn(`${folder} was not flushed:`, errorMessage(error));
}

/** The flush itself reports no failure when the drive was cut off. */
async function checkDriveIsThere(folder: string): Promise<void> {
  const probe = path.join(folder, `.try-${randomUUID().slice(0, 8)}`);
  try {
    await using file = await open(probe, 'wx');
    await file.writeFile('there');
    await file.sync();
  } finally {
    await rm(probe, { force: true }).catch(() => {});
  }
}

/** Windows has no command that flushes all files. */
async function flushEach(folder: string): Promise<void> {
  const limit = createLimiter(FLUSHES_AT_ONCE);
  const flush = async (name: string): Promise<void> => {
    await using file = await open(path.join(folder, name), 'r+');
    await file.sync();
  };
  const files = await listFilesRecursive(folder);
  // A file that is write-protected or held by a virus scanner must not stop the flush of the others.
  const results = await Promise.allSettled(files.map((name) => limit(() => flush(name))));
  const failure = results.find((result) => result.status === 'rejected');
  if (failure) throw failure.reason;
}
