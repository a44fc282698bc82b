import { mkdtempSync, rmdirSync } from 'node:fs';
import path from 'node:path';
import { isDiskFull } from '../errors.ts';

/**
 * Fails when this user may create nothing in a folder. On Windows only an attempt shows that. A full disk
 * is no failure: there may be room again later.
 */
export function checkWritable(folder: string): void {
  try {
    rmdirSync(mkdtempSync(path.join(folder, '.try-')));
  } catch (error) {
    if (!isDiskFull(error)) throw error;
  }
}
