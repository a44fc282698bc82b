import { endedOrAborted } from '../../base/abort.ts';

/** Paths that are being written, each with the work on it. */
const busy = new Map<string, Promise<unknown>>();

/**
 * Lets only one piece of work at a time write to a path. The work is told when it had to wait:
 * the file may be there by now.
 */
export async function claimDestination<T>(
  path: string,
  signal: AbortSignal | undefined,
  work: (claim: { hadToWait: boolean }) => Promise<T>,
): Promise<T> {
  let hadToWait = false;
  for (let other = busy.get(path); other; other = busy.get(path)) {
    await endedOrAborted(other, signal);
    signal?.throwIfAborted();
    hadToWait = true;
  }
  const working = work({ hadToWait });
  busy.set(path, working);
  try {
    return await working;
  } finally {
    busy.delete(path);
  }
}
