/*
 * Checks that requests accept a certificate once the system names it, with `SSL_CERT_FILE`
 * pointing to a file that the tests control. The separate reading process inherits that variable.
 * The list of trusted certificates belongs to the whole process, so it is saved up front and put
 * back after each test.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import tls from 'node:tls';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { makeLoopbackCertificate, type Certificate } from '../../../tests/services/certificate.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { until } from '../../../tests/until.ts';
import { netFetch, openNetwork } from './net-fetch.ts';
import { trustSystemCertificates } from './system-certificates.ts';

// Elsewhere no variable names the system's certificates.
describe.runIf(process.platform === 'linux')('certificates of the system', () => {
  const trustedBefore = tls.getCACertificates('default');
  let certificate: Certificate;
  let folder: string;
  let file: string;
  let service: StandIn;
  const ask = async () => (await netFetch(`${service.url}/document`)).json();

  beforeEach(async () => {
    certificate = makeLoopbackCertificate();
    folder = mkdtempSync(path.join(tmpdir(), 'certificates-'));
    file = path.join(folder, 'system.pem');
    vi.stubEnv('SSL_CERT_FILE', file);
    service = await new StandIn('read by a scanner', certificate).start();
    service.get('/document', { title: 'one' });
  });
  afterEach(async () => {
    tls.setDefaultCACertificates(trustedBefore);
    vi.useRealTimers();
    vi.unstubAllEnvs();
    await service.stop();
    rmSync(folder, { recursive: true });
  });

  test('are trusted', async () => {
    await expect(ask()).rejects.toThrow('certificate');
    // The file must be complete before the next request, because the first request after
    // `openNetwork` starts the reading.
    writeFileSync(file, certificate.cert);
    openNetwork({ certificates: trustSystemCertificates });
    expect(await ask()).toEqual({ title: 'one' });
  });

  test('are trusted as soon as a slow system has named them', async () => {
    // Whoever reads this file waits until somebody writes it.
    execFileSync('mkfifo', [file]);
    openNetwork({ certificates: trustSystemCertificates });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const early = expect(ask()).rejects.toThrow('certificate');
    // The limit's timer must exist before the clock is moved; otherwise the 15 seconds would pass
    // without effect and the request would go on waiting.
    await until(() => expect(vi.getTimerCount()).toBe(1));
    vi.advanceTimersByTime(15_000);
    await early;

    // Opening a pipe for writing can block until a reader is there, so this uses the asynchronous
    // call. The reader then ends, and its certificates are added a little later, hence the
    // repeated requests.
    await writeFile(file, certificate.cert);
    await until(async () => expect(await ask()).toEqual({ title: 'one' }));
  });
});
