/*
 * Checks how the server list is read, how favourites are kept in `localStorage`, and how filters
 * and search choose from the list. The tests create their own stores, so a second `ServersStore`
 * acts like a restart of the program: it gets nothing from the first but what was written to
 * `localStorage`. The filter and search tests pass servers in directly, without a request.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAccount, sampleServer } from '../../base/testing/sample-records.ts';
import { browsedServers } from './browsed-servers.ts';
import { ServerFiltersStore } from './server-filters-store.svelte.ts';
import { ServersStore } from './servers-store.svelte.ts';

beforeEach(() => localStorage.clear());
afterEach(() => vi.restoreAllMocks());

/** As the service might send it. */
function answerWith(servers: unknown[]): void {
  // The cast lets damaged entries past the type check. The totals are fixed and don't follow the
  // length of `servers`.
  const list = { servers: servers as ServerEntry[], total_players: 90, total_servers: 8 };
  fakeApi.answer({ servers: { fetch: () => ({ ...list, generated_at: '' }) } });
}

test('damaged entries of the server list are left out, and damaged fields emptied', async () => {
  answerWith([
    null,
    { ...sampleServer(), id: 0 },
    { ...sampleServer(), id: 1, name: undefined },
    { ...sampleServer(), id: 2, players: undefined },
    { ...sampleServer(), id: 3, version: { min: '1.20' } },
    { ...sampleServer(), id: 4, tags: 'survival', modpack: null, motd: ['a'] },
    { ...sampleServer(), id: 4 },
  ]);
  const store = new ServersStore();
  await store.fetch();
  // Of the seven entries only the sixth is left. The seventh is intact but repeats id 4, and the
  // empty `tags` show that the first of the two was kept.
  expect(store.servers).toHaveLength(1);
  expect(store.servers[0]).toMatchObject({ id: 4, tags: [], modpack: undefined, motd: undefined });
  expect(store.totalPlayers).toBe(90);
});

test('favourites outlive the program, and a list that could not be renewed stays', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  answerWith([sampleServer({ id: 7 }), sampleServer({ id: 8 })]);
  // This store is dropped at once. The next one reads what `toggleFavorite` wrote when its own
  // fields are set up.
  new ServersStore().toggleFavorite(7);

  const store = new ServersStore();
  await store.fetch();
  const fail = () => {
    throw new Error('http-5xx: HTTP 500');
  };
  fakeApi.answer({ servers: { fetch: fail } });
  // Without `force` the list just loaded would still count as fresh, so nothing would be requested
  // and no error would arise.
  await store.fetch({ force: true });
  expect(store.servers.map(({ isFavorite }) => isFavorite)).toEqual([true, false]);
  expect(store.error).toBe('http-5xx: HTTP 500');

  store.toggleFavorite(7);
  expect(localStorage.getItem('quenfall_favorite_servers')).toBe('[]');
  // This is valid JSON but not an array. Without the array check in `loadFavorites`, the set would
  // be given an object that can't be iterated, and the constructor would throw.
  localStorage.setItem('quenfall_favorite_servers', '{"7": true}');
  expect(() => new ServersStore()).not.toThrow();
});

test.each<[string, Partial<ServerFiltersStore>, boolean]>([
  ['nothing', {}, true],
  ['favourites', { showFavoritesOnly: true }, false],
  ['featured ones', { showFeaturedOnly: true }, false],
  ['its region', { regionFilter: 'north_america' }, true],
  ['another region', { regionFilter: 'europe' }, false],
  ['the oldest version that it takes', { versionFilter: '1.8' }, true],
  ['the newest version that it takes', { versionFilter: '1.21.4' }, true],
  ['a newer version', { versionFilter: '1.21.5' }, false],
  ['premium servers', { accountFilterOverride: 'premium' }, true],
  ['servers for offline accounts', { accountFilterOverride: 'offline' }, false],
  ['one of its tags', { selectedTags: ['pvp', 'survival'] }, true],
  ['other tags', { selectedTags: ['pvp'] }, false],
])('a server passes only the filters that match it: %s', (_, choice, isFound) => {
  const filters = Object.assign(new ServerFiltersStore(), choice);
  expect(filters.matches({ ...sampleServer(), isFavorite: false })).toBe(isFound);
});

// The inputs that match have a stray space, capital letters, a scheme with a closing slash, or a
// port. The last one has the same port but another host, so the port alone must not match.
test.each([
  ['hollow ', 1],
  ['Play.Hollow-Pines.example', 1],
  [' https://play.hollow-pines.example/', 1],
  ['play.hollow-pines.example:25565', 1],
  ['play.example:25565', 0],
])('the search for %j finds %i of one server', (searchQuery, count) => {
  const filters = Object.assign(new ServerFiltersStore(), { searchQuery });
  const servers = [{ ...sampleServer(), isFavorite: false }];
  expect(browsedServers(servers, filters)).toHaveLength(count);
});

test('an offline account looks for servers that take it, until the player decides', () => {
  const playAs = (type: 'offline' | 'microsoft') => {
    vi.spyOn(authStore, 'activeAccount', 'get').mockReturnValue(sampleAccount({ type }));
    flushSync();
  };
  playAs('offline');
  const filters = new ServerFiltersStore();
  expect(filters).toMatchObject({ accountFilter: 'offline', activeSidebarFilterCount: 1 });
  // 'all' is a choice, not the lack of one: `??` falls back to the account only on null. So the
  // count drops from 1 to 0 here, and clearing, which sets null, brings 'offline' back.
  filters.accountFilterOverride = 'all';
  expect(filters.activeSidebarFilterCount).toBe(0);
  filters.clearSidebarFilters();
  expect(filters.accountFilter).toBe('offline');
});
