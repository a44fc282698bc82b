import path from 'node:path';
import { isExecutable } from '../main/platform/browser/find.ts';

/** The file of a program that not every machine has. */
export function findOnPath(name: string): string | undefined {
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  return folders.map((folder) => path.join(folder, name)).find(isExecutable);
}
