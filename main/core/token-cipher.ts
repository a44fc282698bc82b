import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { decryptText, encryptText } from '../base/encryption.ts';
import { platformInfo, type PlatformName } from '../base/platform-info.ts';
import { service } from '../base/service.ts';
import { getPlatform } from '../platform/current.ts';
import type { SecretStore } from '../platform/platform.ts';

/** Encrypts tokens to Base64 text and back. Both directions throw on failure. */
export interface TokenCipher {
  encrypt(plain: string): string;
  decrypt(encrypted: string): string;
  /** One line for the log. */
  describe(): string;
}

/** The system's secure storage; the machine's key on a Linux system without a keyring. */
export function chooseTokenCipher(
  secrets: SecretStore,
  platform: PlatformName = platformInfo.platform,
): TokenCipher {
  if (platform !== 'linux') return new OsKeychainCipher(secrets, platform);
  const machineKey = new MachineKeyCipher();
  return secrets.isAvailable ? new OsKeychainCipher(secrets, platform, machineKey) : machineKey;
}

/** The cipher is chosen once per run: a keyring that comes or goes later changes nothing. */
export const getTokenCipher = service(() => chooseTokenCipher(getPlatform().secrets));

class OsKeychainCipher implements TokenCipher {
  readonly #secrets: SecretStore;
  readonly #platform: PlatformName;
  /** The cipher that an earlier run without a keyring may have used. Undefined except on Linux. */
  readonly #machineKey: TokenCipher | undefined;
  #hasUsedMachineKey = false;

  constructor(secrets: SecretStore, platform: PlatformName, machineKey?: TokenCipher) {
    this.#secrets = secrets;
    this.#platform = platform;
    this.#machineKey = machineKey;
  }

  encrypt(plain: string): string {
    // Keeps to the machine key if an earlier run used it: the next run may have no keyring again.
    if (this.#machineKey && this.#hasUsedMachineKey) return this.#machineKey.encrypt(plain);
    this.#requireSecrets(
      'Cannot securely store tokens. On Linux, ensure you have a keyring installed (gnome-keyring, kwallet, etc.).',
    );
    return this.#secrets.encrypt(plain).toString('base64');
  }

  decrypt(encrypted: string): string {
    this.#requireSecrets('Cannot decrypt tokens.');
    try {
      return this.#secrets.decrypt(Buffer.from(encrypted, 'base64'));
    } catch (error) {
      if (!this.#machineKey) throw error;
      const plain = this.#machineKey.decrypt(encrypted);
      this.#hasUsedMachineKey = true;
      return plain;
    }
  }

  describe(): string {
    return `oskeychain platform=${this.#platform}`;
  }

  #requireSecrets(consequence: string): void {
    if (this.#secrets.isAvailable) return;
    throw new Error(`System encryption is not available (${this.describe()}). ${consequence}`);
  }
}

/** Every build that is to read the same accounts file must have the same label. */
const KEY_LABEL = 'tarnwick-account-key-v1';
const MACHINE_ID_FILES = ['/etc/machine-id', '/var/lib/dbus/machine-id'];

/** The key is made from the machine and its user: a copied file can't be read elsewhere. */
export class MachineKeyCipher implements TokenCipher {
  readonly #machineIdFiles: string[];
  #key: Buffer | undefined;

  constructor(machineIdFiles = MACHINE_ID_FILES) {
    this.#machineIdFiles = machineIdFiles;
  }

  encrypt(plain: string): string {
    return encryptText(plain, this.#getKey()).toString('base64');
  }

  decrypt(encrypted: string): string {
    return decryptText(Buffer.from(encrypted, 'base64'), this.#getKey());
  }

  describe(): string {
    return `machinekey platform=${platformInfo.platform}`;
  }

  #getKey(): Buffer {
    this.#key ??= createHash('sha256')
      .update(`${this.#machineId()}:${userInfo().username}:${KEY_LABEL}`)
      .digest();
    return this.#key;
  }

  #machineId(): string {
    for (const file of this.#machineIdFiles) {
      try {
        const id = readFileSync(file, 'utf8').trim();
        if (id !== '') return id;
      } catch {
        // The next file may have it.
      }
    }
    throw new Error('Could not read /etc/machine-id or /var/lib/dbus/machine-id');
  }
}
