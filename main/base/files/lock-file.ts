import { closeSync, openSync } from 'node:fs';
import { pauseThread } from '../clock.ts';
import { errorCode, errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { removeFileSync, retryWhileHeldSync } from './held-files.ts';

const log = createLogger('Files');

const PAUSE_MS = 10;
/** A program that was killed has left its lock file. */
const PATIENCE_MS = 2000;

/** Those that couldn't be removed, as on a disk that has turned read-only: nobody waits for them again. */
const stuck = new Set<string>();

/**
 * For whoever reads a file and then writes it anew, where a launcher on another computer may do so too:
 * the second would undo what the first has written in between. A lock file keeps them apart.
 */
export function withLockFile<T>(file: string, task: () => T): T {
  const lock = `${file}.lock`;
  const isLocked = takeLock(lock);
  try {
    return task();
  } finally {
    if (isLocked) releaseLock(lock);
  }
}

/** Where no lock file can be made, the task has to do without: it may be what makes room on the disk. */
function takeLock(lock: string): boolean {
  // Each attempt takes its time on a slow drive.
  const deadline = performance.now() + PATIENCE_MS;
  for (;;) {
    try {
      closeSync(openSync(lock, 'wx'));
      return true;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') return false;
      if (stuck.has(lock) || performance.now() > deadline) return true;
      pauseThread(PAUSE_MS);
    }
  }
}

function releaseLock(lock: string): void {
  // One attempt shows whether it can be removed by now.
  const patience = stuck.has(lock) ? { waits: [] } : {};
  try {
    retryWhileHeldSync(() => removeFileSync(lock), patience);
    stuck.delete(lock);
  } catch (error) {
    stuck.add(lock);
    log.warn(`${lock} stays:`, errorMessage(error));
  }
}
