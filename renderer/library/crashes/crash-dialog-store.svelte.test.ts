/*
 * Drives a fresh CrashDialogStore through fixes and uploads, with the back end's answers set by
 * each test. Requests are often started without waiting, so that the state in between can be
 * checked before the answer arrives. The last test covers answers that come after the dialog has
 * moved on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CrashFixResult, ShareLogResult } from '../../../bridge/records/crash.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { CrashDialogStore } from './crash-dialog-store.svelte.ts';

const FIX = 'disable_early_window';
const crash = { instanceId: 'meadow', instanceName: 'Meadow', filename: 'crash-1.txt' };
const url = 'https://paste.example/a';

let store: CrashDialogStore;

beforeEach(() => {
  // Thrown requests are logged by the store, and one case below throws on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  store = new CrashDialogStore();
  store.show(crash);
});

afterEach(() => vi.restoreAllMocks());

// The reason decides the state: "not-applicable" is among those that no further try can change,
// "read-failed" isn't, and a thrown error counts as "error" too.
test.each<[string, () => CrashFixResult]>([
  ['done', () => ({ ok: true, changed: false })],
  ['unavailable', () => ({ ok: false, reason: 'not-applicable' })],
  ['error', () => ({ ok: false, reason: 'read-failed' })],
  [
    'error',
    () => {
      throw new Error('gone');
    },
  ],
])('a fix ends as "%s"', async (state, applyCrashFix) => {
  fakeApi.answer({ game: { applyCrashFix } });
  const first = store.applyFix(FIX);
  // The first call has set "applying" before its first await, so this one returns at once and only
  // one request is recorded.
  void store.applyFix(FIX);
  expect(store.fixState(FIX)).toBe('applying');
  await first;
  expect(store.fixState(FIX)).toBe(state);
  expect(store.anyFixApplied).toBe(state === 'done');
  expect(fakeApi.calls('game.applyCrashFix')).toEqual([['meadow', FIX]]);

  // Even the same crash object, shown again, starts with no fix states.
  store.show(crash);
  expect(store.fixState(FIX)).toBe('idle');
});

test('a failed upload tells why, and the next one begins anew', async () => {
  // The fake answer reads this variable at each request, so assigning it anew changes the second
  // result.
  let result: ShareLogResult = { success: false, error: 'rate_limited' };
  fakeApi.answer({ game: { shareCrashReport: () => result } });
  await store.share();
  expect(store).toMatchObject({ shareState: 'error', shareError: 'rate_limited', shareUrl: null });

  result = { success: true, id: 'a', url, raw: url };
  const next = store.share();
  expect(store).toMatchObject({ shareState: 'uploading', shareError: null });
  await next;
  expect(store).toMatchObject({ shareState: 'done', shareUrl: url, insights: null });
});

test('without a report the log is shared, unless it is blank', async () => {
  store.show({ instanceId: 'meadow', instanceName: 'Meadow' });
  // This crash has no filename, so share() ends before any upload and the state stays "idle".
  await store.share();
  await store.shareLogs(' \n\n');
  expect(store.shareState).toBe('idle');
  await store.shareLogs('Goodbye\n');
  expect(fakeApi.calls('game.shareLog')).toEqual([['meadow', 'Goodbye\n']]);
  expect(fakeApi.calls('game.shareCrashReport')).toEqual([]);
});

// The two cases fail different halves of the store's check: another crash replaces the data, while
// closing keeps the data and only clears the open flag.
test.each<[string, () => void]>([
  ['another crash', () => store.show({ ...crash, filename: 'crash-2.txt' })],
  ['nothing', () => store.close()],
])('late answers change nothing while %s is on screen', async (_, turn) => {
  fakeApi.answer({ game: { shareCrashReport: () => ({ success: true, id: 'a', url, raw: url }) } });
  const late = [store.share(), store.applyFix(FIX)];
  turn();
  await Promise.all(late);
  expect(store).toMatchObject({ shareState: 'idle', shareUrl: null, anyFixApplied: false });
});
