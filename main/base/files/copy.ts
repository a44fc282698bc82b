import { copyFile, lstat, readdir, readlink, rm, stat, symlink } from 'node:fs/promises';
import path from 'node:path';
import { createLimiter } from '../limiter.ts';
import { platformInfo } from '../platform-info.ts';
import { createFolderOnce } from './create-folder.ts';

/** One file or symbolic link that is to be copied. */
export interface MoveFileEntry {
  src: string;
  dest: string;
  /** 0 for a link. */
  size: number;
  linkTarget?: string;
}

const COPIES_AT_ONCE = 8;

/** Adds every file and link below `source` to the list, without following links. */
export async function collectMoveFiles(
  source: string,
  destination: string,
  list: MoveFileEntry[],
): Promise<void> {
  const status = await lstat(source);
  if (status.isSymbolicLink()) {
    list.push({ src: source, dest: destination, size: 0, linkTarget: await readlink(source) });
  } else if (status.isFile()) {
    list.push({ src: source, dest: destination, size: status.size });
  } else if (status.isDirectory()) {
    for (const name of await readdir(source)) {
      await collectMoveFiles(path.join(source, name), path.join(destination, name), list);
    }
  }
}

/**
 * Copies all entries, several at a time, and makes their folders. When one fails, what this call
 * began to write is removed and the first failure in list order is thrown.
 */
export async function copyEntries(
  entries: readonly MoveFileEntry[],
  onCopied: (count: number) => void = () => {},
): Promise<void> {
  const createFolder = createFolderOnce();
  const limit = createLimiter(COPIES_AT_ONCE);
  const begun: string[] = [];
  let count = 0;
  let hasFailed = false;
  const results = await Promise.allSettled(
    entries.map(({ src, dest, linkTarget }) =>
      limit(async () => {
        if (hasFailed) return;
        try {
          await createFolder(path.dirname(dest));
          begun.push(dest);
          if (linkTarget === undefined) await copyFile(src, dest);
          else await copyLinkEntry(src, dest, linkTarget);
        } catch (error) {
          hasFailed = true;
          throw error;
        }
        onCopied(++count);
      }),
    ),
  );
  const failure = results.find((result) => result.status === 'rejected');
  if (!failure) return;
  // The failure to copy is what counts; leftovers only take space.
  await Promise.allSettled(begun.map((dest) => rm(dest, { force: true })));
  throw failure.reason;
}

/**
 * Makes a link again with the same text. Windows lets users make junctions, which lead to
 * folders, but no other links; there the file is copied.
 */
async function copyLinkEntry(src: string, dest: string, linkTarget: string): Promise<void> {
  if (!platformInfo.isWindows) return symlink(linkTarget, dest);
  if ((await stat(src)).isDirectory()) return symlink(linkTarget, dest, 'junction');
  return copyFile(src, dest);
}
