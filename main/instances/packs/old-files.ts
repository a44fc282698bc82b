import { existsSync } from 'node:fs';
import { unlink } from 'node:fs/promises';
import path from 'node:path';
import type { ContentItem } from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import { retryWhileHeld } from '../../base/files/held-files.ts';
import { pathKey, safeJoinInside } from '../../base/files/safe-paths.ts';
import { log } from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';

/** What couldn't be deleted of the pack's old version, such as mods that another program holds. */
export interface HeldFiles {
  items: ContentItem[];
  /** Files from the pack's archive. None of them is among `items`. */
  overrides: string[];
}

/**
 * Deletes the files of the pack's old version from an instance, unless the new version has them at
 * the same place. The player's own files stay.
 */
export async function removeOldFiles(
  instance: PackedInstance,
  newPaths: readonly string[],
): Promise<HeldFiles> {
  const { folder, packItems, oldOverrides } = instance;
  const kept = new Set(newPaths.map((filePath) => pathKey(path.join(folder, filePath))));
  const isOld = (file: string): boolean => {
    const relative = path.relative(folder, file).replaceAll(path.sep, '/');
    return !kept.has(pathKey(file)) && !instance.isPlayers(relative);
  };

  const held: HeldFiles = { items: [], overrides: [] };
  for (const item of packItems) {
    const file = placeIn(folder, item.filePath);
    if (!file || !existsSync(file) || !isOld(file)) continue;
    if (await remove(file, 'stale modpack file')) continue;
    held.items.push(item);
    kept.add(pathKey(file));
  }
  for (const filePath of oldOverrides) {
    const place = instance.find(filePath);
    const file = place && placeIn(folder, place);
    if (file && isOld(file) && !(await remove(file, 'old override'))) held.overrides.push(filePath);
  }
  return held;
}

/** Undefined for a path that leaves the instance. */
function placeIn(folder: string, filePath: string): string | undefined {
  try {
    return safeJoinInside(folder, filePath);
  } catch (error) {
    log.debug('Left alone:', errorMessage(error));
    return undefined;
  }
}

/**
 * Deletes a file but never a folder, which may hold the player's own files. Returns false if that
 * fails.
 */
async function remove(file: string, what: string): Promise<boolean> {
  try {
    await retryWhileHeld(() => unlink(file));
    return true;
  } catch (error) {
    log.warn(`Failed to remove ${what} ${file}:`, errorMessage(error));
    return false;
  }
}
