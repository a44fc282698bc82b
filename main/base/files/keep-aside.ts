import path from 'node:path';
import { renameFileSync } from './held-files.ts';

/**
 * Gives a file that can't be read another name before it is replaced: somebody may still rescue by
 * hand what it holds. Answers the new name.
 */
export function keepAside(file: string): string {
  const kept = `${file}.unreadable-${Date.now()}`;
  renameFileSync(file, kept);
  return path.basename(kept);
}
