import { mkdtempSync, rmdirSync } from 'node:fs';
import path from 'node:path';

/** Fails when nothing can be made in a folder. Windows tells that of no folder unless somebody tries. */
export function checkWritable(folder: string): void {
  rmdirSync(mkdtempSync(path.join(folder, '.try-')));
}
