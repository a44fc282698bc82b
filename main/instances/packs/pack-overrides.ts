import { setImmediate as nextTurn } from 'node:timers/promises';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { toForwardSlashes } from '../../base/files/safe-paths.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { listZipEntries, sha1ZipEntry } from '../../base/files/zip-read.ts';
import { packFileState } from '../../content/packs/pack-document.ts';
import type { Modpack } from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';

/** A file in a pack's archive that is copied into the instance. */
export interface Override {
  /** As the pack has it, relative to the instance folder. */
  filePath: string;
  /** Differs from `filePath` if the player has turned the file on or off in the instance. */
  place: string;
  /** Whether the instance had no file there. */
  isNew: boolean;
}

/**
 * Unpacks the archive's files for the instance into `folder`, which has the instance's layout.
 * Returns all that belong to the pack, including existing settings that aren't replaced.
 */
export async function unpackOverrides(
  packFile: string,
  { overrideFolders }: Modpack,
  instance: PackedInstance,
  { folder, isRepair, signal }: { folder: string; isRepair: boolean; signal: AbortSignal },
): Promise<Override[]> {
  const entries = await listZipEntries(packFile);
  /** The archive's entry for each path in the instance. Later folders win. */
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
    // A pack may hold both "a.jar" and "a.jar.disabled": then each keeps its place.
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
    // After an interrupted installation, the manifest may count a file of the pack as the player's.
    const isOwn =
      !instance.isPlayersContent(filePath) ||
      instance.isFound(filePath, { sha1: await sha1ZipEntry(packFile, entry) });
    if (isOwn) own.push({ filePath, place, isNew: !instance.find(place) });
    // There may be thousands of files on a slow disk: other work must get its turn in between.
    await nextTurn();
  }
  await extractZip(packFile, folder, (entry) => places.get(entry), signal);
  return own;
}
