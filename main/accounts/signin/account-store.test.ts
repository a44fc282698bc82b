/*
 * Checks the account store on real files in a temporary folder, then the token ciphers that the
 * store relies on. Saved lists are read back through a new store, so what comes back must have
 * passed through the disk and not through memory. Different machine id files and a switchable
 * secrets double stand in for starts at which stored tokens can or can't be decrypted. The hooks
 * at the top level give each test, the cipher tests included, a new folder with its own machine
 * id.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { chooseTokenCipher, MachineKeyCipher } from '../../core/token-cipher.ts';
import { RecordingSecrets } from '../../platform/recording.ts';
import type { Account } from './account.ts';
import { AccountStore } from './account-store.ts';

const alex: Account = {
  id: 'a1',
  type: 'microsoft',
  username: 'Alex',
  uuid: 'f'.repeat(32),
  accessToken: 'secret-access',
  refreshToken: 'secret-refresh',
  expiresAt: 2000,
  msaExpiresAt: 1000,
  lastRefreshAt: 500,
  profile: { uuid: 'f'.repeat(32), username: 'Alex', skin: { url: 'u', variant: 'slim' } },
};
const steve: Account = { id: 'o1', type: 'offline', username: 'Steve', uuid: 'dashed-uuid' };

let folder: string;
let file: string;
let machineId: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'accounts-'));
  file = path.join(folder, 'accounts.json');
  machineId = path.join(folder, 'machine-id');
  writeFileSync(machineId, 'abc123\n');
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Each call builds a store with no memory of unreadable accounts, as after a restart. The first id
 * path is never created, so the cipher has to pass over it and take the second.
 */
function store(idFile = machineId): AccountStore {
  return new AccountStore(file, new MachineKeyCipher([path.join(folder, 'none'), idFile]));
}

describe('the account store', () => {
  it('keeps accounts with encrypted tokens, in files that only the user may read', () => {
    const list = { accounts: [alex, steve], activeAccountId: 'a1' };
    store().save(list);
    // The second save is what puts a first version into the backup, which the loop then reads.
    store().save(list);
    for (const each of [file, `${file}.bak`]) {
      expect(readFileSync(each, 'utf8')).not.toMatch(/secret/);
      // The mask strips the file type bits from the mode, leaving the permissions. Windows has no
      // such permission bits to compare.
      if (process.platform !== 'win32') expect(statSync(each).mode & 0o777).toBe(0o600);
    }
    expect(JSON.parse(readFileSync(file, 'utf8')).accounts[1]).toEqual(steve);
    expect(store().load()).toEqual(list);
  });

  it('drops only the accounts that cannot be used any more', () => {
    const list = {
      accounts: [alex, steve, { ...steve, id: 'o2', uuid: '' }],
      activeAccountId: 'a1',
    };
    store().save(list);
    const otherMachine = path.join(folder, 'other-id');
    writeFileSync(otherMachine, 'def456');
    const elsewhere = store(otherMachine);
    expect(elsewhere.load()).toEqual({ accounts: [steve], activeAccountId: null });
    // The account with the empty uuid is missing here: it is dropped before any decrypting, so it
    // isn't kept for later.
    expect(elsewhere.sealedNames).toEqual([alex.username]);
    // A start that can't decrypt must not cost the account, whatever is saved meanwhile.
    for (let times = 0; times < 2; times++) {
      // Saving twice shows that the unreadable account is carried along by each save, not just by
      // the first after loading.
      elsewhere.save({ accounts: [steve], activeAccountId: 'o1' });
    }
    expect(store().load()).toEqual({ accounts: [steve, alex], activeAccountId: 'o1' });
    // Same type and uuid under a new id counts as the same player signing in anew, so the kept
    // entry gives way instead of becoming a duplicate.
    const anew = { ...alex, id: 'a2' };
    elsewhere.save({ accounts: [steve, anew], activeAccountId: 'a2' });
    expect(elsewhere.load().accounts).toEqual([steve, anew]);
    store().save(list);

    const stored = JSON.parse(readFileSync(file, 'utf8'));
    stored.accounts[0].encryptedAccessToken = Buffer.alloc(27).toString('base64');
    writeFileSync(file, JSON.stringify(stored));
    expect(store().load().accounts).toEqual([steve]);
  });

  it('falls back to the backup of a damaged file, else starts empty', () => {
    store().save({ accounts: [steve], activeAccountId: null });
    store().save({ accounts: [alex], activeAccountId: null });
    writeFileSync(file, '{"accounts": [');
    expect(store().load().accounts).toEqual([steve]);
    // This is valid JSON but has no accounts array, so the backup is refused as well.
    writeFileSync(`${file}.bak`, '[]');
    expect(store().load()).toEqual({ accounts: [], activeAccountId: null });
  });

  it('writes nothing when a token cannot be encrypted', () => {
    const secrets = new RecordingSecrets();
    const keychain = new AccountStore(file, chooseTokenCipher(secrets, 'win32'));
    keychain.save({ accounts: [alex], activeAccountId: 'a1' });
    const before = readFileSync(file, 'utf8');
    secrets.isAvailable = false;
    expect(() => keychain.save({ accounts: [alex, steve], activeAccountId: 'a1' })).toThrow(
      'System encryption is not available',
    );
    expect(readFileSync(file, 'utf8')).toBe(before);
    // The account is still in the file, but its tokens can't be decrypted while encryption is
    // unavailable, so loading leaves it out.
    expect(keychain.load().accounts).toEqual([]);
  });
});

it('encrypts with the machine key only on a Linux system without a keyring', () => {
  const secrets = new RecordingSecrets();
  expect(chooseTokenCipher(secrets, 'linux').describe()).toMatch(/^oskeychain/);
  secrets.isAvailable = false;
  expect(chooseTokenCipher(secrets, 'linux')).toBeInstanceOf(MachineKeyCipher);
  expect(chooseTokenCipher(secrets, 'darwin').describe()).toMatch(/^oskeychain/);
});

it('encrypts without the keyring what must also be read on days when that is missing', () => {
  const secrets = new RecordingSecrets();
  // Sets the flag on the shared double, so it also affects ciphers chosen earlier, until the flag
  // is set again.
  const today = (isAvailable: boolean) => {
    secrets.isAvailable = isAvailable;
    return chooseTokenCipher(secrets, 'linux');
  };
  const inKeyring = today(true).encrypt('token');
  const without = today(false).encrypt('token');
  const cipher = today(true);
  expect(cipher.decrypt(inKeyring)).toBe('token');
  expect(() => today(false).decrypt(cipher.encrypt('token'))).toThrow();

  secrets.isAvailable = true;
  // Reading a token made without the keyring is what turns this cipher to encrypting without it
  // from here on.
  expect(cipher.decrypt(without)).toBe('token');
  // The call to today runs before its argument, so this encrypting already happens with the
  // keyring gone.
  expect(today(false).decrypt(cipher.encrypt('token'))).toBe('token');
  secrets.isAvailable = true;
  expect(cipher.decrypt(inKeyring)).toBe('token');
});

it('notices a ciphertext that was changed', () => {
  const cipher = new MachineKeyCipher([machineId]);
  const [one, other] = [cipher.encrypt('tökén'), cipher.encrypt('tökén')];
  expect(one).not.toBe(other);
  expect(cipher.decrypt(one)).toBe('tökén');
  const changed = Buffer.from(one, 'base64');
  // Flipping a single bit of the last byte must be enough for decrypting to fail instead of
  // returning altered text.
  changed[changed.length - 1]! ^= 1;
  expect(() => cipher.decrypt(changed.toString('base64'))).toThrow();
});
