import { randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import type { Entry as KeyringEntry } from '@napi-rs/keyring';
import { decryptText, encryptText, KEY_BYTES } from '../base/encryption.ts';
import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import type { SecretStore } from './platform.ts';

const log = createLogger('Secrets');

/** Keeps one text for this user, such as the system's keyring. Throws when it can't be reached. */
export interface Keyring {
  getPassword(): string | null;
  setPassword(password: string): void;
}

/** Encrypts with a random key, which the system's keyring holds. */
export class KeyringSecrets implements SecretStore {
  readonly #openKeyring: () => Keyring;
  #key: Buffer | undefined;

  constructor(openKeyring: () => Keyring) {
    this.#openKeyring = openKeyring;
  }

  get isAvailable(): boolean {
    try {
      this.#getKey();
      return true;
    } catch (error) {
      log.info('No keyring keeps secrets:', errorMessage(error));
      return false;
    }
  }

  encrypt(text: string): Buffer {
    return encryptText(text, this.#getKey());
  }

  decrypt(encrypted: Uint8Array): string {
    return decryptText(encrypted, this.#getKey());
  }

  #getKey(): Buffer {
    return (this.#key ??= this.#readKey() ?? this.#makeKey());
  }

  #readKey(): Buffer | undefined {
    const key = Buffer.from(this.#openKeyring().getPassword() ?? '', 'base64');
    return key.length === KEY_BYTES ? key : undefined;
  }

  #makeKey(): Buffer {
    const key = randomBytes(KEY_BYTES);
    this.#openKeyring().setPassword(key.toString('base64'));
    return key;
  }
}

/** Loaded on first use: its library takes memory, and a start without accounts needs none. */
export function openSystemKeyring(account: string): Keyring {
  const { Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as {
    Entry: typeof KeyringEntry;
  };
  // Without this, a Linux system without a keyring would keep the key in memory until it restarts.
  return new Entry('Tarnwick', account, { linux: { store: 'secret-service' } });
}
