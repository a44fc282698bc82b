import { mkdir } from 'node:fs/promises';

/** Makes folders with their parents, each only once: for one piece of work, in which none is deleted. */
export function createFolderOnce(): (folder: string) => Promise<void> {
  const made = new Map<string, Promise<void>>();
  return (folder) => {
    let making = made.get(folder);
    if (!making) {
      making = mkdir(folder, { recursive: true }).then(() => {});
      made.set(folder, making);
    }
    return making;
  };
}
