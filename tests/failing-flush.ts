import { open } from 'node:fs/promises';
import { vi } from 'vitest';

/**
 * Lets one flush of an open file fail with this code during `run`: the first one, or the one after
 * some `earlier` ones. Returns how `run` fails.
 */
export async function whenFlushFails(
  code: string,
  run: () => Promise<unknown>,
  { earlier = 0 } = {},
) {
  await using file = await open(import.meta.filename);
  const handles = Object.getPrototypeOf(file) as typeof file;
  const refusal = Object.assign(new Error(code), { code });
  const { sync } = handles;
  let before = earlier;
  const flush = vi.spyOn(handles, 'sync').mockImplementation(function (this: typeof file) {
    return before-- === 0 ? Promise.reject(refusal) : sync.call(this);
  });
  try {
    await run();
    return undefined;
  } catch (error) {
    return error;
  } finally {
    flush.mockRestore();
  }
}
