/*
 * Shows the downloads panel and feeds it by writing rows straight into the shared store, without
 * events from the back end. Most tests are about time and order: when ended rows leave, what keeps
 * them, and how the list is sorted. Timers are faked, so a test can stop one millisecond before a
 * row goes.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { downloadsStore, newInstanceRow } from './downloads-store.svelte.ts';
import DownloadsPanel from './DownloadsPanel.svelte';

const rows = downloadsStore.instanceDownloads;

beforeEach(() => {
  vi.useFakeTimers();
  show(DownloadsPanel, {});
});
afterEach(() => {
  rows.clear();
  vi.useRealTimers();
});

/**
 * Replaces the whole row and keeps nothing from an earlier one with the same id. Two calls for one
 * id, first without a status and then with "completed" or "error", play an installation that the
 * panel has seen running and then end.
 */
function put(id: string, fields: Partial<ReturnType<typeof newInstanceRow>> = {}): void {
  rows.set(id, { ...newInstanceRow(id, `Name of ${id}`), phase: 'preparing', ...fields });
  flushSync();
}

function pass(ms: number): void {
  vi.advanceTimersByTime(ms);
  flushSync();
}

const texts = () =>
  [...document.querySelectorAll('section li')].map((line) => line.textContent.replace(/\s+/g, ' '));

// The first 4000 ms don't count in the end: opening the list holds the row for a minute, and
// closing it starts a full five seconds again. At 4999 ms the row is still there, one more
// millisecond removes it.
test('finished downloads disappear after five seconds, unless the list is open', () => {
  put('a');
  put('a', { status: 'completed' });
  pass(4000);
  press('Downloads');
  pass(60_000);
  expect(rows.size).toBe(1);
  press('Downloads');
  pass(4999);
  expect(rows.size).toBe(1);
  pass(1);
  expect(rows.size).toBe(0);
});

test('a new installation keeps the ended ones on screen', () => {
  put('a');
  put('a', { status: 'error' });
  pass(4000);
  // Comes 1000 ms before the ended row would leave; ten seconds later both rows are still there.
  put('b');
  pass(10_000);
  expect(rows.size).toBe(2);
});

// There is only one call of put, so the panel meets this row already failed and never starts its
// countdown.
test('a failed download that was never seen running stays until it is dismissed', () => {
  put('a', { status: 'error' });
  pass(60_000);
  expect(rows.size).toBe(1);
  press('Dismiss');
  expect(rows.size).toBe(0);
});

test('the list closes with its last row, and doesn’t open by itself for the next one', () => {
  put('a', { status: 'error' });
  press('Downloads');
  press('Remove failed download');
  put('b');
  expect(findButton('Downloads')?.getAttribute('aria-expanded')).toBe('false');
});

// The rows are added almost in reverse, so insertion order can't pass for sorting. 12.6 is rounded
// to 13%, the code before the colon of an error isn't shown, and a cancelled row has no error text
// after its label.
test('running downloads come first, then those that wait, have failed and are done', () => {
  put('done', { status: 'completed' });
  put('failed', { status: 'error', error: 'http-5xx: the service is down' });
  put('stopped', { status: 'error', phase: 'cancelled', error: 'Installation cancelled' });
  put('waiting', { phase: 'queued', queuePosition: 2 });
  put('running', { phase: 'downloading_client', percentage: 12.6 });
  press('Downloads');
  expect(texts()).toEqual([
    expect.stringMatching(/running Downloading.*13%/),
    expect.stringContaining('waiting Queued - Position 2'),
    expect.stringMatching(/failed Failed the service is down/),
    expect.stringMatching(/stopped Cancelled $/),
    expect.stringContaining('done Ready'),
  ]);
});

test('a double click cancels one installation, not the next one that moves up too', () => {
  put('a');
  press('Downloads');
  // A click count of 2 means the second press, which may land on a row that has just moved up.
  const secondPress = new MouseEvent('click', { bubbles: true, detail: 2 });
  findButton('Cancel installation')!.dispatchEvent(secondPress);
  expect(fakeApi.calls('installation.cancel')).toEqual([]);
});

test('a refused cancellation gives the button back', async () => {
  put('a');
  press('Downloads');
  // The real resolver is put here only when the panel calls cancel, so the button must be pressed
  // before `answer` is used.
  let answer = (_cancelled: boolean) => {};
  fakeApi.answer({
    installation: { cancel: () => new Promise((resolve) => (answer = resolve)) },
  });
  press('Cancel installation');
  expect(findButton('Cancelling...')?.disabled).toBe(true);
  answer(false);
  await vi.advanceTimersByTimeAsync(0);
  flushSync();
  expect(findButton('Cancel installation')?.disabled).toBe(false);
});
