import { readFileSync } from 'node:fs';
import { errorMessage } from '../../base/errors.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { createLogger } from '../../base/log.ts';
import { findBrowsers } from './find.ts';

const log = createLogger('Windows/Browser');

/** Chooses among the machine's browsers. One that has failed is passed over while the program runs. */
export class BrowserChoice {
  /** A JSON list of failed browsers, which future runs try last, in this order. */
  readonly #listFile: string;
  readonly #find: () => string[];
  #files: string[] | undefined;

  constructor(listFile: string, find = findBrowsers) {
    this.#listFile = listFile;
    this.#find = find;
  }

  /** Fails with a `StartError` when the machine has no browser. */
  get file(): string {
    this.#files ??= this.#sorted();
    return this.#files[0]!;
  }

  get hasOther(): boolean {
    return (this.#files?.length ?? 0) > 1;
  }

  /** Returns whether another browser is left. With `alsoLater`, future runs try `file` last. */
  passOver(file: string, { alsoLater }: { alsoLater: boolean }): boolean {
    this.#files = this.#files?.filter((other) => other !== file);
    if (!this.#files?.length) {
      // The next window tries all browsers again.
      this.#files = undefined;
      return false;
    }
    if (alsoLater) this.#noteFailed(file);
    return true;
  }

  #sorted(): string[] {
    const failed = this.#readFailed();
    return this.#find().toSorted((a, b) => failed.indexOf(a) - failed.indexOf(b));
  }

  #noteFailed(file: string): void {
    try {
      const others = this.#readFailed().filter((other) => other !== file);
      writeJsonAtomic(this.#listFile, [...others, file]);
    } catch (error) {
      log.debug('The next start tries it again:', errorMessage(error));
    }
  }

  #readFailed(): string[] {
    try {
      const failed: unknown = JSON.parse(readFileSync(this.#listFile, 'utf8'));
      return Array.isArray(failed) ? failed : [];
    } catch {
      // The file doesn't exist until a browser has failed.
      return [];
    }
  }
}
