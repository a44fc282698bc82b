import fsPromises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { vi } from 'vitest';

/** Until `run` has ended, nothing can be deleted, as if another program held all files. */
export async function whileFilesAreHeld<T>(run: () => Promise<T>): Promise<T> {
  const rm = vi.spyOn(fsPromises, 'rm').mockRejectedValue(new Error('In use'));
  syncBuiltinESMExports();
  try {
    return await run();
  } finally {
    rm.mockRestore();
    syncBuiltinESMExports();
  }
}
