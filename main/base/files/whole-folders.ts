import { createHash, randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { lstat, mkdir } from 'node:fs/promises';
import { homedir, hostname } from 'node:os';
import path from 'node:path';
import { errorCode, errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { service } from '../service.ts';
import { removeAll, renameFile } from './held-files.ts';

const log = createLogger('Files');

/** Matches only what `hiddenName` makes: the name of a player's world may begin the same. */
const HIDDEN = /^\.(?:unfinished|deleted)-([\da-f]{4})[\da-f]{4}$/;

/** After this time, a hidden folder of another user or computer counts as left behind. */
const OTHERS_TIME_MS = 24 * 60 * 60 * 1000;

/** Stands for this user of this computer, since others may share the folder. */
const ownMark = service(() =>
  createHash('sha1').update(`${hostname()}:${homedir()}`).digest('hex').slice(0, 4),
);

/** Hidden names of what is being made right now. */
const beingMade = new Set<string>();

/**
 * Makes a file or folder under a hidden name, and moves it to its place only when it is complete.
 * `chooseName` is called just before the move, to find a free name. Returns the final path.
 */
export async function addWhenComplete(
  folder: string,
  chooseName: () => string,
  make: (place: string) => Promise<void>,
): Promise<string> {
  const hidden = hiddenName(folder, 'unfinished');
  beingMade.add(path.basename(hidden));
  try {
    await mkdir(hidden);
    // The content is one level deeper, so that the game doesn't take the hidden folder for a world.
    const made = path.join(hidden, 'new');
    await make(made);
    const place = path.join(folder, chooseName());
    await renameFile(made, place);
    return place;
  } finally {
    await removeIfPossible(hidden);
    beingMade.delete(path.basename(hidden));
  }
}

/**
 * Renames a folder, then deletes it. Windows refuses to rename it while any file in it is open, so
 * a folder in use stays whole. A folder that is gone already is no failure.
 */
export async function removeAsWhole(target: string): Promise<void> {
  let hidden: string;
  try {
    hidden = await hideForDeletion(target);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    throw error;
  }
  try {
    await removeAll(hidden);
  } catch (error) {
    // Under its old name, the player finds what is left of the folder.
    await renameFile(hidden, target).catch(() => {});
    throw error;
  }
}

/** Renames a folder before its deletion, so that it can still be restored. Returns the new path. */
export async function hideForDeletion(target: string): Promise<string> {
  const hidden = hiddenName(path.dirname(target), 'deleted');
  await renameFile(target, hidden);
  return hidden;
}

/** Deletes a file or folder, such as one that `hideForDeletion` has renamed. A failure is only logged. */
export async function removeIfPossible(target: string): Promise<void> {
  await removeAll(target).catch((error: unknown) =>
    log.warn(`${target} stays for now:`, errorMessage(error)),
  );
}

/** Whether something with this name is only half made, or half deleted. */
export function isHidden(name: string): boolean {
  return HIDDEN.test(name);
}

/**
 * Deletes what earlier runs left half made or half deleted in a folder. What `addWhenComplete` is
 * still making stays. Must not be called while something in the folder is being deleted. Deletions
 * that begin after the call needn't await it: `readdirSync` lists the leftovers at once.
 */
export async function clearHiddenLeftovers(folder: string): Promise<void> {
  const names = readdirSync(folder).filter((name) => isHidden(name) && !beingMade.has(name));
  for (const name of names) {
    const leftover = path.join(folder, name);
    if (isOwn(name) || (await isLongUntouched(leftover))) await removeIfPossible(leftover);
  }
}

/** Returns a new path in the folder, with a name that `isHidden` recognises. */
export function hiddenName(folder: string, what: 'unfinished' | 'deleted'): string {
  return path.join(folder, `.${what}-${ownMark()}${randomUUID().slice(0, 4)}`);
}

function isOwn(name: string): boolean {
  return HIDDEN.exec(name)?.[1] === ownMark();
}

async function isLongUntouched(target: string): Promise<boolean> {
  // Renaming a folder changes only its `ctime`, not its other times.
  const changedAt = await lstat(target).then(
    ({ ctimeMs }) => ctimeMs,
    () => Infinity,
  );
  return Date.now() - changedAt > OTHERS_TIME_MS;
}
