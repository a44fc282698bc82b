/*
 * Mounts the server sidebar with a faked server list, route, clipboard and timers, then reads the
 * result from the page. `show` has to set up the list and the route before mounting, and
 * `afterEach` unmounts the panel that `show` left in `panel`, so a test has to call `show` once.
 */
import { flushSync, mount, unmount } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleServer } from '../../base/testing/sample-records.ts';
import { serverDetailStore } from '../../home/servers/server-detail-store.svelte.ts';
import { serversStore } from '../../home/servers/servers-store.svelte.ts';
import ServerDetailsSidebar from './ServerDetailsSidebar.svelte';

const pines = sampleServer();

let panel: object;
const writeText = vi.fn(async (_text: string) => {});

beforeEach(() => {
  // Just these two functions are faked, so promises still settle by themselves while the tests
  // decide when the confirmation runs out.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(serverDetailStore, 'data').mockReturnValue(undefined);
  Object.defineProperty(navigator, 'clipboard', { configurable: true, value: { writeText } });
});

afterEach(async () => {
  await unmount(panel);
  vi.useRealTimers();
  vi.restoreAllMocks();
  // The mock is shared by the tests of this file, so its recorded calls must not carry over.
  writeText.mockReset();
});

function show(server: ServerEntry, slug = '7'): void {
  vi.spyOn(serversStore, 'servers', 'get').mockReturnValue([{ ...server, isFavorite: false }]);
  navigationStore.navigateToDetail('server', slug);
  panel = mount(ServerDetailsSidebar, { target: document.body });
  flushSync();
}

/**
 * Maps each term to the text of the element right after it, for example `Port` to `25570`.
 */
const facts = () =>
  Object.fromEntries(
    [...document.querySelectorAll('dt')].map((term) => [
      term.textContent,
      term.nextElementSibling!.textContent.trim(),
    ]),
  );

test.each<[string, Partial<ServerEntry>, Record<string, string | undefined>]>([
  [
    'all of them',
    {},
    {
      Port: '25570',
      Version: '1.8 - 1.21.4',
      Players: '12,408',
      Ranking: '#3',
      Region: 'North America',
    },
  ],
  [
    'the usual port, one version, no rank',
    { port: 25565, version: { min: '1.21', max: '1.21' }, ranking: 99_999, region: undefined },
    { Port: undefined, Version: '1.21', Ranking: undefined, Region: undefined },
  ],
])('the panel of a server shows its facts: %s', (_, fields, expected) => {
  show({ ...pines, ...fields });
  const shown = facts();
  // A label without a row reads as undefined, so an expected undefined means that the panel leaves
  // this fact out.
  for (const [label, value] of Object.entries(expected)) expect(shown[label]).toBe(value);
});

test('an unknown server has no panel', () => {
  // The list still holds its one server; just the slug in the route matches none.
  show(pines, '8');
  expect(document.querySelector('aside')).toBeNull();
});

test('a copied address is confirmed for a moment, a failed copy is not', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  show(pines);
  const copy = document.querySelector<HTMLButtonElement>('button[aria-label^="Copy IP"]')!;
  const isConfirmed = () => copy.querySelector('.text-success') !== null;
  const press = async () => {
    copy.click();
    // Advancing by 0 ms lets the promise of the copy settle without ending a confirmation; the
    // flush then draws the outcome.
    await vi.advanceTimersByTimeAsync(0);
    flushSync();
  };

  writeText.mockRejectedValueOnce(new Error('not allowed'));
  await press();
  expect(isConfirmed()).toBe(false);
  expect(fakeApi.calls('servers.trackIpCopy')).toEqual([]);

  await press();
  expect(isConfirmed()).toBe(true);
  expect(fakeApi.calls('servers.trackIpCopy')).toEqual([[7]]);
  // The second press comes 1000 ms after the first. After another 1599 ms the first press is 2599
  // ms old, so a mark that is still there proves that the second press restarted the 1600 ms. One
  // more millisecond ends it.
  vi.advanceTimersByTime(1000);
  await press();
  vi.advanceTimersByTime(1599);
  flushSync();
  expect(isConfirmed()).toBe(true);
  vi.advanceTimersByTime(1);
  flushSync();
  expect(isConfirmed()).toBe(false);
});
