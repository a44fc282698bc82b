import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { Installation } from '../../main/platform/installation.ts';
import { until } from '../../tests/until.ts';
import { writeStarter } from './starter.ts';

let folder: string;
let installation: Installation;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'starter-'));
  writeStarter(folder);
  writeFileSync(path.join(folder, 'current'), '1.0.0\n');
  addVersion('1.0.0', 'echo "old $3"');
  installation = Installation.of(path.join(folder, 'versions/1.0.0'))!;
});
afterEach(() => rmSync(folder, { recursive: true }));

function addVersion(version: string, script: string): void {
  const runtime = path.join(folder, 'versions', version, 'runtime');
  mkdirSync(runtime, { recursive: true });
  writeFileSync(path.join(runtime, 'node'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

function start(): { printed: string; current: string } {
  const printed = execFileSync(path.join(folder, 'tarnwick'), ['two words'], { encoding: 'utf8' });
  return { printed, current: readFileSync(path.join(folder, 'current'), 'utf8').trim() };
}

test('a new version that fails before its first window gives way to the one before', () => {
  addVersion('2.0.0', 'echo "new $3"; exit 1');
  installation.activate('2.0.0');
  expect(start()).toEqual({ printed: 'new two words\nold two words\n', current: '1.0.0' });
  expect(start()).toEqual({ printed: 'old two words\n', current: '1.0.0' });
});

test('a new version stays once it has worked', () => {
  addVersion('2.0.0', 'echo new');
  installation.activate('2.0.0');
  expect(start()).toEqual({ printed: 'new\n', current: '2.0.0' });
  installation.confirm();
  addVersion('2.0.0', 'echo new; exit 1');
  expect(start).toThrow('Command failed');
  expect(readFileSync(path.join(folder, 'current'), 'utf8')).toBe('2.0.0\n');
});

test('a new version that is killed in the tray stays, and gives way when its window then fails', () => {
  addVersion('2.0.0', 'echo "new $3"; kill -9 $$');
  installation.activate('2.0.0');
  installation.pauseTrial();
  expect(start).toThrow('Command failed');
  expect(installation.isNeeded('1.0.0')).toBe(true);
  installation.resumeTrial();
  expect(start()).toEqual({ printed: 'new two words\nold two words\n', current: '1.0.0' });
});

describe.skipIf(process.platform !== 'linux')('on macOS', () => {
  let trace: string;
  beforeEach(() => {
    writeStarter(folder, 'darwin');
    trace = path.join(folder, 'trace');
    const tools = path.join(folder, 'tools');
    mkdirSync(tools);
    for (const tool of ['xattr', 'osascript']) {
      writeFileSync(path.join(tools, tool), `#!/bin/sh\necho "$@" >> "${trace}"\n`, {
        mode: 0o755,
      });
    }
    vi.stubEnv('PATH', `${tools}:${process.env.PATH}`);
  });
  afterEach(() => vi.unstubAllEnvs());

  test('the starter takes away the marks of a download, and lets go of its terminal', async () => {
    const run = `sleep 0.5; [ -t 1 ] || echo "runs $3" >> "${trace}"`;
    addVersion('1.0.0', `[ "$1" = --version ] && exit; ${run}`);
    // Its terminal closes as soon as the starter has ended.
    execFileSync('script', ['-qec', `"${folder}/tarnwick" "two words"`, '/dev/null']);
    const mark = 'com.apple.quarantine';
    const lines = [`-p ${mark} ${folder}/current`, `-dr ${mark} ${folder}`];
    await until(() =>
      expect(readFileSync(trace, 'utf8').split('\n')).toEqual([
        ...lines,
        ...lines,
        'runs two words',
        '',
      ]),
    );
  });

  test('a runtime that can’t run says what it needs, unless its version is on trial', () => {
    addVersion('2.0.0', 'exit 1');
    installation.activate('2.0.0');
    expect(start().printed).toBe('old two words\n');
    expect(readFileSync(trace, 'utf8')).not.toContain('needs macOS');
    addVersion('1.0.0', 'exit 1');
    expect(start).toThrow('Command failed');
    expect(readFileSync(trace, 'utf8')).toContain('needs macOS');
  });
});
