import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../base/clock.ts';
import { statusOf } from '../../base/files/status.ts';

/** Where the game saves worlds, and where mods write copies of them when the game ends. */
const FOLDERS = ['saves', 'backup', 'backups', 'simplebackups'];
const JUST_NOW_MS = 10_000;

/** Whether a world of an instance, or a copy of one, was written just now. */
export async function areWorldsBeingWritten(directory: string, clock: Clock): Promise<boolean> {
  for (const name of FOLDERS) {
    if (await isBeingWritten(path.join(directory, name), clock)) return true;
  }
  return false;
}

async function isBeingWritten(folder: string, clock: Clock, level = 0): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const statuses = await Promise.all(entries.map(({ name }) => statusOf(path.join(folder, name))));
  // Files dated far in the future aren't new: an unpacked world may have some.
  const isNew = (time: number): boolean => Math.abs(clock.now() - time) < JUST_NOW_MS;
  if (statuses.some((status) => status && isNew(status.mtimeMs))) return true;
  for (const [at, entry] of entries.entries()) {
    // Links are followed only at the top, where they lead to worlds: below, they may form circles.
    const isFolder = entry.isDirectory() || (level === 0 && statuses[at]?.isDirectory());
    if (isFolder && (await isBeingWritten(path.join(folder, entry.name), clock, level + 1))) {
      return true;
    }
  }
  return false;
}
