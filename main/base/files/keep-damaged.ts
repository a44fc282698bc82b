import path from 'node:path';
import { renameFileSync } from './held-files.ts';

/** Where a file that can't be read is moved before another one replaces it. */
export function damagedPath(file: string): string {
  return `${file}.damaged`;
}

/**
 * Gives a file that can't be read another name before it is replaced: somebody may still rescue by
 * hand what it holds. Returns the new name.
 */
export function keepDamaged(file: string): string {
  const kept = damagedPath(file);
  renameFileSync(file, kept);
  return path.basename(kept);
}
