import { LATEST_RELEASE_ID } from '../../../bridge/default-instances.ts';
import type { QuickplayEntry } from '../../../bridge/records/quickplay.ts';

/** How many entries the bar has room for. */
const MAX_SHOWN = 8;

export function quickplayEntryKey({ type, id, javaInstance }: QuickplayEntry): string {
  return `${type}:${id}:${javaInstance?.configId ?? 'default'}`;
}

/** An entry that names no instance is played in the latest release. */
export function instanceIdOf({ javaInstance }: QuickplayEntry): string {
  return javaInstance?.configId ?? LATEST_RELEASE_ID;
}

/**
 * What the bar calls an entry: its name. If others share that, as all servers without a name of their
 * own do, it is the address or the world's folder. A realm keeps its name, since its id is a mere number,
 * and so does a world if the others are in other instances: the tile names the instance, too.
 */
export function titleOf(entry: QuickplayEntry, entries: readonly QuickplayEntry[]): string {
  const { id, name, type } = entry;
  if (type === 'realms') return name;
  const isShared = entries.some(
    (other) =>
      other.name === name &&
      other.id !== id &&
      (type === 'multiplayer' || instanceIdOf(other) === instanceIdOf(entry)),
  );
  return isShared ? id : name;
}

/** Returns all pinned entries, and as many recent ones as the bar still has room for. */
export function shownEntries(entries: readonly QuickplayEntry[]): {
  pinned: QuickplayEntry[];
  recent: QuickplayEntry[];
} {
  const pinned = entries.filter((entry) => entry.pinned);
  const recent = entries.filter((entry) => !entry.pinned);
  return { pinned, recent: recent.slice(0, Math.max(0, MAX_SHOWN - pinned.length)) };
}
