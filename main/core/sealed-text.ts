import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import type { TokenCipher } from './token-cipher.ts';

const log = createLogger('Settings');

/**
 * A secret that lies encrypted in a file. The file is read before the platform can decrypt
 * anything, so the secret is decrypted only when it is first needed.
 */
export class SealedText {
  readonly #name: string;
  readonly #cipher: () => TokenCipher;
  #sealed: string | undefined;
  #clear: string | undefined;
  #hasFailed = false;

  /** The name stands for the secret in the log. */
  constructor(name: string, cipher: () => TokenCipher, sealed?: string) {
    this.#name = name;
    this.#cipher = cipher;
    this.#sealed = sealed;
  }

  /** The secret as plain text; empty when there is none, or as long as it can't be decrypted. */
  get clear(): string {
    if (this.#clear !== undefined || this.#sealed === undefined) return this.#clear ?? '';
    try {
      return (this.#clear = this.#cipher().decrypt(this.#sealed));
    } catch (error) {
      this.#warn('decrypt', error);
      return '';
    }
  }

  set clear(text: string) {
    this.#clear = text;
    this.#sealed = undefined;
  }

  /** What goes into the file; undefined if the text is empty or this machine can't encrypt. */
  get sealed(): string | undefined {
    if (this.#sealed !== undefined || !this.#clear) return this.#sealed;
    try {
      return (this.#sealed = this.#cipher().encrypt(this.#clear));
    } catch (error) {
      this.#warn('encrypt', error);
      return undefined;
    }
  }

  #warn(action: 'encrypt' | 'decrypt', error: unknown): void {
    if (this.#hasFailed) return;
    this.#hasFailed = true;
    log.warn(`Failed to ${action} the ${this.#name}:`, errorMessage(error));
  }
}
