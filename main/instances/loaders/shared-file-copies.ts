import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { removeAll } from '../../base/files/held-files.ts';
import { realPath } from './java-program.ts';

/**
 * Processors write over what is there, and other instances would lose what they play with, for good if
 * a processor fails. So processors get copies, which nobody needs afterwards.
 */
export class SharedFileCopies {
  readonly #shared: ReadonlySet<string>;
  readonly #folder: string;
  readonly #copies = new Map<string, string>();

  constructor(shared: ReadonlySet<string>, folder: string) {
    this.#shared = new Set([...shared].map(realPath));
    this.#folder = folder;
  }

  /** Arguments that name such a file name its copy instead. */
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
    // What is left of them only takes space.
    await removeAll(this.#folder).catch(() => {});
  }
}
