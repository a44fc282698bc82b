import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Installation } from '../../main/platform/installation.ts';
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
