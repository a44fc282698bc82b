import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { KeyringSecrets, type Keyring } from './secrets.ts';

let folder: string;
let keyFile: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'secrets-'));
  keyFile = path.join(folder, 'secrets.key');
});
afterEach(() => rmSync(folder, { recursive: true }));

class MemoryKeyring implements Keyring {
  password: string | null = null;
  getPassword = (): string | null => this.password;
  setPassword = (password: string): void => void (this.password = password);
}

function noKeyring(): never {
  throw new Error('No keyring runs');
}

test('a later run reads what this one wrote, with a keyring and without', () => {
  const keyring = new MemoryKeyring();
  for (const openKeyring of [() => keyring, noKeyring]) {
    const sealed = new KeyringSecrets({ openKeyring, keyFile }).encrypt('tökén');
    expect(sealed.includes('tökén')).toBe(false);
    expect(new KeyringSecrets({ openKeyring, keyFile }).decrypt(sealed)).toBe('tökén');
  }
  if (process.platform !== 'win32') expect(statSync(keyFile).mode & 0o777).toBe(0o600);
});

test('a text is readable with the key that it was written with, also when a keyring has come since', () => {
  const sealed = new KeyringSecrets({ openKeyring: noKeyring, keyFile }).encrypt('a');
  const keyring = new MemoryKeyring();
  const later = new KeyringSecrets({ openKeyring: () => keyring, keyFile });
  later.encrypt('b');
  expect(later.decrypt(sealed)).toBe('a');
});

test('a lost key, a changed text and anything else fail', () => {
  const keyring = new MemoryKeyring();
  const secrets = new KeyringSecrets({ openKeyring: () => keyring, keyFile });
  const sealed = secrets.encrypt('token');
  const changed = Buffer.from(sealed);
  changed[changed.length - 1]! ^= 1;
  for (const bytes of [
    changed,
    Buffer.alloc(0),
    Buffer.from('plain text'),
    sealed.subarray(0, 20),
  ]) {
    expect(() => secrets.decrypt(bytes)).toThrow();
  }
  keyring.password = null;
  const afterLoss = new KeyringSecrets({ openKeyring: () => keyring, keyFile });
  expect(() => afterLoss.decrypt(sealed)).toThrow('lost');
  expect(afterLoss.decrypt(afterLoss.encrypt('new'))).toBe('new');
});
