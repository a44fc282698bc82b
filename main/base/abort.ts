/** Resolves when the work has ended, well or not, or when the signal tells to wait no longer. */
export function endedOrAborted(
  work: Promise<unknown>,
  signal: AbortSignal | undefined,
): Promise<void> {
  return new Promise((resolve) => {
    const end = (): void => {
      signal?.removeEventListener('abort', end);
      resolve();
    };
    if (signal?.aborted) end();
    signal?.addEventListener('abort', end);
    work.then(end, end);
  });
}

/** The work's result. Fails with the signal's reason if the signal comes first; the work then goes on. */
export async function unlessAborted<T>(
  work: Promise<T>,
  signal: AbortSignal | undefined,
): Promise<T> {
  await endedOrAborted(work, signal);
  signal?.throwIfAborted();
  return work;
}
