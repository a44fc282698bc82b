/*
 * Tests how new files in an instance's folder are noticed and announced, against real files in a
 * temporary directory. The first tests drive the directory watcher itself, through its debounce,
 * its snapshot of existing files and an early end. The later ones listen on a page's API for what
 * the screenshot watcher and the crash reports send. Each test gets its own directory, instance
 * and page.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type { CrashReport } from '../../../bridge/records/crash.ts';
import type { ScreenshotAdded } from '../../../bridge/records/instance-files.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { logged } from '../../../tests/logged.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import { until } from '../../../tests/until.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { emitCrashReport } from '../crash/crash-reports.ts';
import { InstanceDirectoryWatcher } from './directory-watcher.ts';
import { getScreenshotWatcher } from './screenshot-watcher.ts';

let directory: string;
let instance: InstanceRecord;
let api: Api;

beforeEach(() => {
  directory = mkdtempSync(path.join(tmpdir(), 'watched-'));
  // Only these three fields are filled in. Code under test that reads another one gets undefined,
  // which the cast hides from the type checker.
  instance = { id: 'one', name: 'One', directory } as InstanceRecord;
  api = openPage(new RecordingPlatform());
});
afterEach(() => rmSync(directory, { recursive: true }));

/**
 * Creates missing parent folders too, so a test decides by its first write whether the watched
 * folder exists before the watch starts.
 */
const write = (name: string, text = 'x'): string => {
  const file = path.join(directory, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
};

it('reports new files, one at a time and none that was there before', async () => {
  const clock = new ManualClock();
  const seen: string[] = [];
  const watcher = new InstanceDirectoryWatcher({
    scope: 'Test',
    resolveDir: () => path.join(directory, 'reports'),
    fileFilter: /\.txt$/,
    snapshotExisting: true,
    debounceMs: 3000,
    settleMs: 50,
    clock,
    onFile: (_instance, file) => seen.push(path.basename(file)),
  });
  write('reports/old.txt');
  // Two watches of the same instance at once must act as one: later each name is expected in the
  // list just once.
  await Promise.all([watcher.watch(instance), watcher.watch(instance)]);
  // Removed so that the write further down creates it anew. The name must still stay out of the
  // list.
  rmSync(path.join(directory, 'reports/old.txt'));
  const appears = async (name: string, ...expected: string[]): Promise<void> => {
    write(`reports/${name}`);
    // Compares the whole list, so an unwanted report of an earlier file fails here as well.
    await until(() => expect(seen).toEqual(expected));
  };
  write('reports/other.log');
  await appears('first.txt', 'first.txt');
  // One millisecond short of the debounce of 3000, counted from first.txt. What is written now
  // must be dropped, and the advance by 1 below opens the way for later.txt.
  clock.advance(2999);
  write('reports/old.txt');
  write('reports/soon.txt');
  // Waits until the watcher has really seen the file. Otherwise the clock could move on first, and
  // soon.txt would be reported.
  await until(() => expect(logged()).toContain('Debounced soon.txt'));
  clock.advance(1);
  await appears('later.txt', 'first.txt', 'later.txt');

  await watcher.unwatch('one');
  clock.advance(5000);
  // Written while nobody watches, so the snapshot of the next watch has to count it as old.
  write('reports/after.txt');
  await watcher.watch(instance);
  await appears('again.txt', 'first.txt', 'later.txt', 'again.txt');
  await watcher.disposeAll();
});

it('leaves no watch behind when the game ends at once', async () => {
  const seen: string[] = [];
  const watcher = new InstanceDirectoryWatcher({
    scope: 'Test',
    resolveDir: () => path.join(directory, 'new'),
    fileFilter: /./,
    settleMs: 50,
    onFile: (_instance, file) => seen.push(file),
  });
  const starting = watcher.watch(instance);
  // Ends the watch while its start is still under way, which must not leave a watch running
  // afterwards.
  await watcher.unwatch('one');
  await starting;
  write('new/file');
  // Real time, as no clock is passed in. It is well beyond the 50 ms of settling, so a leftover
  // watch would have reported the file.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(seen).toEqual([]);
});

it('reports nothing old when the game ends at once', async () => {
  const seen: string[] = [];
  write('reports/old.txt');
  const watcher = new InstanceDirectoryWatcher({
    scope: 'Test',
    resolveDir: () => path.join(directory, 'reports'),
    fileFilter: /./,
    snapshotExisting: true,
    onFile: (_instance, file) => seen.push(file),
  });
  const starting = watcher.watch(instance);
  // Looks again before the start has been awaited. The file from before must not be taken for a
  // new one even then.
  await watcher.lookAgain('one');
  await watcher.unwatch('one');
  await starting;
  expect(seen).toEqual([]);
});

it('announces a new screenshot', async () => {
  const heard: ScreenshotAdded[] = [];
  api.instances.onScreenshotAdded((screenshot) => heard.push(screenshot));
  await getScreenshotWatcher().watch(instance);
  // The filter ignores case, so ".PNG" counts, while the ".jpg" is left out. In the address the
  // space becomes "%20" but the parentheses stay, as encodeURIComponent doesn't touch them.
  write('screenshots/2026-01-03 (1).PNG', 'picture');
  write('screenshots/picture.jpg');
  await until(() => expect(heard).toHaveLength(1));
  await getScreenshotWatcher().disposeAll();
  expect(heard[0]).toMatchObject({
    instanceId: 'one',
    name: '2026-01-03 (1).PNG',
    size: 7,
    url: 'quenfall-screenshot://one/2026-01-03%20(1).PNG',
  });
});

describe('a crash report', () => {
  let heard: CrashReport[];
  beforeEach(() => {
    heard = [];
    api.game.onCrashDetected((report) => heard.push(report));
  });

  it('is shown without secrets, and cut off if it is very long', async () => {
    // The token "a:b" grows from 3 to 16 characters, so the text has 600,013. Cut at 524,288, it
    // loses 75,725.
    const file = write('crash-reports/crash-1-client.txt', '(Session ID is a:b)'.padEnd(600_000));
    // Windows gives folders a second, short name, by which some games know theirs.
    const named = '/Users/UKASZ~1/crash-reports/crash-1-client.txt';
    // The path starts in a folder that isn't the instance's, yet the report is found: fullPath
    // below is the one inside the instance's directory.
    expect(await emitCrashReport(instance, named)).toBe(true);
    const [report] = heard;
    expect(report).toMatchObject({ instanceName: 'One', filename: path.basename(file) });
    expect(report?.fullPath).toBe(file);
    expect(report?.content).toMatch(/^\(Session ID is <REDACTED_TOKEN>\)/);
    // The replacement is 13 characters longer.
    expect(report?.content.slice(524_288)).toBe('\n\n[... truncated 75725 chars]');
  });

  it.each([
    'crash-1.txt',
    '../crash-1.txt',
    'crash-reports/../crash-1.txt',
    'crash-reports/latest.log',
    'crash-reports/crash-missing.txt',
    'crash-reports',
  ])('is not taken from %s', async (name) => {
    // Both files exist, so the names that point to them are refused for where or what they are,
    // not because nothing is there.
    write('crash-1.txt');
    write('crash-reports/latest.log');
    expect(await emitCrashReport(instance, name)).toBe(false);
    expect(heard).toEqual([]);
  });
});
