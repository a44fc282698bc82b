import { existsSync } from 'node:fs';
import path from 'node:path';

/** An empty file that says whose folder it is. */
export const DATA_MARK = '.tarnwick';
export const LIBRARY = 'instances.json';

/** Whether our data lies in a folder: in one that was made in the place of a lost drive's it doesn't. */
export function holdsData(folder: string): boolean {
  return [DATA_MARK, LIBRARY].some((name) => existsSync(path.join(folder, name)));
}
