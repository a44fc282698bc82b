import { once } from 'node:events';
import tls from 'node:tls';
import { Worker } from 'node:worker_threads';
import { errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';

const log = createLogger('Net');

/** Some systems take their time to answer, which the first window must not wait for. */
const READER = `
const { parentPort } = require('node:worker_threads');
parentPort.postMessage(require('node:tls').getCACertificates('system'));
`;

/**
 * Trusts whom the system trusts, as browsers do: virus scanners and companies that read what passes
 * put certificates of their own there. Never fails.
 */
export async function trustSystemCertificates(): Promise<void> {
  try {
    const reader = new Worker(READER, { eval: true });
    const [found] = (await once(reader, 'message')) as [string[]];
    const known = new Set(tls.getCACertificates('default'));
    const further = found.filter((certificate) => !known.has(certificate));
    // Most have none, and a list of one's own takes 6 MB.
    if (further.length > 0) tls.setDefaultCACertificates([...known, ...further]);
  } catch (error) {
    log.warn('The certificates of the system can not be read:', errorMessage(error));
  }
}
