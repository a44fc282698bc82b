/*
 * Runs a new `QuickplayStore` against a fake back end and fake timers, so that a test decides when
 * each request is answered. `getInstances` puts its `resolve` into `answers`; a test calls it with
 * entries, then awaits `later()` so that the store can go on. The last two tests pass plain
 * entries to `titleOf` and `shownEntries` instead.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { QuickplayEntry } from '../../../bridge/records/quickplay.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { shownEntries, titleOf } from './quickplay-entry.ts';
import { QuickplayStore } from './quickplay-store.svelte.ts';

const entry = (name: string, pinned = false): QuickplayEntry => ({
  id: name,
  name,
  type: 'singleplayer',
  epochLastPlayedTimeMs: 0,
  source: 'Java',
  pinned,
});

/** Answers one request after the other, when the test wants it. */
let answers: ((entries: QuickplayEntry[]) => void)[];
let store: QuickplayStore;

beforeEach(() => {
  vi.useFakeTimers();
  answers = [];
  fakeApi.answer({
    quickplay: { getInstances: () => new Promise((resolve) => answers.push(resolve)) },
  });
  // A new store has no account yet, so "alex" is not taken for the one already shown.
  store = new QuickplayStore();
});
afterEach(() => vi.useRealTimers());

/**
 * Even 0 ms is useful: awaiting it lets pending promise callbacks run.
 */
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const names = () => store.entries.map(({ name }) => name);

/**
 * The first wait lets the request reach `answers`, the second lets the store take in the answer.
 * `pop` leaves the list empty for the requests that follow.
 */
async function load(account: string, name: string): Promise<void> {
  void store.showAccount(account);
  await later();
  answers.pop()!([entry(name)]);
  await later();
}

test('the entries of one account slide away before those of the next appear', async () => {
  await load('alex', 'Meadow');
  expect([names(), store.shouldAnimate]).toEqual([['Meadow'], true]);
  store.clearAnimation();

  void store.showAccount('steve');
  expect([names(), store.shouldAnimate]).toEqual([[], true]);
  // The slide takes 350 ms, and the request for the next account goes out only after it.
  await later(349);
  expect(answers).toHaveLength(0);
  await later(1);
  answers[0]!([entry('Mine')]);
  await later();
  expect(names()).toEqual(['Mine']);

  void store.showAccount(null);
  await later(1000);
  expect([names(), answers.length]).toEqual([[], 1]);
});

test('the account given last wins, in whatever order the answers come', async () => {
  void store.showAccount('alex');
  void store.showAccount('steve');
  // With nothing on show there is no slide to wait for, so three requests are open. The first and
  // third are both for "alex", but only the third belongs to the latest change.
  void store.showAccount('alex');
  await later();
  answers[2]!([entry('of Alex')]);
  answers[1]!([entry('of Steve')]);
  await later();
  expect(names()).toEqual(['of Alex']);
});

test('entries that the back end has changed are shown without an animation', async () => {
  await load('alex', 'Meadow');
  fakeApi.fire('quickplay:updated', [entry('Mine', true), entry('Meadow')]);
  expect([names(), store.shouldAnimate]).toEqual([['Mine', 'Meadow'], false]);
});

test('codes for colours are removed from the names of worlds', async () => {
  await load('alex', '§6§lMeadow');
  // Without its code the second name is empty, so the id "§r" takes its place.
  fakeApi.fire('quickplay:updated', [entry('§6§lMeadow'), entry('§r')]);
  expect(names()).toEqual(['Meadow', '§r']);
});

test('entries that share a name show the address, or the world’s folder', () => {
  const named = (id: string, name: string, fields: Partial<QuickplayEntry> = {}) => ({
    ...entry(id),
    name,
    ...fields,
  });
  const game = { gamemode: 'survival', type: 'singleplayer' } as const;
  const entries = [
    named('mc.example', 'Minecraft Server', { type: 'multiplayer' }),
    named('10.0.0.1', 'Minecraft Server', { type: 'multiplayer' }),
    named('City (2)', 'City'),
    named('City', 'City'),
    named('7', 'City', { type: 'realms' }),
    named('New World', 'Home'),
    // A world in another instance, which the tile names.
    named('Home', 'Home', { javaInstance: { configId: 'attic', game } }),
  ];
  expect(entries.map((each) => titleOf(each, entries))).toEqual([
    'mc.example',
    '10.0.0.1',
    'City (2)',
    'City',
    'City',
    'Home',
    'Home',
  ]);
});

test('the more entries are pinned, the fewer recent ones are shown', () => {
  const pinned = Array.from({ length: 3 }, (_, index) => entry(`pinned ${index}`, true));
  const others = Array.from({ length: 7 }, (_, index) => entry(`other ${index}`));
  expect(shownEntries([...pinned, ...others]).recent).toHaveLength(5);
  // Nine pinned entries exceed the eight places. A plain 8 - 9 = -1 would make `slice` keep all
  // but the last recent entry.
  expect(shownEntries([...pinned, ...pinned, ...pinned, ...others]).recent).toHaveLength(0);
});
