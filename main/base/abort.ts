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
