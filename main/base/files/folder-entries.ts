import { lstatSync, readdirSync, type Dirent, type Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../errors.ts';

export type FolderEntry = Pick<
  Dirent,
  'name' | 'parentPath' | 'isFile' | 'isDirectory' | 'isSymbolicLink'
>;

/**
 * `lstat` fails with these if an entry was deleted just now or its name isn't valid text, and for
 * links that Windows itself can't read, such as those made in its Linux.
 */
const STAYS_LINK = new Set(['ENOENT', 'EACCES', 'EPERM']);

/**
 * Lists a folder with the true kinds of its entries. On Windows, `readdir` takes files and folders for
 * links if OneDrive or another cloud's program keeps them in step, so `lstat` is asked about each link.
 * Fails if the disk gives no answer.
 */
export async function entriesOf(folder: string): Promise<FolderEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return Promise.all(entries.map((entry) => (entry.isSymbolicLink() ? lookAgain(entry) : entry)));
}

/** Like `entriesOf`, but blocks the thread. */
export function entriesAtOnce(folder: string): FolderEntry[] {
  return readdirSync(folder, { withFileTypes: true }).map((entry) => {
    if (!entry.isSymbolicLink()) return entry;
    const status = lstatSync(placeOf(entry), { throwIfNoEntry: false });
    return status ? withKindOf(status, entry) : entry;
  });
}

/** Goes through all that lies below a folder, at any depth. Links aren't followed. */
export async function* entriesBelow(folder: string): AsyncGenerator<FolderEntry> {
  const folders = [folder];
  for (const next of folders) {
    for (const entry of await entriesOf(next)) {
      if (entry.isDirectory()) folders.push(placeOf(entry));
      yield entry;
    }
  }
}

export function placeOf({ parentPath, name }: FolderEntry): string {
  return path.join(parentPath, name);
}

async function lookAgain(entry: Dirent): Promise<FolderEntry> {
  try {
    return withKindOf(await lstat(placeOf(entry)), entry);
  } catch (error) {
    if (STAYS_LINK.has(errorCode(error) ?? '')) return entry;
    throw error;
  }
}

function withKindOf(status: Stats, { name, parentPath }: Dirent): FolderEntry {
  return Object.assign(status, { name, parentPath });
}
