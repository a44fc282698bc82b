/*
 * Checks what address the system's opener receives on Linux, using a stand-alone script named
 * `xdg-open` that writes its first argument to a file.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { platformInfo } from '../base/platform-info.ts';
import { openAddress } from './opener.ts';

test.runIf(platformInfo.isLinux)('the system gets a web address without blanks', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'opener-'));
  const opened = path.join(folder, 'opened');
  const script = `#!/bin/sh\necho "$1" > "${opened}"\n`;
  writeFileSync(path.join(folder, 'xdg-open'), script, { mode: 0o755 });
  // The folder comes first in the search path, so the script is found before a real `xdg-open`.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  await openAddress('https://example.org/my map');
  expect(readFileSync(opened, 'utf8')).toBe('https://example.org/my%20map\n');
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
