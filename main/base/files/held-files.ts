import { renameSync, unlinkSync } from 'node:fs';
import { lstat, rename, rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { pauseThread } from '../clock.ts';
import { errorCode } from '../errors.ts';
import { platformInfo, type PlatformName } from '../platform-info.ts';

/**
 * On Windows nobody can rename or replace a file that another program has open, and virus scanners
 * open every new file for a moment.
 */
const HELD = new Set(['EPERM', 'EACCES', 'EBUSY']);
/** Calls that fail with "EBUSY" on a held file. Any other refusal of theirs is about rights. */
const OPENING = new Set(['open', 'copyfile']);
/** Removing a folder fails with this if a program adds files to it or holds deleted files open. */
const STILL_FILLED = 'ENOTEMPTY';

/** Together about a second. */
const WAITS_MS = [10, 20, 40, 80, 160, 300, 400];
/** Together about ten seconds: Windows can't rename a folder while any file in it is open. */
const FOLDER_WAITS_MS = [...WAITS_MS, ...Array.from({ length: 18 }, () => 500)];

interface Patience {
  system?: PlatformName;
  pause?: (ms: number) => unknown;
  waits?: readonly number[];
}

/** Renames, and replaces a file that stands at the destination. */
export async function renameFile(source: string, destination: string): Promise<void> {
  const waits = (await isFolderOfWindows(source)) ? FOLDER_WAITS_MS : WAITS_MS;
  await retryWhileHeld(() => rename(source, destination), { waits });
}

/** Renames for the few callers that can't let other code run meanwhile. */
export function renameFileSync(source: string, destination: string): void {
  retryWhileHeldSync(() => renameSync(source, destination));
}

/** Removes a file or a folder with all that it holds, if it is there. */
export function removeAll(target: string): Promise<void> {
  // `rm` can retry by itself, but it does so at every folder level, and the waits would multiply.
  return retryWhileHeld(() => rm(target, { recursive: true, force: true }));
}

/**
 * Removes a file, if it is there. `rmSync` isn't used: if it fails on a path with letters that
 * Windows' code page lacks, the whole program crashes.
 */
export function removeFileSync(file: string): void {
  try {
    unlinkSync(file);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/** Whether a failure may mean that another program has the file open. */
export function isHeld(error: unknown): boolean {
  return HELD.has(errorCode(error) ?? '');
}

export async function retryWhileHeld(
  attempt: () => Promise<void>,
  { system = platformInfo.platform, pause = (ms) => sleep(ms), waits = WAITS_MS }: Patience = {},
): Promise<void> {
  for (const wait of waits) {
    try {
      return await attempt();
    } catch (error) {
      if (!isPassing(error, system)) throw error;
      await pause(wait);
    }
  }
  return attempt();
}

export function retryWhileHeldSync<T>(
  attempt: () => T,
  { system = platformInfo.platform, pause = pauseThread, waits = WAITS_MS }: Patience = {},
): T {
  for (const wait of waits) {
    try {
      return attempt();
    } catch (error) {
      if (!isPassing(error, system)) throw error;
      pause(wait);
    }
  }
  return attempt();
}

function isPassing(error: unknown, system: PlatformName): boolean {
  const { code, syscall = '' } = error as NodeJS.ErrnoException;
  if (code === STILL_FILLED) return true;
  // Outside Windows, a refusal is about rights, and trying again doesn't help.
  return system === 'win32' && (OPENING.has(syscall) ? code === 'EBUSY' : isHeld(error));
}

async function isFolderOfWindows(target: string): Promise<boolean> {
  if (!platformInfo.isWindows) return false;
  return lstat(target).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
}
