import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { errorCode, errorMessage } from '../core/errors.ts';
import { writeTextAtomic } from '../core/files/atomic.ts';
import { createLogger } from '../core/log.ts';
import type { Entry as KeyringEntry } from '@napi-rs/keyring';
import type { SecretStore } from './platform.ts';

const log = createLogger('Secrets');

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** The first byte of what was encrypted: which key it needs. */
const KEYRING = 1;
const KEY_FILE = 2;

/** Keeps one text for this user, such as the system's keyring. Throws when it can't be reached. */
export interface Keyring {
  getPassword(): string | null;
  setPassword(password: string): void;
}

/**
 * AES-256-GCM with a random key, which the system's keyring holds. Where no keyring runs, the key
 * lies in a file that only its user can read.
 */
export class KeyringSecrets implements SecretStore {
  readonly #openKeyring: () => Keyring;
  readonly #keyFile: string;
  readonly #keys = new Map<number, Buffer>();
  /** The kind of key for new texts, once it is known. */
  #kind: number | undefined;

  constructor(options: { openKeyring: () => Keyring; keyFile: string }) {
    this.#openKeyring = options.openKeyring;
    this.#keyFile = options.keyFile;
  }

  get isAvailable(): boolean {
    try {
      this.#chooseKind();
      return true;
    } catch (error) {
      log.error('No key for secrets can be kept:', errorMessage(error));
      return false;
    }
  }

  encrypt(text: string): Buffer {
    const kind = this.#chooseKind();
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv('aes-256-gcm', this.#keys.get(kind)!, iv);
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([Buffer.of(kind), iv, cipher.getAuthTag(), encrypted]);
  }

  decrypt(encrypted: Uint8Array): string {
    const bytes = Buffer.from(encrypted);
    const kind = bytes[0];
    const start = 1 + IV_BYTES + TAG_BYTES;
    if ((kind !== KEYRING && kind !== KEY_FILE) || bytes.length < start) {
      throw new Error('This is no encrypted text');
    }
    const key = this.#existingKey(kind);
    if (!key) throw new Error('The key of this text is lost');
    const iv = bytes.subarray(1, 1 + IV_BYTES);
    const decipher = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: TAG_BYTES });
    decipher.setAuthTag(bytes.subarray(1 + IV_BYTES, start));
    return Buffer.concat([decipher.update(bytes.subarray(start)), decipher.final()]).toString();
  }

  #chooseKind(): number {
    if (this.#kind !== undefined) return this.#kind;
    try {
      this.#makeKey(KEYRING);
      return (this.#kind = KEYRING);
    } catch (error) {
      log.warn(
        'No keyring keeps the key of the accounts; it lies in a file instead:',
        errorMessage(error),
      );
    }
    this.#makeKey(KEY_FILE);
    return (this.#kind = KEY_FILE);
  }

  #makeKey(kind: number): void {
    if (this.#existingKey(kind)) return;
    const key = randomBytes(KEY_BYTES);
    const text = key.toString('base64');
    if (kind === KEYRING) this.#openKeyring().setPassword(text);
    else writeTextAtomic(this.#keyFile, text, { mode: 0o600 });
    this.#keys.set(kind, key);
  }

  #existingKey(kind: number): Buffer | undefined {
    const known = this.#keys.get(kind);
    if (known) return known;
    const text = kind === KEYRING ? this.#openKeyring().getPassword() : this.#readKeyFile();
    const key = text ? Buffer.from(text, 'base64') : undefined;
    if (key?.length !== KEY_BYTES) return undefined;
    this.#keys.set(kind, key);
    return key;
  }

  #readKeyFile(): string | undefined {
    try {
      return readFileSync(this.#keyFile, 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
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
