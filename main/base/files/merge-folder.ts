import { statSync } from 'node:fs';
import { cp, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../errors.ts';
import { entriesOf } from './folder-entries.ts';
import { renameFile } from './held-files.ts';
import { renameReplacing } from './move.ts';

/**
 * Moves all that a folder holds to its place in another one. Files there are replaced, folders are
 * joined. A file never replaces a folder, nor a folder a file. Returns the paths not moved.
 */
export async function mergeFolder(source: string, target: string): Promise<string[]> {
  await mkdir(target, { recursive: true });
  const left: string[] = [];
  for (const entry of await entriesOf(source)) {
    const [from, to] = [path.join(source, entry.name), path.join(target, entry.name)];
    // Fails if the disk gives no answer: the player's worlds may be there.
    const present = statSync(to, { throwIfNoEntry: false });
    if (present && present.isDirectory() !== entry.isDirectory()) left.push(from);
    else if (present?.isDirectory()) left.push(...(await mergeFolder(from, to)));
    // Unlike `renameReplacing`, `renameFile` fails if worlds are there after all: their drive may have
    // been away for a moment.
    else await move(from, to, entry.isDirectory() ? renameFile : renameReplacing);
  }
  return left;
}

/** Renames a file or folder, or copies it if a link puts the target on another drive. */
async function move(from: string, to: string, rename: typeof renameFile): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    await cp(from, to, { recursive: true });
  }
}
