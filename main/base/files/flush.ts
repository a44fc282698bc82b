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
 * Resolves when the files below a folder are on the disk and no longer in memory alone. For callers
 * that then remove what these replace. Fails when the drive has gone since the folder was filled.
 */
export async function flushFolder(folder: string): Promise<void> {
  if (platformInfo.isWindows) {
    await flushEach(folder).catch((error: unknown) => warn(folder, error));
  }
  await flushNames(folder);
}

/** Enough where files and folders have only been moved there. Fails likewise. */
export async function flushNames(folder: string): Promise<void> {
  if (!platformInfo.isWindows) {
    // On all drives, one that is slow or no longer answers would hold it up.
    const command = promisify(execFile)('sync', platformInfo.isLinux ? ['-f', folder] : []);
    await command.catch((error: unknown) => warn(folder, error));
  }
  await checkDriveIsThere(folder);
}

function warn(folder: string, error: unknown): void {
  log.warn(`${folder} was not flushed:`, errorMessage(error));
}

/** The flush itself ends well on one that was cut off. */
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

/** Windows has no command for all of them. */
async function flushEach(folder: string): Promise<void> {
  const limit = createLimiter(FLUSHES_AT_ONCE);
  const flush = async (name: string): Promise<void> => {
    await using file = await open(path.join(folder, name), 'r+');
    await file.sync();
  };
  const files = await listFilesRecursive(folder);
  // One that a virus scanner holds, or that is write-protected, doesn't keep the others from it.
  const results = await Promise.allSettled(files.map((name) => limit(() => flush(name))));
  const failure = results.find((result) => result.status === 'rejected');
  if (failure) throw failure.reason;
}
