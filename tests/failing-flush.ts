import { open } from 'node:fs/promises';
import { vi } from 'vitest';

/** Lets the first flush of an open file fail with this code during `run`. Returns how `run` fails. */
export async function whenFlushFails(code: string, run: () => Promise<unknown>) {
  await using file = await open(import.meta.filename);
  const handles = Object.getPrototypeOf(file) as typeof file;
  const refusal = Object.assign(new Error(code), { code });
  const flush = vi.spyOn(handles, 'sync').mockRejectedValueOnce(refusal);
  try {
    await run();
    return undefined;
  } catch (error) {
    return error;
  } finally {
    flush.mockRestore();
  }
}
