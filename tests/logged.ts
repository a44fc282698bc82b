import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { openLog } from '../main/base/log.ts';

const file = path.join(process.env.TARNWICK_HOME!, 'log.txt');
openLog(file);

/** The log of a test file that imports this, which otherwise has none. */
export function logged(): string {
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}
