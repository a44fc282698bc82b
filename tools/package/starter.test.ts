/*
 * Runs the real starter scripts in a temporary folder, where small shell scripts take the place of
 * each version's runtime. What these print and how they end shows which versions the starter ran,
 * and the file "current" shows which one it settled on. Each test begins with a working version
 * 1.0.0; `update` puts 2.0.0 on trial, and `start` runs the starter once. The tests for terminals
 * use the tool `script`, which runs a command in a terminal of its own.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { Installation } from '../../main/platform/installation.ts';
import { until } from '../../tests/until.ts';
import { writeStarter } from './starter.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'starter-'));
  writeStarter(folder);
  writeFileSync(path.join(folder, 'current'), '1.0.0\n');
  // The starter passes two arguments of its own before those of the user, so `$3` is the first
  // that the user gave.
  addVersion('1.0.0', 'echo "old $3"');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/**
 * A second call for the same version replaces its script, so a test can let a version fail that
 * worked before.
 */
function addVersion(version: string, script: string): void {
  const runtime = path.join(folder, 'versions', version, 'runtime');
  mkdirSync(runtime, { recursive: true });
  writeFileSync(path.join(runtime, 'node'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

/** Installs a version that is on trial from now on; returns the installation as that version sees it. */
function update(script: string): Installation {
  addVersion('2.0.0', script);
  Installation.of(path.join(folder, 'versions/1.0.0'))!.activate('2.0.0');
  return Installation.of(path.join(folder, 'versions/2.0.0'))!;
}

/** Puts a script in the place of programs of the system. */
function addTools(names: string[], script: string): void {
  const tools = path.join(folder, 'tools');
  mkdirSync(tools);
  for (const name of names) {
    writeFileSync(path.join(tools, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  // The folder comes first, so the starter finds these scripts before the system's programs of the
  // same names.
  vi.stubEnv('PATH', `${tools}:${process.env.PATH}`);
}

/**
 * Throws "Command failed" if the starter ends with another code than 0. The argument has a space
 * in it, to show that it arrives in one piece.
 */
function start(): { printed: string; current: string } {
  const printed = execFileSync(path.join(folder, 'tarnwick'), ['two words'], { encoding: 'utf8' });
  return { printed, current: readFileSync(path.join(folder, 'current'), 'utf8').trim() };
}

test('a new version that fails gives way to the one before', () => {
  update('echo "new $3"; exit 1');
  expect(start()).toEqual({ printed: 'new two words\nold two words\n', current: '1.0.0' });
  // The second start no longer tries 2.0.0, because the first has put back "current".
  expect(start()).toEqual({ printed: 'old two words\n', current: '1.0.0' });
});

test('a new version stays once it has worked', () => {
  const installation = update('echo new');
  expect(start()).toEqual({ printed: 'new\n', current: '2.0.0' });
  // This ends the trial, so the failure below is passed on instead of bringing back 1.0.0.
  installation.confirm();
  addVersion('2.0.0', 'echo new; exit 1');
  expect(start).toThrow('Command failed');
  expect(readFileSync(path.join(folder, 'current'), 'utf8')).toBe('2.0.0\n');
});

test('a new version that is killed in the tray stays, and gives way when its window then fails', () => {
  const installation = update('echo "new $3"; kill -9 $$');
  // While the trial is paused, being killed doesn't count against the version, but 1.0.0 must be
  // kept for when the trial goes on.
  installation.pauseTrial();
  expect(start).toThrow('Command failed');
  expect(installation.isNeeded('1.0.0')).toBe(true);
  installation.resumeTrial();
  expect(start()).toEqual({ printed: 'new two words\nold two words\n', current: '1.0.0' });
});

test('a player who may not write the folder gets the version before at each start', () => {
  update('echo new; exit 1');
  // With an `mv` that fails, the starter can't put back "current". It still starts 1.0.0, but the
  // next start tries 2.0.0 again.
  addTools(['mv'], 'exit 1');
  const both = { printed: 'new\nold two words\n', current: '2.0.0' };
  expect([start(), start()]).toEqual([both, both]);
});

test('an update that is installed by a program on its way out stays, however that ends', () => {
  // The program itself changes "current" while it runs. The starter must then leave the file
  // alone, or it would undo the newer update.
  update(`echo 3.0.0 > "${folder}/current"; exit 1`);
  expect(start).toThrow('Command failed');
  expect(readFileSync(path.join(folder, 'current'), 'utf8')).toBe('3.0.0\n');
});

describe.runIf(process.platform === 'linux')('in a terminal on Linux', () => {
  test('the program leaves its session, and so outlives it', async () => {
    vi.stubEnv('DISPLAY', ':0');
    const trace = path.join(folder, 'trace');
    // Field 6 of `stat` is the session, which equals the process's own number only if it leads a
    // session. The pause lets the starter end first.
    const run = `sleep 0.5; [ $(cut -d ' ' -f 6 /proc/$$/stat) = $$ ] && echo "runs $3" > "${trace}"`;
    // The starter also runs the runtime with `--version`, as a test; that call must not write the
    // trace.
    addVersion('1.0.0', `[ "$1" = --version ] && exit; ${run}`);
    // Takes away the right to execute, so this also shows that the starter works when it is run
    // through `sh`.
    chmodSync(path.join(folder, 'tarnwick'), 0o644);
    execFileSync('script', ['-qec', `sh "${folder}/tarnwick" "two words"`, '/dev/null']);
    await until(() => expect(readFileSync(trace, 'utf8')).toBe('runs two words\n'));
  });

  test.each([
    ['/own folder', '/data'],
    ['', '/data'],
    ['', ''],
  ])('the starter names the log (TARNWICK_HOME: "%s", XDG_DATA_HOME: "%s")', async (home, data) => {
    vi.stubEnv('DISPLAY', ':0');
    vi.stubEnv('TARNWICK_HOME', home);
    vi.stubEnv('XDG_DATA_HOME', data);
    // `paths.ts` works out its paths when it is loaded, so it must be loaded anew to see the
    // variables of this case. The starter has to come to the same path by itself.
    vi.resetModules();
    const { LOG_FILE } = await import('../../main/core/paths.ts');
    const command = `"${folder}/tarnwick"`;
    const printed = execFileSync('script', ['-qec', command, '/dev/null'], { encoding: 'utf8' });
    expect(printed.trim()).toBe(`If no window opens, this file tells why: ${LOG_FILE}`);
  });

  test('the starter also reaches its end in the background, where the terminal stops whoever prints', () => {
    vi.stubEnv('DISPLAY', ':0');
    // "wait" fails as soon as the starter is stopped.
    const command = `sh -mc 'stty tostop; "${folder}/tarnwick" & wait $!'`;
    // `-m` puts the starter into a background group, which `tostop` stops when it prints. `-e`
    // passes on the failure of `wait`, so `execFileSync` would throw.
    const printed = execFileSync('script', ['-qec', command, '/dev/null'], { encoding: 'utf8' });
    expect(printed).toContain('If no window opens');
  });

  test.each([
    ['there is no display', '', 'echo "no display"', 'no display'],
    ['the runtime can’t be run', ':0', 'echo "wrong system"; exit 1', 'wrong system'],
  ])('the terminal says so if %s', (_, display, script, message) => {
    vi.stubEnv('DISPLAY', display);
    // On a machine with Wayland, this variable would count as a display.
    vi.stubEnv('WAYLAND_DISPLAY', '');
    addVersion('1.0.0', script);
    // Without `|| true`, a starter that fails would make `execFileSync` throw before its text
    // could be compared.
    const command = `"${folder}/tarnwick" || true`;
    const printed = execFileSync('script', ['-qec', command, '/dev/null'], { encoding: 'utf8' });
    expect(printed.trim()).toBe(message);
  });
});

describe.skipIf(process.platform !== 'linux')('on macOS', () => {
  let trace: string;
  // Runs after the outer `beforeEach`, and so replaces the starter that was written there.
  beforeEach(() => {
    writeStarter(folder, 'darwin');
    trace = path.join(folder, 'trace');
    addTools(['xattr', 'osascript'], `echo "$@" >> "${trace}"`);
  });

  test('the starter takes away the marks of a download, and lets go of its terminal', async () => {
    // Writes only if the output is no terminal, so the trace stays without this line if the
    // starter doesn't let go.
    const run = `sleep 0.5; [ -t 1 ] || echo "runs $3" >> "${trace}"`;
    addVersion('1.0.0', `[ "$1" = --version ] && exit; ${run}`);
    // Its terminal closes as soon as the starter has ended.
    execFileSync('script', ['-qec', `"${folder}/tarnwick" "two words"`, '/dev/null']);
    const mark = 'com.apple.quarantine';
    const lines = [`-p ${mark} ${folder}/current`, `-dr ${mark} ${folder}`, 'runs two words', ''];
    await until(() => expect(readFileSync(trace, 'utf8').split('\n')).toEqual(lines));
  });

  test('a runtime that can’t run says what it needs, unless its version is on trial', () => {
    update('exit 1');
    expect(start().printed).toBe('old two words\n');
    expect(readFileSync(trace, 'utf8')).not.toContain('needs macOS');
    // Version 1.0.0 is no longer on trial and there is none to go back to, so now the player has
    // to be told.
    addVersion('1.0.0', 'exit 1');
    expect(start).toThrow('Command failed');
    expect(readFileSync(trace, 'utf8')).toContain('needs macOS');
  });
});
