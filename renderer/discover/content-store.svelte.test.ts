/*
 * Runs the stores for content, updates and searches against a fake back end, mostly to see what
 * happens when answers come late, out of order or as failures. A test sets answers with
 * `fakeApi.answer`, calls a store or fires an event, then compares the store's fields and the
 * requests that `fakeApi.calls` has recorded. `held` keeps requests open so that a test decides
 * the order of the answers. These three stores are new for each test, but `downloadsStore` and
 * `gameStore` are shared by all tests here, so what is left in them has to be cleared.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PlatformItem } from '../../bridge/content-platforms.ts';
import type {
  ContentItem,
  ModpackLink,
  ModUpdate,
  ModUpdateCheckResult,
} from '../../bridge/records/content.ts';
import type { SuccessResult } from '../../bridge/records/success-result.ts';
import { fakeApi } from '../base/testing/fake-api.ts';
import {
  sampleContentItem,
  sampleProject,
  sampleProjectVersion,
} from '../base/testing/sample-records.ts';
import { alertDialogStore } from '../base/alerts/alert-dialog-store.svelte.ts';
import { gameStore } from '../library/games/game-store.svelte.ts';
import { downloadsStore } from '../library/downloads/downloads-store.svelte.ts';
import { ContentStore } from './content-store.svelte.ts';
import { ContentUpdatesStore } from './content-updates-store.svelte.ts';
import { dependencyProposalStore } from './install/dependency-proposal-store.svelte.ts';
import { getVersions } from './platform-requests.ts';
import { ContentSearchStore, type ContentSearch } from './search/content-search-store.svelte.ts';

let searchStore: ContentSearchStore;
let updatesStore: ContentUpdatesStore;
let store: ContentStore;

beforeEach(() => {
  searchStore = new ContentSearchStore();
  updatesStore = new ContentUpdatesStore();
  // Both stores share this `updatesStore`, so a test can read in it what an operation of `store`
  // did to the known updates.
  store = new ContentStore(updatesStore);
  // A row left by an earlier test could make `applyUpdates` refuse to start, or keep it from
  // making a row of its own.
  downloadsStore.instanceDownloads.clear();
  // Some tests cause failures that the stores log, as `applyUpdates` does. Those messages would
  // only clutter the output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

const search = (fields: Partial<ContentSearch> = {}): ContentSearch => ({
  query: '',
  category: 'mod',
  source: 'modrinth',
  loaders: [],
  categories: [],
  sortBy: 'downloads',
  offset: 0,
  ...fields,
});

/**
 * One page of hits. The limit of 21 is why the tests use the offsets 21 and 42 for the second and
 * third page.
 */
const found = (...ids: string[]) => ({
  hits: ids.map((id) => sampleProject({ id })),
  offset: 0,
  limit: 21,
  totalHits: ids.length,
});

const update = (mod: PlatformItem): ModUpdate => ({
  mod,
  latestVersion: sampleProjectVersion(),
  source: mod.source,
  contentType: mod.contentType,
});

/**
 * Without arguments this is the manifest of an instance that has no content.
 */
const manifest = (...content: ContentItem[]) => ({ schemaVersion: 1, content });

/** Lets requests reach the back end, and answers the page. */
const pause = () => new Promise((resolve) => setTimeout(resolve));

/** Requests that wait until the test answers them, by their first argument. */
function held<Value>() {
  // One resolver is kept per key. A request that is repeated with the same key replaces the
  // resolver, so the earlier request must be answered before the next one is made.
  const waiting = new Map<unknown, (value: Value) => void>();
  return {
    ask: (key: unknown) => new Promise<Value>((resolve) => waiting.set(key, resolve)),
    async answer(key: unknown, value: Value) {
      // The store may take a few steps before it sends its request. Without this pause there might
      // be no resolver for the key yet, and the next line would throw.
      await pause();
      waiting.get(key)!(value);
      // Gives the store time to work through the answer, so that the test can look at the result
      // right away.
      await pause();
    },
  };
}

const searchedIds = () => searchStore.searchResults.map(({ id }) => id);

test('an answer that a newer search has overtaken is dropped, as are doubles', async () => {
  const searches = held<ReturnType<typeof found>>();
  fakeApi.answer({ content: { modrinth: { search: ({ query }) => searches.ask(query) } } });
  void searchStore.search(search({ query: 'old' }));
  void searchStore.search(search({ query: 'new' }));
  // The newer search is answered first, and the double 'a' must be reduced to one.
  await searches.answer('new', found('a', 'a', 'b'));
  // This answer belongs to the older search, so 'c' must not replace the list.
  await searches.answer('old', found('c'));
  expect(searchedIds()).toEqual(['a', 'b']);
  expect(searchStore.loading).toBe(false);
});

test('when another page fails, the first stays; a failed search is repeated as it was', async () => {
  fakeApi.answer({ content: { modrinth: { search: () => found('a') } } });
  // Nothing has been searched yet, so there is nothing to repeat and no request may be sent. The
  // count of calls at the end of this test relies on that.
  await searchStore.retrySearch();
  await searchStore.search(search({ category: 'datapack' }));
  // The hit must come out as a data pack because data packs were searched for, whatever type the
  // platform gives it.
  expect(searchStore.searchResults[0]!.type).toBe('datapack');

  const fail = () => {
    throw new Error('offline: no platform');
  };
  fakeApi.answer({ content: { modrinth: { search: fail } } });
  // Only the offset differs from the search before, so this is a further page of the same list,
  // and its failure must leave 'a' in place.
  await searchStore.search(search({ category: 'datapack', offset: 21 }));
  expect(searchedIds()).toEqual(['a']);
  // This search has an offset too, but its words, category and game version are new. The hits on
  // screen don't belong to it, so they must go when it fails.
  await searchStore.search(search({ query: ' lamp ', gameVersion: '1.20.1', offset: 42 }));
  expect(searchStore.error).toBe('offline: no platform');
  expect(searchedIds()).toEqual([]);

  fakeApi.answer({ content: { modrinth: { search: () => found('b') } } });
  await searchStore.retrySearch();
  expect(searchStore.error).toBeNull();
  // The calls are the data pack search, its failed second page, the failed search for "lamp" and
  // the repeat of it. The first two are skipped.
  const [, , failed, repeated] = fakeApi.calls('content.modrinth.search');
  expect(repeated).toEqual(failed);
  expect(repeated).toMatchObject([{ query: ' lamp ', gameVersions: ['1.20.1'], offset: 42 }]);
});

test('only the first page of a search for words is counted in the analytics', async () => {
  // A query of spaces has no words, so it isn't counted.
  await searchStore.search(search({ query: '  ' }));
  await searchStore.search(search({ query: ' lamp ' }));
  await searchStore.search(search({ query: ' lamp ', offset: 21 }));
  // The length is that of the trimmed query: " lamp " has six characters, of which four count. The
  // request for offset 21 adds no second entry.
  expect(fakeApi.calls('analytics.track')).toEqual([
    ['content_search', { source: 'modrinth', content_type: 'mod', query_length: 4 }],
  ]);
});

// Both messages start with "http-4xx", so that alone must not mean "not found". Only the 404 later
// in the text does, while the 403 keeps its message for the user.
test.each([
  ['http-4xx: Modrinth API error (HTTP 404)', { kind: 'not-found' }],
  [
    'http-4xx: Modrinth API error (HTTP 403)',
    { kind: 'error', message: 'http-4xx: Modrinth API error (HTTP 403)' },
  ],
])('loading versions that fails with "%s" gives %j', async (text, result) => {
  const fail = () => {
    throw new Error(text);
  };
  fakeApi.answer({ content: { modrinth: { getVersions: fail } } });
  expect(await getVersions(sampleProject())).toEqual(result);
});

test.each([
  ['mod', ['forge']],
  ['resourcepack', []],
] as const)('a %s that names no loader is for %j', async (type, loaders) => {
  const version = sampleProjectVersion({ loaders: [] });
  fakeApi.answer({ content: { curseforge: { getVersions: () => [version] } } });
  const answer = await getVersions(sampleProject({ type, source: 'curseforge' }));
  // Only the loaders may be filled in. The other fields of the version must come through as the
  // platform gave them.
  expect(answer).toEqual({ kind: 'ok', value: [{ ...version, loaders }] });
});

test('the content on screen is that of the instance which was asked for last', async () => {
  const manifests = held<ReturnType<typeof manifest>>();
  fakeApi.answer({ content: { manifest: { get: manifests.ask } } });
  // Neither load is awaited, so both requests are open at once and 'b', asked for last, is the
  // instance on screen.
  void store.loadManifest('a');
  void store.loadManifest('b');
  await manifests.answer('b', manifest(sampleContentItem({ name: '§8§lof b' })));
  // By now 'b' is on screen and has a newer load number, so `#reloadManifest` drops this answer.
  await manifests.answer('a', manifest(sampleContentItem({ name: 'of a' })));
  // The name also shows that formatting codes are removed: "§8§lof b" becomes "of b".
  expect(store.installedContent.map(({ name }) => name)).toEqual(['of b']);
  expect([...store.installedProjectIds]).toEqual(['lanterns']);
});

test('an instance that gets the id of a deleted one doesn’t get its content', async () => {
  const get = () => manifest(sampleContentItem());
  fakeApi.answer({ content: { manifest: { get } } });
  await store.loadManifest('meadow');
  expect(store.installedContent).toHaveLength(1);
  // The list no longer has 'meadow', which is on screen, so the listener in the constructor of
  // `ContentStore` empties the content.
  fakeApi.fire('instances:state-changed', { instances: [] });
  expect(store.installedContent).toEqual([]);
});

test('an operation that ends late does not bring back the instance that was left', async () => {
  const toggles = held<SuccessResult>();
  fakeApi.answer({ content: { mods: { toggle: toggles.ask } } });
  await store.loadManifest('a');
  // Not awaited yet: the toggle in 'a' must still be open when 'b' comes on screen.
  const toggled = store.toggleMod('a', sampleContentItem());
  await store.loadManifest('b');
  await toggles.answer('a', { success: true });
  expect(await toggled).toEqual({ success: true });
  expect(store.currentInstanceId).toBe('b');
  // Each `loadManifest` reads once. The toggle succeeds, but its reload returns early because 'a'
  // is no longer on screen, so there is no third read.
  expect(fakeApi.calls('content.manifest.get')).toEqual([['a'], ['b']]);
});

test('the content on screen is read again when an installation in its instance ends', async () => {
  let content: ContentItem[] = [];
  fakeApi.answer({ content: { manifest: { get: () => manifest(...content) } } });
  await store.loadManifest('a');
  // The back end has a new item from here on, but the store keeps its empty list until something
  // makes it read again.
  content = [sampleContentItem()];
  const arrives = async (instanceId: string) => {
    fakeApi.fire('installation:complete', { instanceId, instanceName: '', kind: 'install' });
    await fakeApi.settled();
    return store.installedContent.length;
  };
  // An installation in another instance must not cause a read, so the new item is still unknown.
  expect(await arrives('b')).toBe(0);
  expect(await arrives('a')).toBe(1);
  expect(store.currentInstanceId).toBe('a');
});

test('files that change during a refresh are seen by another one after it', async () => {
  const refreshes = held<never>();
  fakeApi.answer({ content: { manifest: { refresh: refreshes.ask } } });
  // An empty object will do as the answer: no instance is on screen here, so `#reloadManifest`
  // returns before it looks at the manifest.
  const answer = () => refreshes.answer('a', {} as never);
  const count = () => fakeApi.calls('content.manifest.refresh').length;
  void store.refreshInstance('a');
  // A refresh is already running, so a call without `force` returns at once. If it waited for the
  // running one, the test would hang here, since that is answered only later.
  await store.refreshInstance('a');
  // Both forced calls come during the first refresh and must share one follow-up, not start one
  // each.
  const forced = Promise.all([
    store.refreshInstance('a', { force: true }),
    store.refreshInstance('a', { force: true }),
  ]);
  await answer();
  expect(count()).toBe(2);
  // The entry of the first refresh is gone, but the follow-up has set its own before the test
  // looks.
  expect(store.isRefreshing('a')).toBe(true);
  await answer();
  await forced;
  expect(store.isRefreshing('a')).toBe(false);
  // The last refresh ended a moment ago, well within `REFRESH_PAUSE_MS`, so without `force`
  // nothing is sent and the count stays at two.
  await store.refreshInstance('a');
  expect(count()).toBe(2);
});

test('files that changed during a game are looked at once it has ended', async () => {
  await store.loadManifest('played');
  // Both instances get a recent refresh time. Without the game, an unforced refresh of either
  // would now be skipped.
  await store.refreshInstance('played');
  await store.refreshInstance('left');
  // Leaves out the two refreshes made above and flattens the argument lists, so [['played']]
  // becomes ['played'].
  const refreshed = () => fakeApi.calls('content.manifest.refresh').slice(2).flat();
  for (const instanceId of ['played', 'left']) {
    fakeApi.fire('game:state-changed', { instanceId, state: 'running' });
  }
  await fakeApi.settled();
  expect(refreshed()).toEqual([]);
  fakeApi.fire('game:state-changed', { instanceId: 'played', state: 'stopped' });
  fakeApi.fire('game:state-changed', { instanceId: 'left', state: 'crashed' });
  await fakeApi.settled();
  // Only 'played' is on screen, so only it is refreshed at once. For 'left' the store merely
  // forgets the time of the last refresh, although its game crashed rather than stopped.
  expect(refreshed()).toEqual(['played']);
  // With that time forgotten, even an unforced refresh goes through.
  await store.refreshInstance('left');
  expect(refreshed()).toEqual(['played', 'left']);
});

test('items that are switched off together keep their updates, at their new paths', async () => {
  const item = sampleContentItem();
  // A disabled item is the same file with ".disabled" at the end of its path, so an update that is
  // known by the old path would no longer match it.
  const disabled = { ...item, filePath: `${item.filePath}.disabled`, enabled: false };
  let installed = item;
  fakeApi.answer({
    content: {
      manifest: { get: () => manifest(installed) },
      updates: {
        check: (instanceId) => ({ instanceId, updates: [update(item)], checked: 1, errors: 0 }),
      },
    },
  });
  await store.loadManifest('a');
  await updatesStore.checkForUpdates('a');
  installed = disabled;
  // `setContentEnabledBulk` moves the updates to the new paths before it reloads the list. The
  // reload compares updates with the content, so in the other order they would be lost.
  await store.setContentEnabledBulk('a', [item], false);
  expect(updatesStore.modUpdates.get('a')!.map(({ mod }) => mod)).toEqual([disabled]);
  installed = item;
  // Switching a single item doesn't move its update. After the reload no item has the ".disabled"
  // path, so the update is dropped.
  await store.toggleMod('a', disabled);
  expect(updatesStore.modUpdates.get('a')).toEqual([]);
});

test('switching or removing one of two copies of a mod names its file', async () => {
  // Copies of a mod share project and source. Only the file path tells them apart, so it has to
  // reach the back end as the fourth argument.
  const { projectId, source, filePath } = sampleContentItem({ filename: 'second.jar' });
  await store.toggleMod('a', { projectId, source, filePath });
  await store.removeMod('a', { projectId, source, filePath });
  const named = [['a', projectId, source, 'mods/second.jar']];
  expect(fakeApi.calls('content.mods.toggle')).toEqual(named);
  expect(fakeApi.calls('content.mods.remove')).toEqual(named);
});

test('a check for updates that only fails keeps the updates known before, and is marked as failed', async () => {
  const updates = [update(sampleContentItem())];
  const answer = (found: ModUpdate[], errors: number) =>
    fakeApi.answer({
      content: {
        updates: { check: (instanceId) => ({ instanceId, updates: found, checked: 1, errors }) },
      },
    });
  // One error, but updates were found as well: this check counts as a success.
  answer(updates, 1);
  // Two checks of one instance at the same time must share a single request.
  await Promise.all([updatesStore.checkForUpdates('a'), updatesStore.checkForUpdates('a')]);
  expect(fakeApi.calls('content.updates.check')).toEqual([['a', false]]);
  expect(updatesStore.updateCheckErrors.has('a')).toBe(false);
  answer([], 1);
  // No instance is on screen, so a refresh error can't be the cause: the result is false because
  // the check found nothing and had an error.
  expect(await store.reloadInstanceContent('a')).toBe(false);
  expect(updatesStore.modUpdates.get('a')).toEqual(updates);
  expect(updatesStore.updateCheckErrors.has('a')).toBe(true);
});

test('a running check for updates holds nothing up, and is repeated for a change that it may have missed', async () => {
  const checks = held<ModUpdateCheckResult>();
  const answer = () => checks.answer('a', { instanceId: 'a', updates: [], checked: 0, errors: 0 });
  fakeApi.answer({
    content: {
      manifest: { unlinkModpack: () => true },
      updates: { check: checks.ask, applyModpack: () => ({ success: true }) },
    },
  });
  // `refreshAfterUpdateChannelChange` checks only the instance on screen, so 'a' has to be there.
  await store.loadManifest('a');
  void updatesStore.checkForUpdates('a');
  // The first check is still unanswered. This call and the next would never return if they waited
  // for the checks that they ask for.
  expect(await store.applyModpackUpdate('a')).toBe(true);
  expect(await store.unlinkModpack('a')).toBe(true);
  await answer();
  // Both changes asked for another check during the first one, and they share a single repeat.
  expect(fakeApi.calls('content.updates.check')).toHaveLength(2);
  // The second check is running and may have used the old setting, so a third must follow. The
  // promise ends only after that third one is answered.
  const refreshed = store.refreshAfterUpdateChannelChange();
  await answer();
  expect(fakeApi.calls('content.updates.check')).toHaveLength(3);
  await answer();
  await refreshed;
});

test('updates of the last run are shown until they are five minutes old', async () => {
  // One minute old: recent enough for the usual five minutes, but too old for the limit of 30
  // seconds used at the end.
  const checkedAt = Date.now() - 60_000;
  const updates = [update(sampleContentItem())];
  fakeApi.answer({
    content: {
      updates: {
        getCached: () => ({
          mods: { checkedAt, includePrereleases: false, updates },
          modpack: { checkedAt, update: null },
        }),
      },
    },
  });
  await updatesStore.warmModpackUpdate('a');
  await updatesStore.checkForUpdatesIfStale('a');
  // The updates come from the cache, and the modpack isn't asked about either.
  expect(updatesStore.modUpdates.get('a')).toEqual(updates);
  expect(fakeApi.calls('content.updates.checkModpack')).toEqual([]);
  await updatesStore.warmModpackUpdate('a', 30_000);
  expect(fakeApi.calls('content.updates.checkModpack')).toEqual([['a', false]]);
});

test('updates are looked for although a wrong clock has dated the last look into the future', async () => {
  // A year ahead. The age, now minus this time, is negative and thus below every limit, so a plain
  // comparison would take the entry for fresh until that date has passed.
  const checkedAt = Date.now() + 365 * 86_400_000;
  fakeApi.answer({
    content: {
      updates: {
        getCached: () => ({
          mods: { checkedAt, includePrereleases: false, updates: [] },
          modpack: { checkedAt, update: null },
        }),
      },
    },
  });
  await updatesStore.warmModpackUpdate('a');
  await updatesStore.checkForUpdatesIfStale('a');
  expect(fakeApi.calls('content.updates.checkModpack')).toHaveLength(2);
  expect(fakeApi.calls('content.updates.check')).toHaveLength(1);
});

test.each([
  ['offered before a game', {}, true],
  ['not offered after "Don’t remind me"', { locked: true }, false],
  ['not offered once the pack is unlinked', { status: 'unlinked' }, false],
] as const)('an update of a modpack is %s', async (_, fields, expected) => {
  const modpackLink: ModpackLink = {
    status: 'linked',
    source: 'modrinth',
    projectId: 'pack',
    versionId: 'old',
    name: 'Skyforge',
    versionNumber: '1',
    author: '',
    summary: '',
    installedAt: '',
    updatedAt: '',
    overrideFiles: [],
    ...fields,
  };
  fakeApi.answer({ content: { manifest: { get: () => ({ ...manifest(), modpackLink }) } } });
  // Set directly, without a check, so that only the fields of the link decide whether the update
  // is offered.
  updatesStore.modpackUpdates.set('meadow', {
    currentVersionId: 'old',
    latestVersion: sampleProjectVersion(),
    source: 'modrinth',
    projectId: 'pack',
    modpackName: 'Skyforge',
  });
  expect(await updatesStore.offerBeforeLaunch('meadow')).toBe(expected);
  // 'bog' gets the same manifest but has no known update, so there is nothing to offer.
  expect(await updatesStore.offerBeforeLaunch('bog')).toBe(false);
});

test('updates don’t take over the downloads row of content that is being installed', async () => {
  // The requests are told apart by the path of their first update, since both are for instance
  // 'a'.
  const applied = held<{ applied: number; failed: number }>();
  fakeApi.answer({
    content: { updates: { apply: (_, [first]) => applied.ask(first!.mod.filePath) } },
  });
  // A row of the kind 'content' is under way but doesn't count as an installation of the instance,
  // so updates may start and must leave the row alone.
  downloadsStore.setInstanceDownloadName('a', 'Chainwork', undefined, { kind: 'content' });
  // Both updates start at once, so their paths are in `updatingPaths` together.
  const [one, other] = ['one', 'other'].map((filePath) => {
    return { filePath, ended: store.applyUpdates('a', [update(sampleContentItem({ filePath }))]) };
  });
  expect(downloadsStore.getInstanceDownload('a')).toMatchObject({ instanceName: 'Chainwork' });
  await applied.answer('one', { applied: 1, failed: 0 });
  expect(await one!.ended).toEqual({ applied: 1, failed: 0 });
  // The update that ends first may take only its own path out of the set.
  expect([...store.updatingPaths.get('a')!]).toEqual(['other']);
  await applied.answer('other', { applied: 1, failed: 0 });
  await other!.ended;
  // With the last path gone the whole entry is deleted, so no empty set stays behind.
  expect(store.updatingPaths.size).toBe(0);
});

test('no updates are applied while their instance is installed, and failed ones leave no row in the downloads', async () => {
  const updates = [update(sampleContentItem())];
  const fail = () => {
    throw new Error('no');
  };
  fakeApi.answer({ content: { updates: { apply: fail } } });
  // The error is caught, and every update that was asked for counts as failed: here one.
  expect(await store.applyUpdates('a', updates)).toEqual({ applied: 0, failed: 1 });
  expect(downloadsStore.instanceDownloads.size).toBe(0);
  expect(store.updatingPaths.size).toBe(0);

  // A row without a kind stands for an installation of the instance, which blocks updates, unlike
  // the 'content' row in the test above.
  downloadsStore.setInstanceDownloadName('a', 'Meadow');
  expect(await store.applyUpdates('a', updates)).toEqual({ applied: 0, failed: 1 });
  expect(await store.applyModpackUpdate('a')).toBe(false);
  // The one call is that of the failed attempt above. While the instance is being installed, no
  // request is sent.
  expect(fakeApi.calls('content.updates.apply')).toHaveLength(1);
  expect(downloadsStore.getInstanceDownload('a')?.instanceName).toBe('Meadow');
});

test('a modpack that is played is not updated, and the user learns why', async () => {
  gameStore.initializeListeners();
  fakeApi.fire('game:state-changed', { instanceId: 'a', state: 'running' });
  // The obstacle is found before a downloads row is made or a request is sent.
  expect(await store.applyModpackUpdate('a')).toBe(false);
  expect(alertDialogStore.message).toContain('The game is running');
  // The game store outlives the test, so 'a' would still be running in the tests that follow.
  gameStore.runningInstances.clear();
});

test('a mod is installed with the dependencies that the user left ticked, or not at all', async () => {
  const version = sampleProjectVersion();
  const project = sampleProject();
  // Nothing is missing yet, so this installs without a question and gives the first call its empty
  // list.
  await store.installMod('a', version, project);
  const dependency = { dep: { type: 'required' as const }, project, version };
  fakeApi.answer({
    content: {
      mods: {
        resolveDependencies: () => ({
          missingRequired: [dependency],
          alreadyInstalledRequired: [],
          incompatibleInstalled: [],
          unresolvable: [],
        }),
      },
    },
  });
  const cancelled = store.installMod('a', version, project);
  // Lets the first installation put up its question before the second one starts.
  await pause();
  const confirmed = store.installMod('a', version, project);
  await pause();
  // Two questions are waiting, and this must end only the first. The second then comes up and is
  // answered below.
  dependencyProposalStore.cancel();
  expect(await cancelled).toEqual({ success: false, error: 'Cancelled' });
  dependencyProposalStore.answer([dependency]);
  await confirmed;
  // Three attempts give two requests, since the cancelled one never gets that far. The fourth
  // argument holds the dependencies that were chosen.
  expect(fakeApi.calls('content.mods.install').map((args) => args[3])).toEqual([
    { preresolvedDependencies: [] },
    { preresolvedDependencies: [dependency] },
  ]);
});
