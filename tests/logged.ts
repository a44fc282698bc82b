import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { openLog } from '../main/base/log.ts';

const file = path.join(process.env.TARNWICK_HOME!, 'log.txt');
openLog(file);

/** Returns the log of the test file that imports this module. Other unit tests have no log. */
export function logged(): string {
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}
