import { findFreeName } from '../../base/files/free-name.ts';
import { isReservedWindowsName } from '../../base/files/names.ts';

const LONGEST_NAME = 240;

/** Whether the name is empty or a path. A path could lead out of the folder "saves". */
export function isInvalidWorldFolderName(name: string): boolean {
  return typeof name !== 'string' || /^\.{0,2}$|[/\\\0]/.test(name);
}

/** A name that every system accepts; empty when nothing of it is left. */
export function sanitizeWorldFolderName(name: string): string {
  const clean = name
    // oxlint-disable-next-line no-control-regex -- they are what is taken out
    .replace(/[\u0000-\u001f<>:"/\\|?*]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, LONGEST_NAME)
    // Windows silently drops dots and spaces at the end, so the folder would get another name.
    .replace(/[. ]+$/, '');
  return isReservedWindowsName(clean) ? `_${clean}` : clean;
}

/** Returns the name, with a number added if it is taken. */
export function uniqueWorldFolderName(savesDir: string, name: string): string {
  return findFreeWorldName(savesDir, name) ?? `${name} (${Date.now()})`;
}

/** Returns the name, with a number added if it is taken. Fails when too many are taken. */
export function freeWorldFolderName(savesDir: string, name: string): string {
  const free = findFreeWorldName(savesDir, name);
  if (free === undefined) throw new Error(`Could not find a free world folder name for "${name}"`);
  return free;
}

function findFreeWorldName(savesDir: string, name: string): string | undefined {
  return findFreeName(savesDir, name, (copy) => `${name} (${copy})`);
}
