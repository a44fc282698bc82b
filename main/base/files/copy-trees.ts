import { startThread } from '../own-programs.ts';

/** A file, or a folder with all that it holds. */
export interface CopiedTree {
  source: string;
  /** Its parent folder must exist. */
  destination: string;
  /**
   * If given, a link that holds this path is made at the destination. `source` must then be the
   * link's target: it is copied only if no link can be made.
   */
  linkText?: string;
}

export interface CopyTreesOptions {
  /** Files whose names match aren't copied. */
  leaveOut?: RegExp;
  /**
   * Copies the targets of links in place of the links, and makes write-protected files writable. If
   * false, links are copied as links where the drive allows it, and files keep their permissions.
   */
  followLinks?: boolean;
  /**
   * Fails at a file whose name isn't valid text, as old archives on Linux have them. Node.js lists such
   * a file but can't open it, so it is otherwise left out.
   */
  needsAll?: boolean;
  /** Ends the copy after the file that is being written. What was copied stays. */
  signal?: AbortSignal;
  /** Called when a tree's turn has come. */
  onTree?: (tree: CopiedTree) => void;
  /** Called now and then with the number of files that were copied. */
  onCount?: (count: number) => void;
}

export interface TreesSize {
  /** Links count, too. */
  files: number;
  bytes: number;
}

/** What the copying thread is to do. */
export interface CopyWork {
  trees: readonly CopiedTree[];
  /** Adds up what would be copied, and writes nothing. */
  isMeasuring: boolean;
  leaveOut: RegExp | undefined;
  followLinks: boolean;
  needsAll: boolean;
  /** Its one number becomes 1 when the thread is to end. */
  isCancelled: Int32Array;
}

/** What the copying thread reports. */
export interface CopyMessage {
  index?: number;
  count?: number;
  size?: TreesSize;
  failure?: { message: string; code?: string | undefined };
}

/**
 * Copies one tree after the other, with the dates of its files. What the destination already holds
 * stays as it is. After this has ended, well or not, nothing is written any more.
 */
export async function copyTrees(
  trees: readonly CopiedTree[],
  options: CopyTreesOptions = {},
): Promise<void> {
  await runThread({ trees, isMeasuring: false }, options);
}

/** Adds up what `copyTrees` would copy with the same options. */
export function measureTrees(
  trees: readonly CopiedTree[],
  options: Pick<CopyTreesOptions, 'leaveOut' | 'followLinks' | 'needsAll' | 'signal'> = {},
): Promise<TreesSize> {
  return runThread({ trees, isMeasuring: true }, options);
}

async function runThread(
  { trees, isMeasuring }: Pick<CopyWork, 'trees' | 'isMeasuring'>,
  { leaveOut, followLinks = false, needsAll = false, signal, onTree, onCount }: CopyTreesOptions,
): Promise<TreesSize> {
  signal?.throwIfAborted();
  let size: TreesSize = { files: 0, bytes: 0 };
  if (trees.length === 0) return size;
  const isCancelled = new Int32Array(new SharedArrayBuffer(4));
  const cancel = (): void => void Atomics.store(isCancelled, 0, 1);
  signal?.addEventListener('abort', cancel);
  let failure: CopyMessage['failure'];
  try {
    await new Promise<void>((resolve, reject) => {
      const work: CopyWork = { trees, isMeasuring, leaveOut, followLinks, needsAll, isCancelled };
      const worker = startThread('copy-worker', work);
      worker.on('message', (message: CopyMessage) => {
        if (message.index !== undefined) onTree?.(trees[message.index]!);
        if (message.count !== undefined) onCount?.(message.count);
        size = message.size ?? size;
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
  return size;
}
