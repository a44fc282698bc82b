import { chmodSync, utimesSync, type Stats } from 'node:fs';

const OWNER_WRITES = 0o200;

/** Another launcher may have write-protected its mods, and some games crash with such files. */
export function makeWritable(file: string, { mode }: Stats): void {
  if (mode & OWNER_WRITES) return;
  try {
    chmodSync(file, mode | OWNER_WRITES);
  } catch {
    // Some drives can't change permissions. The content was copied all the same.
  }
}

export function setDate(file: string, { atimeMs, mtimeMs }: Stats): void {
  try {
    utimesSync(file, atimeMs / 1000, mtimeMs / 1000);
  } catch {
    // Some drives can't change dates. The content was copied all the same.
  }
}
