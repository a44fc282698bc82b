/*
 * Tests `KeyringSecrets` against a keyring in memory, whose methods single tests replace to act as
 * a locked or dismissed one. A new `KeyringSecrets` over the same keyring stands for a later run.
 * The last test compares the two ways into the real keyring of Windows.
 */
import { randomUUID } from 'node:crypto';
import { Entry } from '@napi-rs/keyring';
import { expect, test } from 'vitest';
import { platformInfo } from '../base/platform-info.ts';
import { KeyringSecrets, openSystemKeyring, openWindowsKeyring, type Keyring } from './secrets.ts';

/**
 * The methods are fields, so that a test can swap one of them on a single object.
 */
class MemoryKeyring implements Keyring {
  password: string | null = null;
  getPassword = (): string | null => this.password;
  askPassword = async (): Promise<string | null> => this.password;
  keepPassword = async (password: string): Promise<void> => this.setPassword(password);
  setPassword = (password: string): void => void (this.password = password);
}

test('secrets can be read in later runs, as long as the keyring keeps the key', () => {
  const keyring = new MemoryKeyring();
  // Each call starts without a key in memory, so the key has to come from the keyring.
  const later = (): KeyringSecrets => new KeyringSecrets(() => keyring);
  const sealed = later().encrypt('tökén');
  expect(sealed.includes('tökén')).toBe(false);
  expect(later().decrypt(sealed)).toBe('tökén');

  const changed = Buffer.from(sealed);
  // One flipped bit must be enough to make decryption fail.
  changed[changed.length - 1]! ^= 1;
  for (const bytes of [changed, Buffer.alloc(0), Buffer.from('plain text')]) {
    expect(() => later().decrypt(bytes)).toThrow();
  }
  // With the password gone, `decrypt` makes and stores a new key, which doesn't fit the old bytes
  // but serves the next line.
  keyring.password = null;
  expect(() => later().decrypt(sealed)).toThrow();
  expect(later().decrypt(later().encrypt('new'))).toBe('new');
});

test('secrets that earlier versions of the launcher have stored can be read', () => {
  const keyring = new MemoryKeyring();
  // A fixed key and text catch a changed format, which a round trip wouldn't notice.
  keyring.password = 'KoWNyZhbUNC9F9hFkZ4ysc7EDHwyZknngqlGUjkM5ko=';
  const sealed = Buffer.from('t1XHsPlhc3J47a7App/TU6mAldLtqeVt+9In0m/kQTyGYsc=', 'base64');
  expect(new KeyringSecrets(() => keyring).decrypt(sealed)).toBe('tökén');
});

test('once secrets are unlocked, the keyring is not asked again', async () => {
  const keyring = new MemoryKeyring();
  const secrets = new KeyringSecrets(() => keyring);
  await secrets.unlock();
  keyring.getPassword = () => {
    throw new Error('Locked');
  };
  expect(secrets.decrypt(secrets.encrypt('token'))).toBe('token');
});

test('a keyring that the user doesn’t open is asked once', async () => {
  const keyring = new MemoryKeyring();
  // `unlock` swallows this rejection but remembers it. If `isAvailable` asked `getPassword`
  // afterwards, it would get null and store a new key, so the password must still be null.
  keyring.askPassword = () => Promise.reject(new Error('Dismissed'));
  const secrets = new KeyringSecrets(() => keyring);
  await secrets.unlock();
  expect(secrets.isAvailable).toBe(false);
  expect(keyring.password).toBeNull();
});

test('without a keyring nothing is encrypted', () => {
  const secrets = new KeyringSecrets(() => {
    throw new Error('No keyring runs');
  });
  expect(secrets.isAvailable).toBe(false);
  expect(() => secrets.encrypt('token')).toThrow('No keyring runs');
});

test.runIf(platformInfo.isWindows)('both ways to Windows’ keyring reach the same text', () => {
  // A random name keeps this run away from entries that exist already.
  const account = `test-${randomUUID()}`;
  const usual = openSystemKeyring(account);
  const own = openWindowsKeyring(account);
  expect(own.getPassword()).toBeNull();
  try {
    usual.setPassword('kéy');
    expect(own.getPassword()).toBe('kéy');
    // `Ł` lies outside Latin-1, so both ways must agree on a wider encoding.
    own.setPassword('Łater');
    expect(usual.getPassword()).toBe('Łater');
  } finally {
    new Entry('Tarnwick', account).deletePassword();
  }
});
