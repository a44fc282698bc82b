/*
 * Runs `prepareProfile` on a fresh temporary profile for each test, with the shared platform flag
 * set to Windows, and checks which files exist afterwards.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { platformInfo } from '../../base/platform-info.ts';
import { prepareProfile } from './profile.ts';

/**
 * Read before `beforeEach` overwrites the shared object, so that `afterEach` can restore the real
 * value.
 */
const { isWindows } = platformInfo;
let folder: string;
let history: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'profile-'));
  history = path.join(folder, 'Default', 'History');
  // The tests create `history` without making its parent folder, so it must exist already.
  mkdirSync(path.dirname(history));
  Object.assign(platformInfo, { isWindows: true });
});
afterEach(() => {
  Object.assign(platformInfo, { isWindows });
  rmSync(folder, { recursive: true });
});

function prepare(): void {
  const first = { address: 'https://tarnwick.localhost/', place: undefined };
  prepareProfile(folder, { secureDns: [], first });
}

test('on Windows, the browser starts without its list of earlier downloads', () => {
  writeFileSync(history, '');
  prepare();
  expect(existsSync(history)).toBe(false);
});

test('a list of downloads that can’t be deleted keeps no browser from starting', () => {
  mkdirSync(history);
  prepare();
  // A failed write is only logged, not thrown, so the file itself has to be checked.
  expect(existsSync(path.join(folder, 'Default', 'Preferences'))).toBe(true);
});
