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

/** Only the names that `hiddenName` makes: those of a player's worlds may begin the same. */
const HIDDEN = /^\.(?:unfinished|deleted)-([\da-f]{4})[\da-f]{4}$/;

/** No launcher takes longer to make or delete something. */
const OTHERS_TIME_MS = 24 * 60 * 60 * 1000;

/** Stands for this user of this computer, since others may share the folder. */
const ownMark = service(() =>
  createHash('sha1').update(`${hostname()}:${homedir()}`).digest('hex').slice(0, 4),
);

/** Hidden names of what is being made right now. */
const beingMade = new Set<string>();

/**
 * For a file or folder that takes its time: `make` makes it where nobody looks. Only when it is
 * complete does it get its place, under the name that is free then. Returns that place.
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
    // One level deeper, since the game takes even a hidden folder for a world.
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
 * Deletes a folder as a whole, or leaves it as it is: it is renamed first, which Windows refuses while
 * any file in it is open. A folder that is gone already is no failure.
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
    // Under its old name, the player finds what is left of it.
    await renameFile(hidden, target).catch(() => {});
    throw error;
  }
}

/** The first half of `removeAsWhole`: the caller may still want the folder back. Returns its new place. */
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
 * Removes what programs that were ended have left in a folder. To be called while this program makes or
 * deletes nothing there. That may begin again right after the call, which removes only what was there by
 * then. What is being made through another path to the same folder always stays.
 */
export async function clearHiddenLeftovers(folder: string): Promise<void> {
  const names = readdirSync(folder).filter((name) => isHidden(name) && !beingMade.has(name));
  for (const name of names) {
    const leftover = path.join(folder, name);
    if (isOwn(name) || (await isLongUntouched(leftover))) await removeIfPossible(leftover);
  }
}

/** A name that nobody else has. */
export function hiddenName(folder: string, what: 'unfinished' | 'deleted'): string {
  return path.join(folder, `.${what}-${ownMark()}${randomUUID().slice(0, 4)}`);
}

function isOwn(name: string): boolean {
  return HIDDEN.exec(name)?.[1] === ownMark();
}

async function isLongUntouched(target: string): Promise<boolean> {
  // The change time: a folder keeps its other times when it gets another name.
  const changedAt = await lstat(target).then(
    ({ ctimeMs }) => ctimeMs,
    () => Infinity,
  );
  return Date.now() - changedAt > OTHERS_TIME_MS;
}
