/** By instance: settles when the task that was queued last has ended. */
const ends = new Map<string, Promise<unknown>>();

/**
 * For whoever reads or writes the folder of an instance for longer than a moment: until the task has
 * ended, nobody deletes the folder, and neither a restart nor a player who quits breaks it off. It
 * runs after all that were asked for earlier, however they ended. A task that needs two instances
 * names both at once; asking for a lock within a lock may wait for ever.
 */
export async function withInstanceLock<T>(
  instances: string | readonly string[],
  task: () => T | Promise<T>,
): Promise<T> {
  const ids = [instances].flat();
  const result = Promise.all(ids.map((id) => ends.get(id))).then(() => task());
  const end = result.catch(() => {});
  for (const id of ids) ends.set(id, end);
  try {
    return await result;
  } finally {
    for (const id of ids) if (ends.get(id) === end) ends.delete(id);
  }
}

export function isAnyInstanceLocked(): boolean {
  return ends.size > 0;
}
