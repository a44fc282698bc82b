/** By instance: settles when the task that was queued last has ended. */
const ends = new Map<string, Promise<unknown>>();

/**
 * Runs a change of an instance's content after all that were asked for earlier, however they ended.
 * A task must not ask for the lock of its own instance again: it would wait for itself.
 */
export async function withInstanceLock<T>(
  instanceId: string,
  task: () => T | Promise<T>,
): Promise<T> {
  const result = (ends.get(instanceId) ?? Promise.resolve()).then(task);
  const end = result.catch(() => {});
  ends.set(instanceId, end);
  try {
    return await result;
  } finally {
    if (ends.get(instanceId) === end) ends.delete(instanceId);
  }
}
