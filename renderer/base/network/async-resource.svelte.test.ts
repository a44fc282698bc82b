/*
 * Checks when a resource sends requests, and which answer it keeps. Fake timers control both the
 * age of data and the waits before retries, so no test really waits. Most tests count the requests
 * of a scripted source; the one about late answers settles its promises by hand. Warnings are
 * silenced because failures are expected here.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeApi } from '../testing/fake-api.ts';
import { createAsyncResource } from './async-resource.svelte.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Answers one request after the other; a text makes its request fail. */
function source(...answers: (number | string)[]) {
  const state = { requests: 0 };
  const fetch = async () => {
    // After the last answer, that one repeats, so a source with a single text fails every time.
    const answer = answers[Math.min(state.requests++, answers.length - 1)];
    if (typeof answer === 'string') throw new Error(answer);
    return answer!;
  };
  return Object.assign(fetch, { state });
}

test('fresh data is kept, a failure leaves it, and a forced load asks again', async () => {
  const fetch = source(1, 'timeout: too slow', 2);
  const resource = createAsyncResource({ fetch, ttlMs: 1000 });
  await resource.load();
  await resource.load();
  expect(fetch.state.requests).toBe(1);

  // The fake clock also moves `Date.now`, so the data has now reached its full `ttlMs` and is no
  // longer fresh.
  vi.advanceTimersByTime(1000);
  await resource.load();
  expect(resource).toMatchObject({ data: 1, error: 'timeout: too slow', errorKind: 'retryable' });

  await resource.load({ force: true });
  expect(resource).toMatchObject({ data: 2, error: null, errorKind: null });
});

// Four requests are the first and three retries. The waits are about 2, 4 and 8 seconds, each
// varied by up to a quarter, so 120 seconds cover them all. An error without a known kind counts
// as retryable.
test.each([
  ['http-5xx: down', 4],
  ['no kind at all', 4],
  ['http-4xx: refused', 1],
  ['Rate-Limited: later', 1],
])('"%s" leads to %i requests with three retries', async (error, requests) => {
  const fetch = source(error);
  const resource = createAsyncResource({ fetch, maxAutoRetries: 3 });
  await resource.load();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(fetch.state.requests).toBe(requests);
});

// This `fetch` ignores its abort signal, so the first request still answers after `retryNow` has
// cancelled it. The resource must drop that answer itself.
test('a retry in the middle of a request wins over its late answer', async () => {
  const answers: ((value: string) => void)[] = [];
  const resource = createAsyncResource({
    fetch: () => new Promise<string>((resolve) => answers.push(resolve)),
  });
  void resource.load();
  resource.retryNow();
  answers[1]!('new');
  // Advancing by 0 moves no time, but lets waiting promises continue.
  await vi.advanceTimersByTimeAsync(0);
  answers[0]!('old');
  await vi.advanceTimersByTimeAsync(0);
  expect(resource).toMatchObject({ data: 'new', isLoading: false });
});

// Automatic retries are off by default, so the second request can only come from the reconnection.
test('only what failed is loaded again once the machine is back online', async () => {
  const failing = source('http-4xx: refused', 1);
  const fine = source(1);
  const resources = [failing, fine].map((fetch) => createAsyncResource({ fetch }));
  await Promise.all(resources.map((resource) => resource.load()));
  fakeApi.setOnline(false);
  fakeApi.setOnline(true);
  await vi.advanceTimersByTimeAsync(0);
  expect([failing.state.requests, fine.state.requests]).toEqual([2, 1]);
});

test('an effect that loads does not run again when the load fails', async () => {
  const fetch = source('http-5xx: down');
  const resource = createAsyncResource({ fetch });
  // An effect outside a component needs a root, which `stop` later ends.
  const stop = $effect.root(() => {
    $effect(() => void resource.load());
  });
  await vi.advanceTimersByTimeAsync(0);
  // If `load` made the effect depend on the state it changes, the effect would run again here and
  // send a second request.
  flushSync();
  await vi.advanceTimersByTimeAsync(0);
  expect(fetch.state.requests).toBe(1);
  stop();
});
