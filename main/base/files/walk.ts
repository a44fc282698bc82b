import { stat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../errors.ts';
import { entriesBelow, entriesOf, placeOf } from './folder-entries.ts';

export interface WalkOptions {
  /** How many levels of folders below the root are searched. */
  maxDepth?: number;
  /** The walk stops after this many files and folders. */
  maxEntries?: number;
  skipDotDirs?: boolean;
  onWarn?: (message: string, error?: unknown) => void;
}

/**
 * The files below a folder as relative paths with "/", within bounds that keep a huge tree from
 * stalling the caller. What can't be read is reported and left out.
 */
export async function walkDirectory(root: string, options: WalkOptions = {}): Promise<string[]> {
  const { maxDepth = 3, maxEntries = 20_000, skipDotDirs = true, onWarn = () => {} } = options;
  const files: string[] = [];
  const folders = [{ relative: '', depth: 0 }];
  let seen = 0;
  for (let next = folders.pop(); next; next = folders.pop()) {
    const folder = path.join(root, next.relative);
    const entries = await entriesOf(folder).catch((error: unknown) => {
      onWarn(`Failed to read ${folder}:`, error);
      return [];
    });
    for (const entry of entries) {
      if (++seen > maxEntries) {
        onWarn(`Stopped walking ${root} after ${maxEntries} entries`);
        return files;
      }
      const relative = next.relative ? `${next.relative}/${entry.name}` : entry.name;
      if (entry.isDirectory()) {
        const isSkipped = skipDotDirs && entry.name.startsWith('.');
        if (next.depth < maxDepth && !isSkipped) folders.push({ relative, depth: next.depth + 1 });
      } else if (entry.isFile() || (entry.isSymbolicLink() && (await isFile(root, relative)))) {
        files.push(relative);
      }
    }
  }
  return files;
}

/** Every regular file below a folder, relative with "/"; none when the folder is missing. */
export async function listFilesRecursive(folder: string): Promise<string[]> {
  const files: string[] = [];
  try {
    for await (const entry of entriesBelow(folder)) {
      if (!entry.isFile()) continue;
      files.push(path.relative(folder, placeOf(entry)).replaceAll(path.sep, '/'));
    }
    return files;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

async function isFile(root: string, relative: string): Promise<boolean> {
  try {
    return (await stat(path.join(root, relative))).isFile();
  } catch {
    // The link leads nowhere.
    return false;
  }
}
