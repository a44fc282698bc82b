import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { setPlatform } from '../../platform/current.ts';
import { Installation } from '../../platform/installation.ts';
import { RecordingWindow } from '../../platform/recording-windows.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { buildSettings } from '../build-settings.ts';
import { replaceEndpoints } from '../endpoints.ts';
import { AppUpdater } from './app-updater.ts';
import { startTrial } from './updater-service.ts';
import { VersionTrial } from './version-trial.ts';

const MINUTE = 60_000;

let folder: string;
let clock: ManualClock;
let manager: { works: boolean; hasHeardFromMaker: boolean; confirmVersion: () => Promise<void> };
let isBusy: boolean;
let restarts: number;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'version-trial-'));
  writeFileSync(path.join(folder, 'current'), '2.0.0\n');
  writeFileSync(path.join(folder, 'previous'), '1.0.0\n');
  clock = new ManualClock();
  isBusy = false;
  restarts = 0;
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/** A run of a version, and its window that is about to open. */
function run(version = '2.0.0') {
  const installation = new Installation(folder, version);
  manager = {
    works: false,
    hasHeardFromMaker: false,
    confirmVersion: async () => installation.confirm(),
  };
  const trial = new VersionTrial({
    installation,
    manager,
    clock,
    isWorkGoingOn: () => isBusy,
    restart: () => {
      restarts++;
      trial.end();
    },
  });
  const window = new RecordingWindow(
    1,
    { page: '', width: 0, height: 0, minWidth: 0, minHeight: 0, backgroundColor: '' },
    () => {},
  );
  trial.follow(window);
  trial.begin();
  return { trial, window, installation };
}

/** The version that starts next, and the one to go back to, if any. */
function state(): string {
  const read = (name: string): string[] => {
    const file = path.join(folder, name);
    return existsSync(file) ? [`${name} ${readFileSync(file, 'utf8').trim()}`] : [];
  };
  return ['current', 'previous', 'previous-waiting'].flatMap(read).join(', ');
}

test('a version stays once it has worked for three minutes and heard from its maker', () => {
  const { window } = run();
  manager.works = true;
  clock.advance(2 * MINUTE);
  window.show();
  clock.advance(2 * MINUTE);
  manager.hasHeardFromMaker = true;
  expect(state()).toBe('current 2.0.0, previous 1.0.0');
  clock.advance(MINUTE);
  expect([state(), restarts]).toEqual(['current 2.0.0', 0]);
});

test('one that works, and could never be replaced, stays on trial', () => {
  run();
  manager.works = true;
  clock.advance(60 * MINUTE);
  expect([state(), restarts]).toEqual(['current 2.0.0, previous 1.0.0', 0]);
});

test('one that doesn’t work gives way, but not in the middle of something', () => {
  run();
  isBusy = true;
  clock.advance(60 * MINUTE);
  expect([state(), restarts]).toEqual(['current 2.0.0, previous 1.0.0', 0]);
  isBusy = false;
  clock.advance(3 * MINUTE);
  expect([state(), restarts]).toEqual(['current 1.0.0', 1]);
});

test('one that doesn’t work gives way at once when the player wants it again', () => {
  const { window, installation } = run();
  installation.pauseTrial();
  clock.advance(60 * MINUTE);
  window.show();
  expect([state(), restarts]).toEqual(['current 2.0.0, previous 1.0.0', 0]);
  window.on('closeRequested', (event) => event.prevent());
  clock.advance(MINUTE);
  window.close();
  window.hide();
  window.show();
  expect([state(), restarts]).toEqual(['current 1.0.0', 1]);
});

test('one that was closed while it loads gives way only when that happens again', () => {
  const { window } = run();
  window.on('closeRequested', (event) => event.prevent());
  window.show();
  for (const expected of ['current 2.0.0, previous 1.0.0', 'current 1.0.0']) {
    clock.advance(5000);
    window.close();
    window.hide();
    window.show();
    expect(state()).toBe(expected);
  }
});

test('one whose window a game takes away before the first screen is judged at the next showing', () => {
  const { trial, window } = run();
  window.show();
  isBusy = true;
  window.hide();
  // The computer is shut down.
  trial.end();
  expect(state()).toBe('current 2.0.0, previous-waiting 1.0.0');
  isBusy = false;
  window.show();
  expect(state()).toBe('current 2.0.0, previous 1.0.0');
  clock.advance(3 * MINUTE);
  expect([state(), restarts]).toEqual(['current 1.0.0', 1]);
});

test('one that has shown nothing for a minute gives way also when it was hidden during a game', () => {
  const { trial, window } = run();
  window.show();
  clock.advance(MINUTE);
  isBusy = true;
  window.hide();
  trial.end();
  expect(state()).toBe('current 1.0.0');
});

test('one that ends before its first screen gives way also during a game', () => {
  const { trial, window } = run();
  window.show();
  isBusy = true;
  window.destroy();
  trial.end();
  expect(state()).toBe('current 1.0.0');
});

test('one that was closed before it can have shown a screen is judged when the player wants it', () => {
  const { window } = run();
  window.on('closeRequested', (event) => event.prevent());
  const closeAfter = (ms: number) => {
    window.show();
    clock.advance(ms);
    window.close();
    window.hide();
    clock.advance(3 * MINUTE);
  };
  closeAfter(5000);
  expect([state(), restarts]).toEqual(['current 2.0.0, previous-waiting 1.0.0', 0]);
  closeAfter(MINUTE);
  expect([state(), restarts]).toEqual(['current 1.0.0', 1]);
});

test.each([
  ['works', 'current 2.0.0, previous-waiting 1.0.0'],
  ['doesn’t work yet', 'current 1.0.0'],
])('when one quits that %s, there is: %s', (how, expected) => {
  const { trial } = run();
  manager.works = how === 'works';
  trial.end();
  expect(state()).toBe(expected);
});

test('a paused trial goes on at the next start, and can end there', () => {
  const { trial } = run();
  manager.works = true;
  trial.end();
  const { installation } = run();
  expect(state()).toBe('current 2.0.0, previous 1.0.0');
  // Another user of the computer has quit.
  installation.pauseTrial();
  Object.assign(manager, { works: true, hasHeardFromMaker: true });
  clock.advance(3 * MINUTE);
  expect(state()).toBe('current 2.0.0');
});

test('an update that is installed at the end is on trial against the last version that worked', async () => {
  const platform = new RecordingPlatform();
  setPlatform(platform);
  const maker = 'https://host.example';
  replaceEndpoints({ UPDATER_MANIFEST_BASE_URL: maker, UPDATER_RELEASES_URL: maker });
  mkdirSync(path.join(folder, 'versions'));
  vi.spyOn(Installation, 'of').mockReturnValue(new Installation(folder, '2.0.0'));
  vi.spyOn(buildSettings, 'releaseKey', 'get').mockReturnValue('key');
  // This version is downloaded, and waits for the program's end.
  vi.spyOn(AppUpdater.prototype, 'staged', 'get').mockReturnValue('2.1.0');
  await startTrial();
  platform.app.quit();
  expect(state()).toBe('current 2.1.0, previous 1.0.0');
});

test('a version that somebody still runs decides nothing about the next one', () => {
  const { trial } = run('1.0.0');
  Object.assign(manager, { works: true, hasHeardFromMaker: true });
  clock.advance(3 * MINUTE);
  trial.end();
  manager.works = false;
  trial.end();
  expect(state()).toBe('current 2.0.0, previous 1.0.0');
});
