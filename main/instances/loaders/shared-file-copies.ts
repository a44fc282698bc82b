import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { removeAll } from '../../base/files/held-files.ts';
import { realPath } from './java-program.ts';

/**
 * Gives processors copies of the files that other instances use too. Processors overwrite files, so
 * a failed processor would break these instances. The copies are deleted afterwards.
 */
export class SharedFileCopies {
  readonly #shared: ReadonlySet<string>;
  readonly #folder: string;
  readonly #copies = new Map<string, string>();

  constructor(shared: ReadonlySet<string>, folder: string) {
    this.#shared = new Set([...shared].map(realPath));
    this.#folder = folder;
  }

  /** Returns the arguments with the path of each shared file replaced by that of its copy. */
  async replaceIn(args: readonly string[]): Promise<string[]> {
    for (const file of args) {
      if (!this.#shared.has(file) || this.#copies.has(file)) continue;
      const copy = path.join(this.#folder, `${this.#copies.size}-${path.basename(file)}`);
      await mkdir(this.#folder, { recursive: true });
      await copyFile(file, copy);
      this.#copies.set(file, realPath(copy));
    }
    return args.map((arg) => this.#copies.get(arg) ?? arg);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // Errors are ignored: copies that stay only take space.
    await removeAll(this.#folder).catch(() => {});
  }
}
