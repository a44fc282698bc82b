import { readFileSync } from 'node:fs';
import { errorMessage } from '../../base/errors.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { createLogger } from '../../base/log.ts';
import { findBrowsers } from './find.ts';

const log = createLogger('Windows/Browser');

/**
 * Chooses among the machine's browsers. One that could not be started is tried again by the next run of
 * the program; one that opened no window in time comes last from then on.
 */
export class BrowserChoice {
  readonly #silentFile: string;
  readonly #find: () => string[];
  #files: string[] | undefined;

  constructor(silentFile: string, find = findBrowsers) {
    this.#silentFile = silentFile;
    this.#find = find;
  }

  /** Fails with a `StartError` when the machine has none. */
  get file(): string {
    this.#files ??= this.#sorted();
    return this.#files[0]!;
  }

  get hasOther(): boolean {
    return (this.#files?.length ?? 0) > 1;
  }

  /** Returns whether there is another browser to try. */
  passOver(file: string, { isSilent }: { isSilent: boolean }): boolean {
    this.#files = this.#files?.filter((other) => other !== file);
    if (!this.#files?.length) {
      // The next window tries all browsers again.
      this.#files = undefined;
      return false;
    }
    if (isSilent) this.#noteSilent(file);
    return true;
  }

  #sorted(): string[] {
    const silent = this.#readSilent();
    return this.#find().toSorted((a, b) => +silent.includes(a) - +silent.includes(b));
  }

  #noteSilent(file: string): void {
    try {
      writeJsonAtomic(this.#silentFile, [...new Set([...this.#readSilent(), file])]);
    } catch (error) {
      log.debug('The next start tries it again:', errorMessage(error));
    }
  }

  #readSilent(): string[] {
    try {
      const silent: unknown = JSON.parse(readFileSync(this.#silentFile, 'utf8'));
      return Array.isArray(silent) ? silent : [];
    } catch {
      // So far all have answered.
      return [];
    }
  }
}
