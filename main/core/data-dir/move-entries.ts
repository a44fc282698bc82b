import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { lstat, mkdir, readdir, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { copyTrees } from '../../base/files/copy-trees.ts';
import { ensureFreeSpace, ensureWritableFolder } from '../../base/files/disk-space.ts';
import { flushFolder, flushNames } from '../../base/files/flush.ts';
import { removeAll, renameFile } from '../../base/files/held-files.ts';
import { isSameFilesystem } from '../../base/files/move.ts';
import { createLogger } from '../../base/log.ts';
import { holdsData, holdsInstances } from './data-folder.ts';
import { mendLinks, type LinkMove } from './moved-links.ts';

const log = createLogger('DataDir');

/** The folder in the target that gets all copies first. Then they are moved to their places. */
const ARRIVALS = '.arriving';

/** `target`, which `LinkMove` declares, must be an existing folder. */
export interface DataMove extends LinkMove {
  onProgress: (percent: number) => void;
  /** An earlier run of the program copied everything, but ended before the move was complete. */
  hasArrived?: boolean;
  /** Records `hasArrived` for the next start, before anything is deleted from the source. */
  noteArrival: (hasArrived: boolean) => void;
}

/** Moves the data into another folder; when that fails, both folders are as they were. */
export async function moveDataDirEntries(move: DataMove): Promise<void> {
  const { source, target, isMoved, onProgress, hasArrived, noteArrival } = move;
  ensureWritableFolder(target);
  const arrivals = path.join(target, ARRIVALS);
  if (hasArrived) {
    // All data was copied to the target. If nothing is there now, its drive must be missing.
    if (!existsSync(arrivals) && !holdsData(target)) throw new Error(`The data is gone: ${target}`);
  } else if (await isSameFilesystem(source, target)) {
    await takePlaces((await readdir(source)).filter(isMoved), source, target);
    await mendLinks(target, move);
    onProgress(100);
    return;
  }

  try {
    if (!hasArrived) {
      // If a power cut broke off an earlier move, its copies may still be here.
      await removeAll(arrivals);
      await copyAll((await readdir(source)).filter(isMoved), move, arrivals);
      await mendLinks(arrivals, move);
      await flushFolder(arrivals);
      noteArrival(true);
    }
    if (existsSync(arrivals)) await takePlaces(await readdir(arrivals), arrivals, target);
    await flushNames(target);
  } catch (error) {
    if (!hasArrived) {
      noteArrival(false);
      await removeArrivals(arrivals);
    }
    throw error;
  }
  await removeArrivals(arrivals);
  onProgress(100);
  if (existsSync(source)) await removeEntries((await readdir(source)).filter(isMoved), source);
}

async function removeArrivals(arrivals: string): Promise<void> {
  await removeAll(arrivals).catch((error: unknown) => {
    log.warn(`Failed to remove ${arrivals}:`, errorMessage(error));
  });
}

async function copyAll(names: string[], move: DataMove, arrivals: string): Promise<void> {
  const { source, target, onProgress } = move;
  const total = { files: 0, bytes: 0 };
  for (const name of names) await measure(path.join(source, name), total);
  await ensureFreeSpace(target, total.bytes);
  await mkdir(arrivals);
  const trees = names.map((name) => ({
    source: path.join(source, name),
    destination: path.join(arrivals, name),
  }));
  await copyTrees(trees, {
    // The count can exceed the total: on a drive without links, linked folders are copied too.
    onCount: (count) => onProgress(Math.min(100, Math.round((count * 100) / total.files))),
  });
}

async function measure(entry: string, total: { files: number; bytes: number }): Promise<void> {
  const status = await lstat(entry);
  if (status.isDirectory()) {
    for (const name of await readdir(entry)) await measure(path.join(entry, name), total);
    return;
  }
  total.files++;
  if (status.isFile()) total.bytes += status.size;
}

/** Moves entries to their places. What stands there is set aside, and put back if a rename fails. */
async function takePlaces(names: string[], from: string, target: string): Promise<void> {
  const aside = path.join(target, `replaced-${randomUUID().slice(0, 8)}`);
  const renamed: { before: string; after: string }[] = [];
  const rename = async (before: string, after: string): Promise<void> => {
    await renameFile(before, after);
    renamed.push({ before, after });
  };
  try {
    for (const name of names) {
      const place = path.join(target, name);
      if (await isThere(place)) {
        await mkdir(aside, { recursive: true });
        await rename(place, path.join(aside, name));
      }
      await rename(path.join(from, name), place);
    }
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
    const names = (await isThere(aside)) ? await readdir(aside) : [];
    const removed = names.filter((name) => !hasInstances || !name.startsWith('instances'));
    await removeEntries(removed, aside);
    if (hasInstances) log.warn(`The target held other instances, which are now in ${aside}`);
    else if (names.length > 0) await rmdir(aside);
  } catch (error) {
    log.warn(`Failed to remove ${aside}:`, errorMessage(error));
  }
}

async function removeEntries(names: string[], folder: string): Promise<void> {
  for (const name of names) {
    await removeAll(path.join(folder, name)).catch((error: unknown) => {
      log.warn(`Failed to remove migrated source ${name}:`, errorMessage(error));
    });
  }
}

/** True also for a link that leads nowhere. */
async function isThere(target: string): Promise<boolean> {
  return (await lstat(target).catch(() => undefined)) !== undefined;
}
