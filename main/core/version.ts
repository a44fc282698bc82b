import { readFileSync } from 'node:fs';

const description = JSON.parse(
  readFileSync(new URL('../../package.json', import.meta.url), 'utf8'),
) as { version: string };

/** The version of the running program. */
export const VERSION = description.version;
