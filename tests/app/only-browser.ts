import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { findBrowsers } from '../../main/platform/browser/find.ts';

/** A `PATH` on which a program finds no browser until `install` adds one. Linux only. */
export class OnlyBrowser {
  readonly #folder = mkdtempSync(path.join(tmpdir(), 'tarnwick-path-'));
  readonly env = { PATH: this.#folder };

  constructor() {
    // The scripts that start the launcher and the stand-in Java need these programs.
    for (const name of ['cat', 'dirname', 'readlink']) {
      symlinkSync(`/usr/bin/${name}`, path.join(this.#folder, name));
    }
  }

  /** Installs a working browser, or one that only runs the given shell script. */
  install(script = `PATH='${process.env.PATH}' exec '${findBrowsers()[0]}' "$@"`): void {
    const file = path.join(this.#folder, 'chromium');
    writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }

  remove(): void {
    rmSync(this.#folder, { recursive: true });
  }
}
