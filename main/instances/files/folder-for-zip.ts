import type { ImportFolder } from '../../../bridge/records/instance-files.ts';
import { ZipArchive } from '../../base/files/zip-archive.ts';

/** The folder from which the game loads an archive. Null if none fits, as for a zipped world. */
export async function folderForZip(file: string): Promise<ImportFolder | null> {
  await using archive = await ZipArchive.open(file);
  const names = archive.entries.map(({ name }) => name.toLowerCase());
  const has = (pattern: RegExp): boolean => names.some((name) => pattern.test(name));
  // Checked first: a mod may hold textures too, and would count as a resource pack.
  if (has(/\.class$/)) return 'mods';
  const isPack = names.includes('pack.mcmeta');
  const hasAssets = has(/^assets\//);
  if (isPack && hasAssets) return 'resourcepacks';
  if (has(/^(?:[^/]+\/)?shaders\//)) return 'shaderpacks';
  return hasAssets || (isPack && !has(/^data\//)) ? 'resourcepacks' : null;
}
