import { existsSync } from 'node:fs';
import { readdir, stat, unlink } from 'node:fs/promises';
import path from 'node:path';
import type { ContentItem } from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import { sha1File } from '../../base/files/hash.ts';
import { retryWhileHeld } from '../../base/files/held-files.ts';
import { pathKey, safeJoinInside } from '../../base/files/safe-paths.ts';
import { log } from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';

/**
 * Deletes what the pack's version before has put into an instance, unless the new one has it at the
 * same place. Nothing of the player's goes.
 */
export async function removeOldFiles(
  instance: PackedInstance,
  newPaths: readonly string[],
): Promise<void> {
  const { folder, packItems, oldOverrides } = instance;
  const kept = new Set(newPaths.map((filePath) => pathKey(path.join(folder, filePath))));
  const isOld = (file: string): boolean => {
    const relative = path.relative(folder, file).replaceAll(path.sep, '/');
    return !kept.has(pathKey(file)) && !instance.isPlayers(relative);
  };

  const moved: ContentItem[] = [];
  for (const item of packItems) {
    const file = placeIn(folder, item.filePath);
    if (!file) continue;
    if (!existsSync(file)) moved.push(item);
    else if (isOld(file)) await remove(file, 'stale modpack file');
  }
  for (const file of await findRenamed(moved, folder)) {
    if (isOld(file)) await remove(file, 'stale modpack file');
  }
  for (const filePath of oldOverrides) {
    const place = instance.find(filePath);
    const file = place && placeIn(folder, place);
    if (file && isOld(file)) await remove(file, 'old override');
  }
}

/** The player may have given a file another name. */
async function findRenamed(items: readonly ContentItem[], folder: string): Promise<string[]> {
  const found: string[] = [];
  const byFolder = Map.groupBy(items, ({ filePath }) => path.posix.dirname(filePath));
  for (const [relative, missing] of byFolder) {
    const parent = path.join(folder, relative);
    const sizes = new Set(missing.map(({ size }) => size));
    const hashes = new Set(missing.flatMap(({ fileHash }) => fileHash.sha1?.toLowerCase() ?? []));
    for (const entry of await readdir(parent, { withFileTypes: true }).catch(() => [])) {
      const file = path.join(parent, entry.name);
      if (!entry.isFile() || !sizes.has((await stat(file)).size)) continue;
      if (hashes.has(await sha1File(file))) found.push(file);
    }
  }
  return found;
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

/** Files only: a folder may hold what the player has built. */
async function remove(file: string, what: string): Promise<void> {
  try {
    await retryWhileHeld(() => unlink(file));
  } catch (error) {
    log.warn(`Failed to remove ${what} ${file}:`, errorMessage(error));
  }
}
