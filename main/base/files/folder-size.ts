import { lstat } from 'node:fs/promises';
import { errorCode, errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { entriesOf, placeOf, type FolderEntry } from './folder-entries.ts';

const log = createLogger('Files');

const QUERIES_AT_ONCE = 50;
/** Not logged: the folder was deleted meanwhile, or isn't ours to read. */
const EXPECTED = new Set(['ENOENT', 'EACCES', 'EPERM']);

/** Bytes of all regular files below a folder; an aborted walk returns what it has so far. */
export async function folderSize(folder: string, signal?: AbortSignal): Promise<number> {
  let bytes = 0;
  const folders = [folder];
  // In groups, since a query for each file at once would take a gigabyte in a large data folder.
  while (folders.length > 0) {
    const listed = await Promise.all(folders.splice(-QUERIES_AT_ONCE).map(listFolder));
    const files: string[] = [];
    for (const entry of listed.flat()) {
      const target = placeOf(entry);
      if (entry.isDirectory()) folders.push(target);
      else if (entry.isFile()) files.push(target);
    }
    while (files.length > 0) {
      if (signal?.aborted) return bytes;
      const sizes = await Promise.all(files.splice(-QUERIES_AT_ONCE).map(sizeOf));
      for (const size of sizes) bytes += size;
    }
  }
  return bytes;
}

async function listFolder(folder: string): Promise<FolderEntry[]> {
  try {
    return await entriesOf(folder);
  } catch (error) {
    if (!EXPECTED.has(errorCode(error) ?? '')) {
      log.debug(`readdir failed for ${folder}:`, errorMessage(error));
    }
    return [];
  }
}

async function sizeOf(file: string): Promise<number> {
  try {
    return (await lstat(file)).size;
  } catch {
    // Deleted meanwhile, or not ours to read.
    return 0;
  }
}
