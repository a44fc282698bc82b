/*
 * Checks the repairs offered after a crash, first the rewriting of the text of fml.toml alone,
 * then whole fixes applied to a real temporary folder. Each fix test gets a new folder and its own
 * tools, so no file carries over from one test to the next.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { CrashFixId } from '../../../bridge/records/crash.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { applyCrashFix, type CrashFixTools } from './crash-fixes.ts';
import { rewriteFmlToml } from './fml-toml.ts';

describe('fml.toml', () => {
  // Each row holds the old text, the new text and the keys that changed. A "#" inside quotes must
  // not be taken for a comment, and a quoted key counts as the same key. A key inside a table is a
  // different one: the missing key is added above "[dependencies]" and the comments that belong to
  // it, and the one within stays true.
  it.each<[string, string, string, string[]]>([
    ['an empty file', '', 'earlyWindowControl = false\n', ['earlyWindowControl']],
    [
      'a value with a comment',
      'earlyWindowControl = true # "#" shows a window\nother = 1\n',
      'earlyWindowControl = false # "#" shows a window\nother = 1\n',
      ['earlyWindowControl'],
    ],
    ['a value that is right', '"earlyWindowControl"=false', '"earlyWindowControl"=false', []],
    [
      'the older keys, tables and their comments',
      'splashscreen = true\nearlyWindowProvider = "my\\"#window" # mine\n\n# Versions\n# of mods\n[dependencies]\nearlyWindowControl = true\n',
      'splashscreen = false\nearlyWindowProvider = "none" # mine\nearlyWindowControl = false\n\n# Versions\n# of mods\n[dependencies]\nearlyWindowControl = true\n',
      ['splashscreen', 'earlyWindowProvider', 'earlyWindowControl'],
    ],
    [
      'the line ends of Windows and no last one',
      'maxThreads = -1\r\nversionCheck = true',
      'maxThreads = -1\r\nversionCheck = true\r\nearlyWindowControl = false',
      ['earlyWindowControl'],
    ],
  ])('keeps all else: %s', (_name, text, expected, changedKeys) => {
    expect(rewriteFmlToml(text)).toEqual({ text: expected, changedKeys });
    // The result fed in again must come back unchanged, with no changed keys. The fix relies on
    // this to tell that nothing is left to do.
    expect(rewriteFmlToml(expected)).toEqual({ text: expected, changedKeys: [] });
  });
});

describe('a fix', () => {
  let directory: string;
  let tools: CrashFixTools;
  beforeEach(() => {
    directory = mkdtempSync(path.join(tmpdir(), 'fixes-'));
    const instance = { id: 'one', name: 'One', directory } as InstanceRecord;
    tools = {
      getInstance: (id) => (id === 'one' ? instance : null),
      // Rejects instead of returning a result, to show that a fix which fails later on is still
      // answered with a reason.
      enableDedicatedGpu: () => Promise.reject(new Error('the list could not be saved')),
    };
  });
  afterEach(() => rmSync(directory, { recursive: true }));
  // A function, because the folder is known only once `beforeEach` has run.
  const toml = () => path.join(directory, 'config', 'fml.toml');

  it('makes the file, changes it, and keeps the one before', async () => {
    const fix = () => applyCrashFix('one', 'disable_early_window', tools);
    expect(await fix()).toEqual({ ok: true, changed: true });
    expect(readFileSync(toml(), 'utf8')).toBe('earlyWindowControl = false\n');
    expect(await fix()).toEqual({ ok: true, changed: false });
    writeFileSync(toml(), 'earlyWindowControl = true\n');
    expect(await fix()).toEqual({ ok: true, changed: true });
    // The copy holds the text from just before the last change. The temporary file must be gone
    // after the replacement.
    expect(readFileSync(`${toml()}.bak`, 'utf8')).toBe('earlyWindowControl = true\n');
    expect(existsSync(`${toml()}.tmp`)).toBe(false);
  });

  it('tells why it failed', async () => {
    // A folder in place of the file exists but can't be read as text, which makes the reading fail
    // on every system.
    mkdirSync(toml(), { recursive: true });
    // The cast lets through an id that the type forbids, as could arrive at run time.
    const failure = async (id: string, fix: string) => applyCrashFix(id, fix as CrashFixId, tools);
    expect(await failure('one', 'toString')).toEqual({ ok: false, reason: 'unknown-fix' });
    expect(await failure('two', 'disable_early_window')).toEqual({
      ok: false,
      reason: 'instance-not-found',
    });
    expect(await failure('one', 'disable_early_window')).toEqual({
      ok: false,
      reason: 'read-failed',
    });
    expect(await failure('one', 'use_dedicated_gpu')).toEqual({
      ok: false,
      reason: 'write-failed',
    });
  });
});
