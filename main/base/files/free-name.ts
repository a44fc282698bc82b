import { existsSync } from 'node:fs';
import path from 'node:path';

const LAST_COPY = 999;

/**
 * The name itself if it is free in the folder, else the first free one of those that `numbered` makes.
 * Undefined when all are taken.
 */
export function findFreeName(
  folder: string,
  name: string,
  numbered: (copy: number) => string,
  { first }: { first: number } = { first: 2 },
): string | undefined {
  const isFree = (candidate: string): boolean => !existsSync(path.join(folder, candidate));
  if (isFree(name)) return name;
  for (let copy = first; copy <= LAST_COPY; copy++) {
    const candidate = numbered(copy);
    if (isFree(candidate)) return candidate;
  }
  return undefined;
}
