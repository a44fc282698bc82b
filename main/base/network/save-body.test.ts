import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

test.skipIf(process.platform === 'win32')('a disk that has room for a part says so', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'save-body-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const script = `
    const { saveBody } = await import(${JSON.stringify(path.join(import.meta.dirname, 'save-body.ts'))});
    const body = [Buffer.alloc(1000), Buffer.alloc(1000)];
    const target = ${JSON.stringify(path.join(folder, 'file'))};
    const saving = saveBody(body, target, { flags: 'w', onChunk() {} });
    console.log(await saving.catch(({ code }) => code));`;
  // A file may grow to one block. What goes beyond it fails as it does on a full disk.
  const shell = 'ulimit -f 1 && exec "$0" --input-type=module -e "$1"';
  const { stdout } = spawnSync('sh', ['-c', shell, process.execPath, script], { encoding: 'utf8' });
  expect(stdout.trim()).toBe('EFBIG');
});
