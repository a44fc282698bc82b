import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { copyTrees, measureTrees } from '../../base/files/copy-trees.ts';
import { ensureFreeSpace, ensureWritableFolder } from '../../base/files/disk-space.ts';
import { flushFolder } from '../../base/files/flush.ts';
import { removeAll, renameFile } from '../../base/files/held-files.ts';
import { isSameFilesystem } from '../../base/files/move.ts';
import { entryExists, isSameFile } from '../../base/files/status.ts';
import {
  clearHiddenLeftovers,
  hideForDeletion,
  removeIfPossible,
} from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import { holdsInstances, inOrderOfArrival } from './data-folder.ts';
import { mendLinks, type LinkMove } from './moved-links.ts';

const log = createLogger('DataDir');

/** The folder in the target that gets all copies first. Then they are moved to their places. */
const ARRIVALS = '.arriving';

/** `target`, which `LinkMove` declares, must be an existing folder. */
export interface DataMove extends LinkMove {
  onProgress: (percent: number) => void;
  /** Records that all is in its place. If that fails, so does the move. */
  noteArrival: () => Promise<void>;
}

/**
 * Brings the data to another folder; when that fails, both folders are as they were. On another drive
 * these are copies, with their links mended: the source stays whole until `leaveSource` is called. On
 * the same drive, call `mendLinks` afterwards.
 */
export async function moveDataDirEntries(move: DataMove): Promise<void> {
  const { source, target, isMoved, onProgress, noteArrival } = move;
  ensureWritableFolder(target);
  const names = inOrderOfArrival((await readdir(source)).filter(isMoved));
  if (await isSameFilesystem(source, target)) {
    await takePlaces(names, source, target, noteArrival);
  } else {
    const arrivals = path.join(target, ARRIVALS);
    try {
      // If a power cut broke off an earlier move, its copies may still be here.
      await removeAll(arrivals);
      await copyAll(names, move, arrivals);
      // Not later: if the new drive drops out just after the arrival, the source stays for a while, and
      // the player must not save there through an old link.
      await mendLinks(arrivals, move);
      await flushFolder(arrivals);
      await takePlaces(names, arrivals, target, noteArrival);
    } finally {
      await removeIfPossible(arrivals);
    }
  }
  onProgress(100);
}

/**
 * Deletes what a move has left in the source. That is hidden first, so that nobody who opens the
 * source after a power cut finds half a library.
 */
export async function leaveSource({ source, target, isMoved }: LinkMove): Promise<void> {
  // The player may have put a link to the new folder in the old one's place.
  if (!(await entryExists(source)) || isSameFile(source, target)) return;
  for (const name of inOrderOfArrival((await readdir(source)).filter(isMoved)).toReversed()) {
    const place = path.join(source, name);
    // Windows can't rename a folder while a file in it is open, but the other files can go.
    await hideForDeletion(place).catch(() => removeIfPossible(place));
  }
  await clearHiddenLeftovers(source);
}

async function copyAll(names: string[], move: DataMove, arrivals: string): Promise<void> {
  const { source, target, onProgress } = move;
  await mkdir(arrivals);
  const trees = names.map((name) => ({
    source: path.join(source, name),
    destination: path.join(arrivals, name),
  }));
  // What isn't copied would be lost when the source is cleared.
  const total = await measureTrees(trees, { needsAll: true });
  await ensureFreeSpace(target, total.bytes);
  await copyTrees(trees, {
    // The count can exceed the total: on a drive without links, linked folders are copied too.
    onCount: (count) => onProgress(Math.min(100, Math.round((count * 100) / total.files))),
  });
}

/**
 * Moves entries to their places, and calls `note` when all are there. What stands there is set aside.
 * After a failure, also one of `note`, all is put back.
 */
async function takePlaces(
  names: string[],
  from: string,
  target: string,
  note: () => Promise<void>,
): Promise<void> {
  const aside = path.join(target, `replaced-${randomUUID().slice(0, 8)}`);
  const renamed: { before: string; after: string }[] = [];
  const rename = async (before: string, after: string): Promise<void> => {
    await renameFile(before, after);
    renamed.push({ before, after });
  };
  try {
    for (const name of names) {
      const place = path.join(target, name);
      if (await entryExists(place)) {
        await mkdir(aside, { recursive: true });
        await rename(place, path.join(aside, name));
      }
      await rename(path.join(from, name), place);
    }
    await note();
  } catch (error) {
    for (const { before, after } of renamed.toReversed()) {
      await renameFile(after, before).catch((failure: unknown) => {
        log.warn(`Failed to put back ${before}:`, errorMessage(failure));
      });
    }
    // `rmdir` fails, and keeps the folder, if something could not be put back.
    await rmdir(aside).catch(() => {});
    throw error;
  }
  await removeReplaced(aside);
}

/** Deletes what was set aside, except for instances: their worlds can't be downloaded again. */
async function removeReplaced(aside: string): Promise<void> {
  try {
    const hasInstances = await holdsInstances(aside);
    const names = (await entryExists(aside)) ? await readdir(aside) : [];
    const removed = names.filter((name) => !hasInstances || !name.startsWith('instances'));
    for (const name of removed) await removeIfPossible(path.join(aside, name));
    if (hasInstances) log.warn(`The target held other instances, which are now in ${aside}`);
    else if (names.length > 0) await rmdir(aside);
  } catch (error) {
    log.warn(`Failed to remove ${aside}:`, errorMessage(error));
  }
}
