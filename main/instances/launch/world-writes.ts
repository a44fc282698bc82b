import path from 'node:path';
import type { Clock } from '../../base/clock.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { statusOf } from '../../base/files/status.ts';

/** Where the game saves worlds, and where mods write copies of them when the game ends. */
const FOLDERS = ['saves', 'backup', 'backups', 'simplebackups'];
/** Files dated further in the future aren't new: an unpacked world may have some. */
const LARGEST_DRIFT_MS = 10_000;

/** Whether a world of an instance, or a copy of one, was written after the time `since`. */
export async function areWorldsBeingWritten(
  directory: string,
  since: number,
  clock: Clock,
): Promise<boolean> {
  const isNew = (time: number): boolean => time > since && time < clock.now() + LARGEST_DRIFT_MS;
  for (const name of FOLDERS) {
    if (await isBeingWritten(path.join(directory, name), isNew)) return true;
  }
  return false;
}

async function isBeingWritten(
  folder: string,
  isNew: (time: number) => boolean,
  level = 0,
): Promise<boolean> {
  const entries = await entriesOf(folder).catch(() => []);
  const statuses = await Promise.all(entries.map(({ name }) => statusOf(path.join(folder, name))));
  if (statuses.some((status) => status && isNew(status.mtimeMs))) return true;
  for (const [at, entry] of entries.entries()) {
    // Links are followed only at the top, where they lead to worlds: below, they may form circles.
    const isFolder = entry.isDirectory() || (level === 0 && statuses[at]?.isDirectory());
    if (isFolder && (await isBeingWritten(path.join(folder, entry.name), isNew, level + 1))) {
      return true;
    }
  }
  return false;
}
