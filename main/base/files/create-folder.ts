import { mkdir } from 'node:fs/promises';

/** Returns a function that makes folders with their parents, and skips those it already made. */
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
