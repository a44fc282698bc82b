import { findFreeName } from '../../base/files/free-name.ts';
import { isReservedWindowsName } from '../../base/files/names.ts';

const LONGEST_NAME = 240;

/** Whether a name from a page can't be that of a folder right below "saves". */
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
    // Windows drops them silently, and the folder would have another name than was asked for.
    .replace(/[. ]+$/, '');
  return isReservedWindowsName(clean) ? `_${clean}` : clean;
}

/** The name itself, or with a number that makes it free. */
export function uniqueWorldFolderName(savesDir: string, name: string): string {
  return findFreeWorldName(savesDir, name) ?? `${name} (${Date.now()})`;
}

/** The name itself, or with a number that makes it free. Fails when too many are taken. */
export function freeWorldFolderName(savesDir: string, name: string): string {
  const free = findFreeWorldName(savesDir, name);
  if (free === undefined) throw new Error(`Could not find a free world folder name for "${name}"`);
  return free;
}

function findFreeWorldName(savesDir: string, name: string): string | undefined {
  return findFreeName(savesDir, name, (copy) => `${name} (${copy})`);
}
