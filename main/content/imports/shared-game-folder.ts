import { mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import type { GameType } from '../../../bridge/game-types.ts';
import type { SharedGameDirAnalysis } from '../../../bridge/records/launcher-import.ts';
import { getDiskSpace } from '../../base/files/disk-space.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { isSameFilesystem } from '../../base/files/move.ts';
import { statusOf } from '../../base/files/status.ts';
import { createLogger } from '../../base/log.ts';
import { DATA_DIR } from '../../core/paths.ts';
import { isCopiedInstanceEntry } from './game-folder-copy.ts';

const log = createLogger('Instance/Import');

/** Each new analysis stops the running one, which then returns what it has found so far. */
let running: AbortController | undefined;

/** Measures what an import would copy from a game folder that several items share. */
export async function analyzeSharedGameDir(
  sharedGameDir: string,
  items: readonly { id: string; gameType: GameType }[],
): Promise<SharedGameDirAnalysis> {
  running?.abort();
  const ownRun = new AbortController();
  running = ownRun;
  const { signal } = ownRun;
  // If the folder can't be created, the free space is unknown.
  await mkdir(DATA_DIR, { recursive: true }).catch(() => {});
  const { freeBytes } = await getDiskSpace(DATA_DIR);

  const isWanted = (name: string): boolean =>
    items.some(({ gameType }) => isCopiedInstanceEntry(name, gameType));
  const categories: SharedGameDirAnalysis['categories'] = [];
  for (const name of (await readNames(sharedGameDir)).filter(isWanted)) {
    if (signal.aborted) break;
    const target = path.join(sharedGameDir, name);
    // Follows links, since an import copies the files that they lead to.
    const status = await statusOf(target);
    const bytes = status?.isDirectory() ? await folderSize(target, signal) : status?.size;
    if (bytes) categories.push({ name, bytes });
  }
  if (running === ownRun) running = undefined;

  const bytesOf = (gameType: GameType): number =>
    categories
      .filter(({ name }) => isCopiedInstanceEntry(name, gameType))
      .reduce((sum, { bytes }) => sum + bytes, 0);
  return {
    perItemBytes: Object.fromEntries(items.map(({ id, gameType }) => [id, bytesOf(gameType)])),
    categories: categories.sort((a, b) => b.bytes - a.bytes),
    freeBytes,
    canMove: await canMove(sharedGameDir),
  };
}

async function readNames(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    log.warn('Could not read shared game dir', error);
    return [];
  }
}

async function canMove(sharedGameDir: string): Promise<boolean> {
  try {
    return await isSameFilesystem(sharedGameDir, DATA_DIR);
  } catch (error) {
    log.debug(`Move probe failed for ${sharedGameDir}`, error);
    return false;
  }
}
