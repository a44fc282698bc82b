/*
 * Checks how endpoint files and build settings are read from disk. The tests share one temporary
 * file and each writes its own text there first, so they must not run at the same time.
 * `readEndpointFile` only returns the addresses, so the endpoint table stays unchanged.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { StartError } from '../base/errors.ts';
import { readBuildSettings } from './build-settings.ts';
import { readEndpointFile } from './endpoints.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'endpoints-'));
const file = path.join(folder, 'file.json');

afterAll(() => rmSync(folder, { recursive: true }));

test('an endpoint file may lead to this machine without encryption', () => {
  const addresses = {
    MODRINTH_API_BASE: 'http://127.0.0.1:8080/v2',
    SERVERS_API_URL: 'http://localhost/servers.json',
    FABRIC_META_BASE_URL: 'https://meta.example.org/v2',
  };
  writeFileSync(file, JSON.stringify(addresses));
  expect(readEndpointFile(file)).toEqual(addresses);
});

// Each row holds the text of a file and a part of the expected message. The host
// "127.0.0.1.example.org" merely begins like a loopback address: a check of the beginning alone
// would let it pass.
test.each([
  ['{ "MODRINTH_API_BASE": ', "can't be read"],
  ['[]', 'must hold one JSON object'],
  ['{"MODRINTH": "https://example.org"}', '"MODRINTH" is not known'],
  ['{"MODRINTH_API_BASE": 7}', 'must be a text'],
  ['{"MODRINTH_API_BASE": "example"}', 'is not a web address'],
  ['{"MODRINTH_API_BASE": "http://example.org"}', 'must use https'],
  ['{"MODRINTH_API_BASE": "http://127.0.0.1.example.org"}', 'must use https'],
  ['{"MODRINTH_API_BASE": "file:///etc/passwd"}', 'must begin with https'],
])('%s ends the start with one line that names the file', (text, reason) => {
  writeFileSync(file, text);
  // Stays undefined if nothing is thrown, and the `StartError` check below then fails.
  let error: unknown;
  try {
    readEndpointFile(file);
  } catch (thrown) {
    error = thrown;
  }
  expect(error).toBeInstanceOf(StartError);
  const { message } = error as StartError;
  expect(message).toContain(file);
  expect(message).toContain(reason);
  expect(message).not.toContain('\n');
});

test('the environment wins over the build file, and what nobody sets is empty', () => {
  writeFileSync(file, '{"microsoftClientId": "a", "makerDomain": "example.org"}');
  const env = { TARNWICK_MICROSOFT_CLIENT_ID: 'b' };
  // Only the three fields listed here are compared; other settings may be present.
  expect(readBuildSettings(file, env)).toMatchObject({
    microsoftClientId: 'b',
    makerDomain: 'example.org',
    curseforgeApiKey: '',
  });
  // This file is never written: a missing build file gives empty settings instead of an error.
  expect(readBuildSettings(path.join(folder, 'none.json'), {}).microsoftClientId).toBe('');
});
