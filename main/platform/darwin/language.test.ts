/*
 * Checks that `macLanguage` returns the first entry of the list that `defaults` prints, or
 * undefined when that command fails, by running a fake `defaults`.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { macLanguage } from './language.ts';

test.skipIf(process.platform === 'win32').each([
  ['several', String.raw`printf '(\n    "tr-TR",\n    "en-TR"\n)\n'`, 'tr-TR'],
  ['one without a region', String.raw`printf '(\n    tr\n)\n'`, 'tr'],
  ['none', 'exit 1', undefined],
])('the language of a Mac that lists %s', (_, script, language) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'language-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(path.join(folder, 'defaults'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  // The fake is now the only command to be found; its `printf` is built into the shell.
  vi.stubEnv('PATH', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(macLanguage()).toBe(language);
});
