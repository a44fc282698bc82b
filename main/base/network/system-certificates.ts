import { execFile } from 'node:child_process';
import tls from 'node:tls';
import { promisify } from 'node:util';
import { errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';

const log = createLogger('Net');

/** All requests wait for the system's certificates, but no longer than this. */
const LIMIT_MS = 15_000;

/** Prints the system's certificates that the runtime lacks. Equal ones may differ in their line breaks. */
const READER = `
const { getCACertificates } = require('node:tls');
const contentOf = (certificate) => certificate.replace(/\\s/g, '');
const known = new Set(getCACertificates('default').map(contentOf));
const found = new Map(getCACertificates('system').map((each) => [contentOf(each), each]));
for (const content of known) found.delete(content);
process.stdout.write(JSON.stringify([...found.values()]));
`;

/**
 * Trusts the certificates that the system trusts, as browsers do: virus scanners and companies that
 * inspect the traffic add their own to the system's. Never fails.
 */
export async function trustSystemCertificates(): Promise<void> {
  try {
    const further = await readFurther();
    if (further.length === 0) return;
    tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...further]);
  } catch (error) {
    log.warn('The certificates of the system can not be read:', errorMessage(error));
  }
}

/**
 * Reads the certificates in another process, since some systems take long to answer. A thread would
 * leave 10 MB behind, a process leaves nothing.
 */
async function readFurther(): Promise<string[]> {
  const { stdout } = await promisify(execFile)(process.execPath, ['--eval', READER], {
    maxBuffer: Infinity,
    timeout: LIMIT_MS,
    windowsHide: true,
  });
  return JSON.parse(stdout) as string[];
}
