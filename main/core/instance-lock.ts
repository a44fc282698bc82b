import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { realPlace } from '../base/files/real-place.ts';
import { pathKey } from '../base/files/safe-paths.ts';
import { INSTANCES_DIR } from './paths.ts';

type Part = 'arrivals' | 'content' | 'worlds';

export type Lock = <T>(
  instances: string | readonly string[],
  task: () => T | Promise<T>,
) => Promise<T>;

/**
 * For each lock, which is a part of an instance or a folder that holds worlds: a promise that settles
 * when the task that was queued last has ended.
 */
const ends = new Map<string, Promise<unknown>>();

/**
 * The usual mutex, for whoever reads or writes the folder of an instance for longer than a moment:
 * until the task has ended, nobody deletes the folder, and neither a restart nor a player who quits
 * breaks the task off. It begins when all earlier tasks have ended, even if one failed. A task that
 * needs two instances names both at once: one that asks for a further lock may wait for ever, unless
 * it holds nothing but `withArrivalsLock`.
 */
export const withFilesLock = lockFor('content', 'worlds');

/** For mods, packs and the manifest alone: a large world may be copied meanwhile. */
export const withContentLock = lockFor('content');

/**
 * For bringing worlds in and out. Whoever deletes one needs the usual lock. Instances wait for
 * each other where links make them share worlds.
 */
export const withWorldsLock = lockFor('worlds');

/**
 * For an installation of content as a whole. While it downloads, files can be changed: it takes one of
 * the locks above only for what it changes itself.
 */
export const withArrivalsLock = lockFor('arrivals');

/** The usual lock, but only once no content is being installed any more, however long that takes. */
export const withInstanceLock: Lock = (instances, task) =>
  withArrivalsLock(instances, () => withFilesLock(instances, task));

/** For a move of the whole data folder, while nobody else can ask for an instance. */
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
    // A drive may take its time to say where the worlds are. Tasks keep their order meanwhile.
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

/** Links to "saves", or to single worlds, lead several instances to the same folder. */
async function worldFoldersOf(id: string): Promise<string[]> {
  const saves = path.join(INSTANCES_DIR, id, 'saves');
  const entries = await readdir(saves, { withFileTypes: true }).catch(() => []);
  const links = entries.filter((entry) => entry.isSymbolicLink());
  const worlds = await Promise.all(links.map(({ name }) => realPlace(path.join(saves, name))));
  return [await realPlace(saves), ...worlds.map((world) => path.dirname(world))].map(pathKey);
}
