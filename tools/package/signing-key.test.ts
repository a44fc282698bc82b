/*
 * Takes `readSigningKey` through its refusals and its one success, with a single key file that
 * `store` overwrites between the steps.
 */
import { generateKeyPairSync, type KeyObject } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { writePublicKey } from '../../main/core/updater/release.ts';
import { readSigningKey } from './signing-key.ts';

test('a release is signed only with the key that installed copies know', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'signing-key-'));
  const file = path.join(folder, 'key.pem');
  const store = (key: KeyObject) =>
    writeFileSync(file, key.export({ type: 'pkcs8', format: 'pem' }));
  try {
    const { privateKey } = generateKeyPairSync('ed25519');
    const known = writePublicKey(privateKey);
    store(privateKey);
    expect(() => readSigningKey(undefined, known)).toThrow('TARNWICK_SIGNING_KEY');
    // The message must hold the very line to add to the settings, with the public half of the key
    // in the file.
    expect(() => readSigningKey(file, '')).toThrow(`"releaseKey": "${known}"`);
    expect(readSigningKey(file, known).equals(privateKey)).toBe(true);

    store(generateKeyPairSync('ed25519').privateKey);
    expect(() => readSigningKey(file, known)).toThrow('another key');
    // This key is stored in the same format and can be read, so only the check of its type refuses
    // it, before the keys are compared.
    store(generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey);
    expect(() => readSigningKey(file, known)).toThrow('no Ed25519 key');
  } finally {
    rmSync(folder, { recursive: true });
  }
});
