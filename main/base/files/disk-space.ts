import { statfs } from 'node:fs/promises';
import { formatBytes } from '../../../bridge/format-bytes.ts';
import { errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { checkWritable } from './check-writable.ts';

const log = createLogger('Files');

export interface DiskSpace {
  totalBytes: number;
  /** What this user may still fill. */
  freeBytes: number;
}

/** Returns 0 for both values when the system doesn't tell. */
export async function getDiskSpace(folder: string): Promise<DiskSpace> {
  try {
    const { bsize, blocks, bavail } = await statfs(folder);
    return { totalBytes: bsize * blocks, freeBytes: bsize * bavail };
  } catch (error) {
    log.warn(`statfs failed for ${folder}:`, errorMessage(error));
    return { totalBytes: 0, freeBytes: 0 };
  }
}

/** Fails when less than `bytes` is free. Passes when the system doesn't tell the free space. */
export async function ensureFreeSpace(folder: string, bytes: number): Promise<void> {
  const { totalBytes, freeBytes } = await getDiskSpace(folder);
  if (totalBytes === 0 || freeBytes >= bytes) return;
  const message = `Not enough free space at the destination. Need ${formatBytes(bytes)}, have ${formatBytes(freeBytes)}.`;
  throw Object.assign(new Error(message), { code: 'ENOSPC' });
}

export function ensureWritableFolder(folder: string): void {
  try {
    checkWritable(folder);
  } catch (error) {
    throw new Error(`The destination folder is not writable: ${folder}`, { cause: error });
  }
}
