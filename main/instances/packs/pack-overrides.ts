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
  folder: string,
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
  const places = new Map(
    Array.from(winners, ([filePath, entry]) => [
      entry,
      instance.isPlayers(filePath)
        ? undefined
        : instance.placeOf(packFileState(filePath, { enabled: true })),
    ]),
  );
  await extractZip(packFile, folder, (entry) => places.get(entry));
  return [...winners.keys()];
}
