/*
 * Runs tellFailure in a separate Node process with a fake dialog program, and checks that the
 * process ends while the dialog is still open.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { until } from '../../tests/until.ts';
import { platformInfo } from '../base/platform-info.ts';

test.runIf(platformInfo.isLinux)('the program ends while its message is open', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'failure-'));
  // Removing the folder also removes `shown`, which ends the loop of the fake dialog.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const shown = path.join(folder, 'shown');
  // Stands in for kdialog, since zenity isn't found in this PATH. It stays open until `shown` is gone.
  const dialog = `#!/bin/sh\necho "$4" > '${shown}'\nwhile [ -e '${shown}' ]; do /bin/sleep 0.1; done`;
  writeFileSync(path.join(folder, 'kdialog'), dialog, { mode: 0o755 });
  const source = path.join(import.meta.dirname, 'failure-message.ts');
  const program = `
    import { tellFailure } from ${JSON.stringify(source)};
    tellFailure('No browser');
    process.exit(1);`;

  // A display must be named, or no dialog program would be tried on Linux.
  const options = { env: { PATH: folder, DISPLAY: ':0' }, timeout: 20_000 };
  const args = ['--input-type=module', '--eval', program];
  // The dialog ignores its inherited streams. If it held them open, spawnSync would wait for it
  // until the timeout.
  expect(spawnSync(process.execPath, args, options).status).toBe(1);
  // The fourth argument of the kdialog command is the message, and echo adds the line break.
  await until(() => expect(readFileSync(shown, 'utf8')).toBe('No browser\n'));
});
