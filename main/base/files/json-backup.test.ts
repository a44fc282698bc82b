/*
 * Checks JSON files that keep their former content in a `.bak` file beside them and put damaged
 * content aside as `.damaged`. Most tests write numbered states, spoil the live file and look at
 * which number a read returns and from where.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { whileScannerIsBusy } from '../../../tests/held-files.ts';
import { forgetFormerContent, readJsonWithBackup, writeJsonWithBackup } from './json-backup.ts';

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'json-'));
  // The folder `new` doesn't exist yet, so the first write has to make it.
  file = path.join(folder, 'new', 'state.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

const isRecord = (value: unknown): value is { n: number } =>
  typeof value === 'object' && value !== null && 'n' in value;

test('keeps the content before the last write as the backup', () => {
  writeJsonWithBackup(file, { n: 1 });
  writeJsonWithBackup(file, { n: 2 });
  expect(readJsonWithBackup(file, isRecord)).toEqual({ data: { n: 2 }, source: 'live' });
  expect(JSON.parse(readFileSync(`${file}.bak`, 'utf8'))).toEqual({ n: 1 });
});

// The first content is cut off and can't be parsed. The second is valid JSON, but an array without
// `n` fails `isRecord`. For `undefined` the file is deleted.
test.each([
  ['{"n": 3', 'damaged'],
  ['[]', 'invalid'],
  [undefined, 'missing'],
])('restores from the backup when the live file is %j', (content, liveState) => {
  writeJsonWithBackup(file, { n: 1 });
  writeJsonWithBackup(file, { n: 2 });
  if (content === undefined) rmSync(file);
  else writeFileSync(file, content);
  expect(readJsonWithBackup(file, isRecord)).toEqual({
    data: { n: 1 },
    source: 'backup',
    liveState,
  });
});

test('a save over a damaged file leaves the good backup alone and puts the file aside', () => {
  writeJsonWithBackup(file, { n: 1 });
  writeJsonWithBackup(file, { n: 2 });
  writeFileSync(file, 'torn');
  // The live file is torn at this moment, so it must not become the backup: that still holds 1,
  // which the read below returns.
  writeJsonWithBackup(file, { n: 3 });
  writeFileSync(file, 'torn again');
  expect(readJsonWithBackup(file, isRecord)?.data).toEqual({ n: 1 });
  expect(readFileSync(`${file}.damaged`, 'utf8')).toBe('torn');
});

test('forgetting former content removes it from the backup and from damaged copies', () => {
  writeJsonWithBackup(file, { n: 1 });
  writeFileSync(file, 'torn');
  // Puts the torn file aside as `.damaged`. The next write then makes 2 the backup, so there are
  // two kinds of former content to forget.
  writeJsonWithBackup(file, { n: 2 });
  writeJsonWithBackup(file, { n: 3 }, { mode: 0o600 });
  forgetFormerContent(file);
  const names = readdirSync(path.dirname(file)).sort();
  expect(names).toEqual(['state.json', 'state.json.bak']);
  writeFileSync(file, 'torn');
  // The backup isn't just deleted: it now holds the current content, 3, and can still replace a
  // damaged live file.
  expect(readJsonWithBackup(file, isRecord)?.data).toEqual({ n: 3 });
  if (process.platform !== 'win32') expect(statSync(`${file}.bak`).mode & 0o777).toBe(0o600);
});

test('a virus scanner neither brings former content back nor keeps it', () => {
  writeJsonWithBackup(file, { n: 1 });
  writeJsonWithBackup(file, { n: 2 });
  const read = whileScannerIsBusy(() => readJsonWithBackup(file, isRecord));
  // The backup holds 1 here. A read that took a briefly held file for a damaged one would return
  // that old state.
  expect(read).toEqual({ data: { n: 2 }, source: 'live' });
  whileScannerIsBusy(() => forgetFormerContent(file));
  const contents = [file, `${file}.bak`].map((name) => JSON.parse(readFileSync(name, 'utf8')));
  expect(contents).toEqual([{ n: 2 }, { n: 2 }]);
});

test('reading gives undefined when neither the file nor its backup is usable', () => {
  expect(readJsonWithBackup(file, isRecord)).toBeUndefined();
});

test.skipIf(process.platform === 'win32')('file and backup get the permissions asked for', () => {
  writeJsonWithBackup(file, { n: 1 });
  writeJsonWithBackup(file, { n: 2 }, { mode: 0o600 });
  // The backup holds what was written without a mode, yet must be as private as the new file. The
  // mask leaves only the permission bits.
  expect([file, `${file}.bak`].map((name) => statSync(name).mode & 0o777)).toEqual([0o600, 0o600]);
});

test('a failed write throws and changes nothing', () => {
  writeJsonWithBackup(file, { n: 1 });
  // `file` is a regular file, so no folder can be made in its place and the write must throw.
  expect(() => writeJsonWithBackup(path.join(file, 'below-a-file.json'), {})).toThrow();
  expect(readJsonWithBackup(file, isRecord)?.data).toEqual({ n: 1 });
});

test.skipIf(process.platform === 'win32')(
  'a write for which the disk has too little room fails, and the old content stays',
  () => {
    writeJsonWithBackup(file, { n: 1 });
    // The text alone has 4000 characters, far more than the one block allowed. `JSON.stringify`
    // turns the paths into string literals that are valid in the script.
    const script = `
      const { writeJsonWithBackup } = await import(${JSON.stringify(path.join(import.meta.dirname, 'json-backup.ts'))});
      writeJsonWithBackup(${JSON.stringify(file)}, { n: 2, text: 'long'.repeat(1000) });`;
    // A file may grow to one block. What goes beyond it fails as it does on a full disk.
    const shell = 'ulimit -f 1 && exec "$0" --input-type=module -e "$1"';
    // Uses a process of its own, since the size limit would otherwise hit the test runner too. In
    // the shell, `$0` is the path of Node and `$1` the script, which so needs no quoting.
    const { stderr } = spawnSync('sh', ['-c', shell, process.execPath, script], {
      encoding: 'utf8',
    });
    expect(stderr).toContain('EFBIG');
    expect(readJsonWithBackup(file, isRecord)).toEqual({ data: { n: 1 }, source: 'live' });
  },
);
