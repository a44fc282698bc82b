import { pathWhen } from '../../../bridge/switched-off.ts';
import { toForwardSlashes } from '../../base/files/safe-paths.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { listZipEntries } from '../../base/files/zip-read.ts';
import { packFileState } from '../../content/packs/pack-document.ts';
import type { Modpack } from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';

/**
 * Unpacks what a pack holds itself into a folder that has the layout of the instance's. Answers the
 * paths of all that the pack holds, also of what the player's own takes the place of.
 */
export async function unpackOverrides(
  packFile: string,
  { overrideFolders }: Modpack,
  instance: PackedInstance,
  { folder, isRepair }: { folder: string; isRepair: boolean },
): Promise<string[]> {
  const entries = await listZipEntries(packFile);
  /** By path in the instance; later folders win. */
  const winners = new Map<string, string>();
  for (const overrides of overrideFolders) {
    const start = `${toForwardSlashes(overrides).replace(/\/+$/, '')}/`;
    for (const { fileName, isDirectory } of entries) {
      if (isDirectory || !fileName.startsWith(start)) continue;
      winners.set(fileName.slice(start.length), fileName);
    }
  }
  const placeOf = (filePath: string): string | undefined => {
    if (instance.isPlayers(filePath)) return undefined;
    if (isRepair && instance.hasSettings(filePath)) return undefined;
    const file = packFileState(filePath, { enabled: true });
    // Both forms in one pack are two files.
    const isTwin = winners.has(file.path) && winners.has(pathWhen(false, file.path));
    return isTwin ? filePath : instance.placeOf(file);
  };
  const places = new Map(Array.from(winners, ([filePath, entry]) => [entry, placeOf(filePath)]));
  await extractZip(packFile, folder, (entry) => places.get(entry));
  return [...winners.keys()];
}
