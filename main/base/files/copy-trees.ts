import { startThread } from '../own-programs.ts';

/** A file, or a folder with all that it holds. */
export interface CopiedTree {
  source: string;
  /** Its parent folder must exist. */
  destination: string;
  /**
   * For a link from an archive: the path that it holds. Then a link is made, and no copy. `source`, to
   * which it leads, is copied only where the drive knows no links.
   */
  linkText?: string;
}

export interface CopyTreesOptions {
  /** Files with such names stay behind. */
  leaveOut?: RegExp;
  /**
   * Copies what a link leads to in place of the link, and lifts the write protection of files. Else links
   * stay links where they can, and files keep all rights.
   */
  followLinks?: boolean;
  /** Ends the copy after the file that is being written. What was copied stays. */
  signal?: AbortSignal;
  /** Called when a tree's turn has come. */
  onTree?: (tree: CopiedTree) => void;
  /** Called now and then with the number of files that were copied. */
  onCount?: (count: number) => void;
}

/** What the copying thread gets. */
export interface CopyWork {
  trees: readonly CopiedTree[];
  leaveOut: RegExp | undefined;
  followLinks: boolean;
  /** Its one number becomes 1 when the thread is to end. */
  isCancelled: Int32Array;
}

/** What the copying thread tells. */
export interface CopyMessage {
  index?: number;
  count?: number;
  failure?: { message: string; code?: string | undefined };
}

/**
 * Copies one tree after the other, with the dates of its files. What the destination already holds
 * stays as it is. After this has ended, well or not, nothing is written any more.
 */
export async function copyTrees(
  trees: readonly CopiedTree[],
  { leaveOut, followLinks = false, signal, onTree, onCount }: CopyTreesOptions = {},
): Promise<void> {
  signal?.throwIfAborted();
  if (trees.length === 0) return;
  const isCancelled = new Int32Array(new SharedArrayBuffer(4));
  const cancel = (): void => void Atomics.store(isCancelled, 0, 1);
  signal?.addEventListener('abort', cancel);
  let failure: CopyMessage['failure'];
  try {
    await new Promise<void>((resolve, reject) => {
      const work: CopyWork = { trees, leaveOut, followLinks, isCancelled };
      const worker = startThread('copy-worker', work);
      worker.on('message', (message: CopyMessage) => {
        if (message.index !== undefined) onTree?.(trees[message.index]!);
        if (message.count !== undefined) onCount?.(message.count);
        failure ??= message.failure;
      });
      worker.on('error', reject);
      worker.on('exit', () => resolve());
    });
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
  signal?.throwIfAborted();
  if (failure) throw Object.assign(new Error(failure.message), { code: failure.code });
}
