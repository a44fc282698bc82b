import { setImmediate as nextTurn } from 'node:timers/promises';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { toForwardSlashes } from '../../base/files/safe-paths.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { listZipEntries, sha1ZipEntry } from '../../base/files/zip-read.ts';
import { packFileState } from '../../content/packs/pack-document.ts';
import type { Modpack } from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';

/** A file that a pack holds itself. */
export interface Override {
  /** As the pack has it, relative to the instance folder. */
  filePath: string;
  /** As the instance has it, where the player may have turned it on or off. */
  place: string;
  /** Whether the instance had none there. */
  isNew: boolean;
}

/**
 * Unpacks what a pack holds itself into a folder that has the layout of the instance's. Returns the
 * files that then belong to the pack, also those that stay as the player has set them.
 */
export async function unpackOverrides(
  packFile: string,
  { overrideFolders }: Modpack,
  instance: PackedInstance,
  { folder, isRepair, signal }: { folder: string; isRepair: boolean; signal: AbortSignal },
): Promise<Override[]> {
  const entries = await listZipEntries(packFile);
  /** By path in the instance; later folders win. */
  const winners = new Map<string, string>();
  for (const overrides of overrideFolders) {
    const start = `${toForwardSlashes(overrides).replace(/\/$/, '')}/`;
    for (const { fileName, isDirectory } of entries) {
      if (isDirectory || !fileName.startsWith(start)) continue;
      winners.set(fileName.slice(start.length), fileName);
    }
  }
  const placeOf = (filePath: string): string => {
    const file = packFileState(filePath, { enabled: true });
    // A pack that has a file both switched on and off has two files, and each keeps its place.
    const isTwin = winners.has(file.path) && winners.has(pathWhen(false, file.path));
    return isTwin ? filePath : instance.placeOf(file);
  };
  const places = new Map<string, string>();
  const own: Override[] = [];
  for (const [filePath, entry] of winners) {
    signal.throwIfAborted();
    const place = placeOf(filePath);
    const stays = instance.isPlayers(place) || (isRepair && instance.hasSettings(place));
    if (!stays) places.set(entry, place);
    // The very same file may be there because an installation broke off.
    const isOwn =
      !instance.isPlayersContent(filePath) ||
      instance.isFound(filePath, { sha1: await sha1ZipEntry(packFile, entry) });
    if (isOwn) own.push({ filePath, place, isNew: !instance.find(place) });
    // The disk may be slow, and the files thousands: others must get their turn.
    await nextTurn();
  }
  await extractZip(packFile, folder, (entry) => places.get(entry), signal);
  return own;
}
