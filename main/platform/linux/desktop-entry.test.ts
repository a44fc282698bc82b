/*
 * Checks that a desktop entry is written, read back and left alone when nothing has changed, and
 * that the desktop's own launcher runs the command it holds. Each test works in a temporary folder
 * of its own and deletes it at the end. The second one needs the `gio` program and is skipped
 * without it.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { findProgram } from '../../../tests/programs.js';
import { until } from '../../../tests/until.ts';
import {
  desktopEntry,
  execLine,
  keepProgramEntry,
  parseExecLine,
  type ProgramEntry,
} from './desktop-entry.ts';

test('the desktop learns how the program looks and starts, and is told anew only of changes', () => {
  const dataHome = mkdtempSync(path.join(tmpdir(), 'entry-'));
  const entry: ProgramEntry = {
    dataHome,
    command: ['/opt/my "games"/tarnwick'],
    iconFile: '/opt/icon.png',
    browser: '/usr/bin/chromium',
  };
  const file = path.join(dataHome, 'applications', 'tarnwick.desktop');
  keepProgramEntry(entry);
  const text = readFileSync(file, 'utf8');
  expect(parseExecLine(text)).toEqual(entry.command);
  expect(text).toContain('\nTryExec=/opt/my "games"/tarnwick\nIcon=/opt/icon.png\n');
  expect(text).toContain('\nStartupWMClass=chrome-tarnwick.localhost__-Default\n');

  // Dates the file to one second after 1970, so an unchanged `mtimeMs` of 1000 shows that the
  // second call wrote nothing.
  utimesSync(file, 1, 1);
  keepProgramEntry(entry);
  expect(statSync(file).mtimeMs).toBe(1000);
  keepProgramEntry({ ...entry, browser: '/usr/bin/microsoft-edge' });
  expect(readFileSync(file, 'utf8')).toContain('=msedge-');
  rmSync(dataHome, { recursive: true });
});

test.skipIf(!findProgram('gio'))('GNOME starts a program whose path has a "%"', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), '100%-'));
  const [program, entry, trace] = ['program', 'a.desktop', 'trace'].map((name) =>
    path.join(folder, name),
  ) as [string, string, string];
  writeFileSync(program, `#!/bin/sh\necho "$1" > "${trace}"\n`, { mode: 0o755 });
  // The folder's name puts a "%" in the program's path, so the command starts with `env`; the
  // argument is stored as "50%%".
  writeFileSync(entry, desktopEntry({ Exec: execLine([program, '50%']) }));
  // The launcher may return before the program has written its trace, so the result is polled for.
  execFileSync('gio', ['launch', entry]);
  await until(() => expect(readFileSync(trace, 'utf8')).toBe('50%\n'));
  rmSync(folder, { recursive: true });
});
