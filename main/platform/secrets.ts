import { randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import type * as keyring from '@napi-rs/keyring';
import { decryptText, encryptText, KEY_BYTES } from '../base/encryption.ts';
import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import type { SecretStore } from './platform.ts';
import { readCredential, writeCredential } from './win32/credentials.ts';

const log = createLogger('Secrets');

/** One text in the system's keyring. Its methods throw when the keyring can't be reached. */
export interface Keyring {
  getPassword(): string | null;
  /** Reads the text without blocking: a locked keyring first asks the user to open it. */
  askPassword(): Promise<string | null | undefined>;
  keepPassword(password: string): Promise<unknown>;
  setPassword(password: string): void;
}

/** Encrypts with a random key, which the system's keyring holds. */
export class KeyringSecrets implements SecretStore {
  readonly #openKeyring: () => Keyring;
  #key: Buffer | undefined;
  /** Why `unlock` has failed. The keyring isn't asked again in this run. */
  #refusal: unknown;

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

  async unlock(): Promise<void> {
    if (this.#key) return;
    try {
      const keyring = this.#openKeyring();
      const known = keyOf(await keyring.askPassword());
      const key = known ?? randomBytes(KEY_BYTES);
      // This may also wait for the user: a locked keyring takes a new key only once it is open.
      if (!known) await keyring.keepPassword(key.toString('base64'));
      this.#key = key;
    } catch (error) {
      this.#refusal = error;
    }
  }

  encrypt(text: string): Buffer {
    return encryptText(text, this.#getKey());
  }

  decrypt(encrypted: Uint8Array): string {
    return decryptText(encrypted, this.#getKey());
  }

  #getKey(): Buffer {
    if (this.#refusal) throw this.#refusal;
    return (this.#key ??= keyOf(this.#openKeyring().getPassword()) ?? this.#makeKey());
  }

  #makeKey(): Buffer {
    const key = randomBytes(KEY_BYTES);
    this.#openKeyring().setPassword(key.toString('base64'));
    return key;
  }
}

function keyOf(password: string | null | undefined): Buffer | undefined {
  const key = Buffer.from(password ?? '', 'base64');
  return key.length === KEY_BYTES ? key : undefined;
}

/** Loads `@napi-rs/keyring` only when called: a second copy of the program doesn't need it. */
export function openSystemKeyring(account: string): Keyring {
  let loaded: typeof keyring;
  try {
    loaded = createRequire(import.meta.url)('@napi-rs/keyring') as typeof keyring;
  } catch (error) {
    if (!platformInfo.isWindows) throw error;
    // The package needs the runtime of Visual C++, which Windows doesn't bring.
    log.info('Windows itself is asked for its keyring:', errorMessage(error));
    return openWindowsKeyring(account);
  }
  const { Entry, AsyncEntry } = loaded;
  // Without this, the package may keep the key in memory on Linux, and lose it at a restart.
  const options = { linux: { store: 'secret-service' } } as const;
  const entry = new Entry('Tarnwick', account, options);
  const later = new AsyncEntry('Tarnwick', account, options);
  return {
    getPassword: () => entry.getPassword(),
    setPassword: (password) => entry.setPassword(password),
    askPassword: () => later.getPassword(),
    keepPassword: (password) => later.setPassword(password),
  };
}

/** Reads and writes the same entry of Windows' keyring as `@napi-rs/keyring` does. */
export function openWindowsKeyring(account: string): Keyring {
  const name = `${account}.Tarnwick`;
  const getPassword = (): string | null => readCredential(name);
  const setPassword = (text: string): void => writeCredential(name, { user: account, text });
  return {
    getPassword,
    setPassword,
    askPassword: async () => getPassword(),
    keepPassword: async (password) => setPassword(password),
  };
}
