import { closeSync, openSync } from 'node:fs';
import { pauseThread } from '../clock.ts';
import { errorCode, errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { removeFileSync, retryWhileHeldSync } from './held-files.ts';

const log = createLogger('Files');

const PAUSE_MS = 10;
/** The longest wait for a lock. A file that stays longer was left by a program that was killed. */
const PATIENCE_MS = 2000;

/** Lock files that can't be removed, as on a disk that has turned read-only: nobody waits for them again. */
const stuck = new Set<string>();

/**
 * Runs a task that reads a file and then writes it anew. A lock file keeps launchers on other computers
 * from doing so at the same time: one of them would undo what the other has written.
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

/** Returns false when no lock file can be made, as on a full disk. The task runs all the same. */
function takeLock(lock: string): boolean {
  // A time and not a number of attempts: on a slow drive each attempt takes long.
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
  // A lock file that couldn't be removed the last time gets only one attempt, without waiting.
  const patience = stuck.has(lock) ? { waits: [] } : {};
  try {
    retryWhileHeldSync(() => removeFileSync(lock), patience);
    stuck.delete(lock);
  } catch (error) {
    stuck.add(lock);
    log.warn(`${lock} stays:`, errorMessage(error));
  }
}
