import path from 'node:path';
import { renameFileSync } from './held-files.ts';

/** Where a file that can't be read is moved before another one replaces it. */
export function damagedPath(file: string): string {
  return `${file}.damaged`;
}

/**
 * Renames a file that can't be read before a new one replaces it, so that its content can still be
 * rescued by hand. Returns the new name.
 */
export function keepDamaged(file: string): string {
  const kept = damagedPath(file);
  renameFileSync(file, kept);
  return path.basename(kept);
}
