import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import type { SecretStore } from '../platform/platform.ts';
import { platformInfo, type PlatformName } from './platform-info.ts';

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
  return platform === 'linux' && !secrets.isAvailable
    ? new MachineKeyCipher()
    : new OsKeychainCipher(secrets, platform);
}

export class OsKeychainCipher implements TokenCipher {
  readonly #secrets: SecretStore;
  readonly #platform: PlatformName;

  constructor(secrets: SecretStore, platform: PlatformName) {
    this.#secrets = secrets;
    this.#platform = platform;
  }

  encrypt(plain: string): string {
    this.#requireSecrets(
      'Cannot securely store tokens. On Linux, ensure you have a keyring installed (gnome-keyring, kwallet, etc.).',
    );
    return this.#secrets.encrypt(plain).toString('base64');
  }

  decrypt(encrypted: string): string {
    this.#requireSecrets('Cannot decrypt tokens.');
    return this.#secrets.decrypt(Buffer.from(encrypted, 'base64'));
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
const IV_BYTES = 12;
const TAG_BYTES = 16;

/**
 * AES-256-GCM with a key made from the machine and its user, so that a copied accounts file
 * can't be read elsewhere. The text is Base64 of IV, tag and ciphertext.
 */
export class MachineKeyCipher implements TokenCipher {
  readonly #machineIdFiles: string[];
  #key: Buffer | undefined;

  constructor(machineIdFiles = MACHINE_ID_FILES) {
    this.#machineIdFiles = machineIdFiles;
  }

  encrypt(plain: string): string {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv('aes-256-gcm', this.#getKey(), iv);
    const encrypted = Buffer.concat([cipher.update(plain, 'utf8'), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), encrypted]).toString('base64');
  }

  decrypt(encrypted: string): string {
    const bytes = Buffer.from(encrypted, 'base64');
    const start = IV_BYTES + TAG_BYTES;
    if (bytes.length < start) throw new Error('Ciphertext too short to contain IV and auth tag');
    const decipher = createDecipheriv('aes-256-gcm', this.#getKey(), bytes.subarray(0, IV_BYTES), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(bytes.subarray(IV_BYTES, start));
    return Buffer.concat([decipher.update(bytes.subarray(start)), decipher.final()]).toString();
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
