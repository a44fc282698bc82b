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

/** Exactly as `hiddenName` makes them: a player's own world may begin alike. */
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
 * complete does it get its place, under the name that is free then. Answers that place.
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
    // One level deeper, where the game finds no world either.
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
 * Deletes a folder as a whole, or leaves it as it is. Under another name first: Windows refuses that
 * when any file in it is open. One that is gone already is no failure.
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
    // Where the player finds what is left of it.
    await renameFile(hidden, target).catch(() => {});
    throw error;
  }
}

/** The first half of it, for callers that may still want the folder back. Answers the new place. */
export async function hideForDeletion(target: string): Promise<string> {
  const hidden = hiddenName(path.dirname(target), 'deleted');
  await renameFile(target, hidden);
  return hidden;
}

/** The second half, and for callers whose own failure matters more than what stays. */
export async function removeIfPossible(target: string): Promise<void> {
  await removeAll(target).catch((error: unknown) =>
    log.warn(`${target} stays for now:`, errorMessage(error)),
  );
}

/** What is being made or deleted, or what a program that was ended meanwhile has left of it. */
export function isHidden(name: string): boolean {
  return HIDDEN.test(name);
}

/**
 * To be called while this program adds or removes nothing there; once it was called, that may begin
 * again. What is being made by another path to the same folder stays in any case.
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
