import path from 'node:path';
import { entriesOf } from '../base/files/folder-entries.ts';
import { realPlace } from '../base/files/real-place.ts';
import { pathKey } from '../base/files/safe-paths.ts';
import { INSTANCES_DIR } from './paths.ts';

type Part = 'arrivals' | 'content' | 'worlds';

export type Lock = <T>(
  instances: string | readonly string[],
  task: () => T | Promise<T>,
) => Promise<T>;

/**
 * Each key names a part of an instance, or a folder that holds worlds. Its promise settles when the
 * last task that was queued for the key has ended.
 */
const ends = new Map<string, Promise<unknown>>();

/**
 * The usual mutex, for whoever reads or writes the folder of an instance for longer than a moment:
 * until the task has ended, nobody deletes the folder, and neither a restart nor a player who quits
 * breaks the task off. It begins when all earlier tasks have ended, even if one failed. A task that
 * needs two instances must name both in one call: a task that asks for another lock may wait for
 * ever. The one exception is `withArrivalsLock`: its tasks may ask for the other locks.
 */
export const withFilesLock = lockFor('content', 'worlds');

/** For mods, packs and the manifest alone: a large world may be copied meanwhile. */
export const withContentLock = lockFor('content');

/**
 * For worlds alone, such as copying them between instances. Deleting a world needs `withFilesLock`.
 * Instances that share worlds through links wait for each other.
 */
export const withWorldsLock = lockFor('worlds');

/**
 * Makes installations of content in one instance wait for each other. The instance's files aren't
 * locked: an installation takes one of the locks above only while it changes files.
 */
export const withArrivalsLock = lockFor('arrivals');

/** Like `withFilesLock`, but first waits for installations of content, however long they take. */
export const withInstanceLock: Lock = (instances, task) =>
  withArrivalsLock(instances, () => withFilesLock(instances, task));

/** Keeps the program running while `task` moves all instances, before anything else uses them. */
export function withEveryInstance<T>(task: () => Promise<T>): Promise<T> {
  return inTurn(['every instance'], task);
}

export function isAnyInstanceLocked(): boolean {
  return ends.size > 0;
}

function lockFor(...parts: Part[]): Lock {
  return async (instances, task) => {
    const ids = [instances].flat();
    const keys = ids.flatMap((id) => parts.map((part) => `${part}/${id}`));
    // Finding the worlds can take long on a slow drive. This first queue keeps the tasks in order.
    const before = keys.map((key) => `finding/${key}`);
    const { result } = await inTurn(before, async () => {
      const folders = parts.includes('worlds') ? await Promise.all(ids.map(worldFoldersOf)) : [];
      return { result: inTurn([...keys, ...folders.flat()], task) };
    });
    return result;
  };
}

/** Takes all keys at once, so that no two tasks can wait for each other. */
async function inTurn<T>(keys: string[], task: () => T | Promise<T>): Promise<T> {
  const result = Promise.all(keys.map((key) => ends.get(key))).then(() => task());
  const end = result.catch(() => {});
  for (const key of keys) ends.set(key, end);
  try {
    return await result;
  } finally {
    for (const key of keys) if (ends.get(key) === end) ends.delete(key);
  }
}

/** Returns the real folders that hold an instance's worlds: links can make instances share them. */
async function worldFoldersOf(id: string): Promise<string[]> {
  const saves = path.join(INSTANCES_DIR, id, 'saves');
  const entries = await entriesOf(saves).catch(() => []);
  const links = entries.filter((entry) => entry.isSymbolicLink());
  const worlds = await Promise.all(links.map(({ name }) => realPlace(path.join(saves, name))));
  return [await realPlace(saves), ...worlds.map((world) => path.dirname(world))].map(pathKey);
}
