import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

/**
 * Stands for the browser in which players sign in with Microsoft, and for a player who agrees to
 * everything. Linux only.
 */
export class SignInBrowser {
  readonly #folder = mkdtempSync(path.join(tmpdir(), 'tarnwick-tools-'));
  /** Environment variables that make a program open web pages in this browser. */
  readonly env = { PATH: `${this.#folder}:${process.env.PATH}` };

  constructor() {
    const script = `#!/bin/sh\nexec "${process.execPath}" -e 'fetch(process.argv[1])' "$1"\n`;
    writeFileSync(path.join(this.#folder, 'xdg-open'), script, { mode: 0o755 });
  }

  remove(): void {
    rmSync(this.#folder, { recursive: true });
  }
}
