import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { evaluateUpdateLock, type LockFacts } from './update-lock.ts';
import { UpdaterStateFile } from './updater-state.ts';

const DAY = 24 * 60 * 60 * 1000;
const NOW = Date.UTC(2026, 11, 24);

let folder: string;
let now: number;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'updater-state-'));
  now = NOW;
});
afterEach(() => rmSync(folder, { recursive: true }));

const file = () => path.join(folder, 'state.bin');
const legacyFile = () => path.join(folder, 'state.json');
const open = (passPhrase = 'words') =>
  new UpdaterStateFile({ file: file(), legacyFile: legacyFile(), passPhrase, now: () => now });

test('the state survives, but no change by hand', () => {
  const state = open().load();
  expect(state).toMatchObject({ installedAt: NOW, channel: 'stable', hasEverVerified: false });
  now += DAY;
  open().save({ ...state, channel: 'beta', lastKnownLatestVersion: '4.1.0' });
  expect(open().load()).toMatchObject({ installedAt: NOW, channel: 'beta' });

  const bytes = readFileSync(file());
  expect(bytes.subarray(0, 5).toString('latin1')).toBe('TWUS\u0001');
  for (const at of [0, 4, 10, 20, 40]) {
    const changed = Buffer.from(bytes);
    changed[at]! ^= 1;
    writeFileSync(file(), changed);
    expect(open().load()).toMatchObject({ installedAt: now, channel: 'stable' });
  }
  writeFileSync(file(), bytes);
  expect(open('other words').load().installedAt).toBe(now);
});

test('the state of earlier versions is taken over, as far as it makes sense', () => {
  const stored = {
    installedAt: 5,
    lastVerifiedAt: -1,
    installAttemptCount: 'two',
    lastKnownLatestVersion: '4.0.0',
    channel: 'nightly',
  };
  writeFileSync(legacyFile(), JSON.stringify(stored));
  const state = {
    installedAt: 5,
    lastVerifiedAt: NOW,
    installAttemptCount: 0,
    hasEverVerified: true,
    channel: 'stable',
  };
  expect(open().load()).toMatchObject(state);
  rmSync(legacyFile());
  expect(open().load()).toMatchObject(state);
  expect(existsSync(file())).toBe(true);
});

test('a check counts also after the clock was set right, which never goes back', () => {
  const store = open();
  const state = store.load();
  now -= 2 * DAY;
  store.recordVerification(state);
  expect(state).toMatchObject({ lastVerifiedAt: NOW, hasEverVerified: true });
});

const usual: LockFacts = {
  now: NOW,
  version: '4.0.0',
  latestVersion: '4.1.0',
  minimumSupportedVersion: '3.0.0',
  installedAt: NOW - 30 * DAY,
  lastVerifiedAt: NOW - DAY,
  hasEverVerified: true,
  isFirstCheckOver: true,
};

test.each<[Partial<LockFacts>, boolean, string]>([
  [{}, false, 'none'],
  [{ now: Date.UTC(2026, 8, 14), minimumSupportedVersion: '5.0.0' }, false, 'clock-sanity'],
  [{ version: '4.2.0', minimumSupportedVersion: '5.0.0' }, false, 'ahead'],
  // The last answer of a maker who has stopped.
  [{ latestVersion: '0.0.0', lastVerifiedAt: NOW - 999 * DAY }, false, 'ahead'],
  [{ minimumSupportedVersion: '4.0.1', installedAt: NOW }, true, 'policy'],
  [{ hasEverVerified: false, installedAt: NOW }, true, 'unverified'],
  [{ hasEverVerified: false, isFirstCheckOver: false, installedAt: NOW }, false, 'grace'],
  [{ lastVerifiedAt: NOW - 29 * DAY }, true, 'stale'],
  [{ lastVerifiedAt: NOW - 29 * DAY, installedAt: NOW - 6 * DAY }, false, 'grace'],
  [{ version: 'local', latestVersion: '', minimumSupportedVersion: undefined }, false, 'none'],
])('with %j the launcher is locked: %s, "%s"', (facts, locked, reason) => {
  expect(evaluateUpdateLock({ ...usual, ...facts })).toEqual({ locked, reason });
});
