import { execFile } from 'node:child_process';
import tls from 'node:tls';
import { promisify } from 'node:util';
import { within } from '../clock.ts';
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
 * inspect the traffic add their own to the system's. Never fails. Those that a slow system names only
 * after this has returned count from then on.
 */
export async function trustSystemCertificates(): Promise<void> {
  const isSettled = await within(LIMIT_MS, trustFurther());
  if (!isSettled) log.warn('The system has not named its certificates yet');
}

/** Returns true at its end, also after a failure. */
async function trustFurther(): Promise<true> {
  try {
    const further = await readFurther();
    if (further.length > 0) {
      tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...further]);
    }
  } catch (error) {
    log.warn('The certificates of the system can not be read:', errorMessage(error));
  }
  return true;
}

/**
 * Reads the certificates in another process, since some systems take long to answer. A thread would
 * leave 10 MB behind, a process leaves nothing.
 */
async function readFurther(): Promise<string[]> {
  const reading = promisify(execFile)(process.execPath, ['--eval', READER], {
    maxBuffer: Infinity,
    windowsHide: true,
  });
  // While the system doesn't answer, the process can't end by itself.
  process.once('exit', () => reading.child.kill());
  return JSON.parse((await reading).stdout) as string[];
}
