import { renameSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { pauseThread } from '../clock.ts';
import { errorCode } from '../errors.ts';
import { platformInfo, type PlatformName } from '../platform-info.ts';

/**
 * On Windows nobody can rename or replace a file that another program has open, and virus scanners
 * open every new file for a moment.
 */
const HELD = new Set(['EPERM', 'EACCES', 'EBUSY']);
/** Together about a second. */
const WAITS_MS = [10, 20, 40, 80, 160, 300, 400];

interface Patience {
  system?: PlatformName;
  /** Called with the milliseconds to wait. */
  pause?: (ms: number) => unknown;
}

/** Renames, and replaces a file that stands at the destination. */
export async function renameFile(source: string, destination: string): Promise<void> {
  await retryWhileHeld(() => rename(source, destination));
}

/** The same for the few who can't wait for others meanwhile. */
export function renameFileSync(source: string, destination: string): void {
  retryWhileHeldSync(() => renameSync(source, destination));
}

/** Removes a file or a folder with all that it holds, if it is there. */
export function removeAll(target: string): Promise<void> {
  return rm(target, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
}

export async function retryWhileHeld(
  attempt: () => Promise<void>,
  { system = platformInfo.platform, pause = (ms) => sleep(ms) }: Patience = {},
): Promise<void> {
  for (const wait of waitsOn(system)) {
    try {
      return await attempt();
    } catch (error) {
      if (!HELD.has(errorCode(error) ?? '')) throw error;
      await pause(wait);
    }
  }
  return attempt();
}

export function retryWhileHeldSync(
  attempt: () => void,
  { system = platformInfo.platform, pause = pauseThread }: Patience = {},
): void {
  for (const wait of waitsOn(system)) {
    try {
      return attempt();
    } catch (error) {
      if (!HELD.has(errorCode(error) ?? '')) throw error;
      pause(wait);
    }
  }
  attempt();
}

/** Elsewhere such a refusal is about rights, and stays. */
function waitsOn(system: PlatformName): readonly number[] {
  return system === 'win32' ? WAITS_MS : [];
}
