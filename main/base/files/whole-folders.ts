import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { removeAll, renameFile } from './held-files.ts';

const log = createLogger('Files');

const HIDDEN = /^\.(?:unfinished|deleted)-/;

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

/** The first half of it, for those who may still want it back. Answers the new place. */
export async function hideForDeletion(target: string): Promise<string> {
  const hidden = hiddenName(path.dirname(target), 'deleted');
  await renameFile(target, hidden);
  return hidden;
}

/** The second, and for others whose own failure matters more. */
export async function removeIfPossible(target: string): Promise<void> {
  await removeAll(target).catch((error: unknown) =>
    log.warn(`${target} stays for now:`, errorMessage(error)),
  );
}

/** Of a program that was ended meanwhile. */
export function isHiddenLeftover(name: string): boolean {
  return HIDDEN.test(name);
}

/**
 * To be called while nobody adds or removes anything there; once it was called, everybody may. Of a
 * folder that has another path too, not everybody knows: what is being made stays in any case.
 */
export async function clearHiddenLeftovers(folder: string): Promise<void> {
  const names = readdirSync(folder).filter(
    (name) => isHiddenLeftover(name) && !beingMade.has(name),
  );
  for (const name of names) await removeIfPossible(path.join(folder, name));
}

function hiddenName(folder: string, what: 'unfinished' | 'deleted'): string {
  return path.join(folder, `.${what}-${randomUUID().slice(0, 8)}`);
}
