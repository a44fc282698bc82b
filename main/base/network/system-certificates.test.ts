import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeLoopbackCertificate } from '../../../tests/services/certificate.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { fetchJson } from './fetch-with-retry.ts';
import { openNetwork } from './net-fetch.ts';
import { trustSystemCertificates } from './system-certificates.ts';

// Elsewhere no variable names the system's certificates.
test.runIf(process.platform === 'linux')('certificates of the system are trusted', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'certificates-'));
  const certificate = makeLoopbackCertificate();
  const service = await new StandIn('read by a scanner', certificate).start();
  service.get('/document', { title: 'one' });
  const ask = () => fetchJson(`${service.url}/document`, { maxAttempts: 1 });
  try {
    await expect(ask()).rejects.toThrow('certificate');
    const file = path.join(folder, 'system.pem');
    writeFileSync(file, certificate.cert);
    vi.stubEnv('SSL_CERT_FILE', file);
    openNetwork({ certificates: trustSystemCertificates });
    expect(await ask()).toEqual({ title: 'one' });
  } finally {
    vi.unstubAllEnvs();
    await service.stop();
    rmSync(folder, { recursive: true });
  }
});
