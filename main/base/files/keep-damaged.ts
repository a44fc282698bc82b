import path from 'node:path';
import { renameFileSync } from './held-files.ts';

/** Where a file that can't be read lies once another has taken its place. */
export function damagedPath(file: string): string {
  return `${file}.damaged`;
}

/**
 * Gives a file that can't be read another name before it is replaced: somebody may still rescue by
 * hand what it holds. Answers the new name.
 */
export function keepDamaged(file: string): string {
  const kept = damagedPath(file);
  renameFileSync(file, kept);
  return path.basename(kept);
}
