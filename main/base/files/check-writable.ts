import { mkdtempSync, rmdirSync } from 'node:fs';
import path from 'node:path';
import { isDiskFull } from '../errors.ts';

/**
 * Fails when nothing may be made in a folder. Windows tells that of no folder unless somebody tries.
 * On a full disk it may, once there is room again.
 */
export function checkWritable(folder: string): void {
  try {
    rmdirSync(mkdtempSync(path.join(folder, '.try-')));
  } catch (error) {
    if (!isDiskFull(error)) throw error;
  }
}
