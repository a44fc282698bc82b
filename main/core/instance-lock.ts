type Part = 'arrivals' | 'content' | 'worlds';

export type Lock = <T>(
  instances: string | readonly string[],
  task: () => T | Promise<T>,
) => Promise<T>;

/** By part and instance: settles when the task that was queued last has ended. */
const ends = new Map<string, Promise<unknown>>();

/**
 * For whoever reads or writes the folder of an instance for longer than a moment: until the task has
 * ended, nobody deletes the folder, and neither a restart nor a player who quits breaks it off. It
 * runs after all that were asked for earlier, however they ended. A task that needs two instances
 * names both at once; asking for a lock within a lock may wait for ever, but for `withArrivalsLock`.
 */
export const withInstanceLock: Lock = (instances, task) =>
  withArrivalsLock(instances, () => withFilesLock(instances, task));

/**
 * For an installation of content as a whole. While it downloads, mods and worlds can be changed: it
 * takes one of the next locks only for what it changes itself.
 */
export const withArrivalsLock = lockFor('arrivals');

/** The same as for the instance, for whoever holds the lock of arrivals. */
export const withFilesLock = lockFor('content', 'worlds');

/** The same for mods, packs and the manifest alone: a large world may be copied meanwhile. */
export const withContentLock = lockFor('content');

/** The same for bringing worlds in and out. Whoever deletes one needs the whole instance. */
export const withWorldsLock = lockFor('worlds');

export function isAnyInstanceLocked(): boolean {
  return ends.size > 0;
}

function lockFor(...parts: Part[]): Lock {
  return async (instances, task) => {
    const keys = [instances].flat().flatMap((id) => parts.map((part) => `${part}/${id}`));
    const result = Promise.all(keys.map((key) => ends.get(key))).then(() => task());
    const end = result.catch(() => {});
    for (const key of keys) ends.set(key, end);
    try {
      return await result;
    } finally {
      for (const key of keys) if (ends.get(key) === end) ends.delete(key);
    }
  };
}
