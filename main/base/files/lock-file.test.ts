/*
 * Tests `withLockFile` on a counter file in a fresh temporary folder. One test lets several
 * processes compete for the lock; the others plant an obstacle at the lock's path or leave out its
 * folder. The memory of locks that can't be removed lasts as long as the module, but each test has
 * its own folder and so its own lock path.
 */
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { withLockFile } from './lock-file.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'lock-'));
  file = path.join(folder, 'count.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('programs that change one file lose none of their changes', async ({ signal }) => {
  writeFileSync(file, '0');
  // Gives the path as a quoted string literal, so that backslashes in it survive being pasted into
  // the program's source.
  const sourceOf = (name: string) => JSON.stringify(path.join(import.meta.dirname, name));
  const program = `
    import { readFileSync } from 'node:fs';
    import { pathToFileURL } from 'node:url';
    const { withLockFile } = await import(pathToFileURL(${sourceOf('lock-file.ts')}));
    const { writeJsonAtomic } = await import(pathToFileURL(${sourceOf('atomic.ts')}));
    const file = ${JSON.stringify(file)};
    // On a busy machine, a program could wait so long that it took the lock file for one left behind.
    performance.now = () => 0;
    for (let i = 0; i < 50; i++) {
      withLockFile(file, () => writeJsonAtomic(file, Number(readFileSync(file, 'utf8')) + 1));
    }`;
  const run = () =>
    promisify(execFile)(process.execPath, ['--input-type=module', '--eval', program], { signal });
  await Promise.all([run(), run(), run()]);
  // Three programs add 1 fifty times each. Two that read the same number would both write the same
  // sum, and the total would stay below 150.
  expect(readFileSync(file, 'utf8')).toBe('150');
});

test('the lock file of a killed program holds up others only once', () => {
  writeFileSync(`${file}.lock`, '');
  expect(withLockFile(file, () => 'done')).toBe('done');
  // After its patience runs out, `takeLock` returns true as if it had made the file, so the
  // leftover is removed too.
  expect(existsSync(`${file}.lock`)).toBe(false);
});

test('a lock file that can’t be removed holds up nobody twice, and goes as soon as it can', () => {
  const lock = `${file}.lock`;
  // A folder in the lock's place makes `openSync` fail with EEXIST, and can't be removed as a
  // file.
  mkdirSync(lock);
  withLockFile(file, () => {});
  // Measured only from here, as the first call has to wait out the full 2000 ms.
  const start = performance.now();
  expect(withLockFile(file, () => 'done')).toBe('done');
  rmSync(lock, { recursive: true });
  // The path still counts as stuck, so the next call doesn't wait for this file, yet its single
  // attempt removes it.
  writeFileSync(lock, '');
  withLockFile(file, () => {});
  expect(existsSync(lock)).toBe(false);
  expect(performance.now() - start).toBeLessThan(1000);
});

test('where no lock file can be made, the task runs without it', () => {
  expect(withLockFile(path.join(folder, 'missing', 'file'), () => 'done')).toBe('done');
});
