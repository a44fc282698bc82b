import { createLimiter } from '../../base/limiter.ts';
import { factsOf } from './file-facts.ts';
import type { DownloadTask } from './task.ts';

const QUERIES_AT_ONCE = 64;

/** Those that aren't there, or not with the size that is known of them. Reads none of them. */
export async function missingFiles(
  files: readonly Pick<DownloadTask, 'path' | 'size'>[],
): Promise<string[]> {
  const limit = createLimiter(QUERIES_AT_ONCE);
  const found = await Promise.all(files.map(({ path }) => limit(() => factsOf(path))));
  const isThere = (size: number, facts: (typeof found)[number]): boolean =>
    facts !== undefined && (size === 0 || facts.size === size);
  return files.filter(({ size }, i) => !isThere(size, found[i])).map(({ path }) => path);
}
