import type { ImportFolder } from '../../../bridge/records/instance-files.ts';
import { api } from '../../base/api.ts';
import { fileNameOf } from '../imports/file-import.svelte.ts';
import type { ImportFileRef } from './add-to-instance-store.svelte.ts';

export interface DroppedFiles {
  /** The paths of the first modpack and the first OptiFine installer among the files. */
  modpack?: string;
  optifine?: string;
  /** Mods, resource packs and shader packs, to be copied into an instance. */
  additions: ImportFileRef[];
  /** The names of folders, and of ZIP archives that the game would not load as they are. */
  refused: string[];
}

/** Leaves out files of unknown types, and files that have no path on the disk. */
export async function sortDroppedFiles(files: readonly File[]): Promise<DroppedFiles> {
  const sorted: DroppedFiles = { additions: [], refused: [] };
  for (const file of files) {
    const path = await api.utils.getPathForFile(file);
    const name = fileNameOf(path);
    switch (/.\.([a-z]\w*)$/.exec(name.toLowerCase())?.[1]) {
      case 'jar':
        // This is quick for most mods: only files with "optifine" in their name are opened.
        if (!sorted.optifine && (await isOptifineInstaller(path))) sorted.optifine = path;
        else sorted.additions.push({ path, subdir: 'mods' });
        break;
      case 'mrpack':
      case 'tarnpack':
        sorted.modpack ??= path;
        break;
      case 'zip':
        if (await isModpack(path)) sorted.modpack ??= path;
        else {
          const subdir = await folderForZip(path);
          if (subdir) sorted.additions.push({ path, subdir });
          else sorted.refused.push(name);
        }
        break;
      case undefined:
        // A folder, such as "World 1.21" or ".minecraft".
        if (name) sorted.refused.push(name);
        break;
    }
  }
  return sorted;
}

async function isOptifineInstaller(path: string): Promise<boolean> {
  if (!fileNameOf(path).toLowerCase().includes('optifine')) return false;
  try {
    return (await api.installation.previewOptifineFile(path)).recognized;
  } catch (error) {
    console.warn('A dropped file is taken for a mod:', error);
    return false;
  }
}

async function isModpack(path: string): Promise<boolean> {
  try {
    return (await api.installation.previewModpackFile(path)) !== null;
  } catch (error) {
    console.warn('A dropped file is taken for no modpack:', error);
    return false;
  }
}

async function folderForZip(path: string): Promise<ImportFolder | null> {
  try {
    return await api.instances.folderForZip(path);
  } catch (error) {
    console.warn('A dropped file is taken for a resource pack:', error);
    return 'resourcepacks';
  }
}
