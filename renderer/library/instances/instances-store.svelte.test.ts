/*
 * Runs the instance store against a fake back end and checks its order, resolved versions,
 * highlight and failure texts, and then the `JumpList` that it feeds. Each test gets a new store,
 * which `load` fills. The downloads store is shared by the tests, so its entries are cleared after
 * each one. Later changes reach the store as fired events or as a focused window, just as they
 * would in the launcher.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { downloadsStore } from '../downloads/downloads-store.svelte.ts';
import { InstancesStore } from './instances-store.svelte.ts';
import { JumpList } from './jump-list.ts';

const versionEntry = {
  id: '1.21.4',
  type: 'release',
  url: '',
  time: '',
  releaseTime: '',
} as const;

/**
 * The pattern has room for one digit, so `number` must be from 1 to 9: 3 gives the third of May.
 */
const day = (number: number) => `2026-05-0${number}T10:00:00.000Z`;

let store: InstancesStore;

beforeEach(() => {
  store = new InstancesStore();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  downloadsStore.instanceDownloads.clear();
});

async function load(...instances: InstanceRecord[]): Promise<void> {
  fakeApi.answer({ instances: { initialize: () => instances } });
  await store.initialize();
  // `initialize` starts the lookup of default versions without waiting for it, so its end has to
  // be awaited here.
  await fakeApi.settled();
}

test('lists show pinned instances first, then the last played, then the newest', async () => {
  // The two instances of day 3 tie and keep the order given here, because sorting is stable.
  // "pinned" is as old as "old", yet leads the sorted list, and it is missing from the recent ones
  // because it was never played.
  await load(
    sampleInstance({ id: 'old', createdAt: day(1) }),
    sampleInstance({ id: 'new', createdAt: day(2) }),
    sampleInstance({ id: 'played-first', lastPlayed: day(3) }),
    sampleInstance({ id: 'played-too', lastPlayed: day(3) }),
    sampleInstance({ id: 'played-last', lastPlayed: day(4) }),
    sampleInstance({ id: 'pinned', pinned: true, createdAt: day(1) }),
  );
  expect(store.sortedInstances.map(({ id }) => id)).toEqual([
    'pinned',
    'played-last',
    'played-first',
    'played-too',
    'new',
    'old',
  ]);
  expect(store.recentInstances.map(({ id }) => id)).toEqual([
    'played-last',
    'played-first',
    'played-too',
  ]);

  // An event replaces the whole list rather than adding to it, and the lookup by id follows.
  fakeApi.fire('instances:state-changed', { instances: [sampleInstance({ id: 'only' })] });
  expect(store.instances.map(({ id }) => id)).toEqual(['only']);
  expect(store.getById('old')).toBeUndefined();
});

test('default instances keep the last version that was known', async () => {
  const latest = sampleInstance({ id: 'latest-release', type: 'latest-release' });
  let version: string | null = '1.21.4';
  fakeApi.answer({ instances: { getDefaultVersionId: () => version } });
  await load(latest);
  expect(store.resolvedVersions.get('latest-release')).toBe('1.21.4');

  // Null stands for an unknown version. The store skips it instead of erasing the 1.21.4 that it
  // has.
  version = null;
  fakeApi.fire('instances:state-changed', { instances: [latest] });
  await fakeApi.settled();
  expect(store.resolvedVersions.get('latest-release')).toBe('1.21.4');

  // Released while the player did something else.
  version = '1.21.5';
  // No new list arrives this time: focus alone makes the store ask again.
  window.dispatchEvent(new Event('focus'));
  await fakeApi.settled();
  expect(store.resolvedVersions.get('latest-release')).toBe('1.21.5');
});

test('after a failed installation, a default instance shows the version that can still be played', async () => {
  // The store learns of failed installations through the downloads store, which has to listen to
  // the back end's events for that.
  const stopDownloads = downloadsStore.initializeListeners();
  const id = 'latest-release';
  let version = '1.21.5';
  fakeApi.answer({ instances: { getDefaultVersionId: () => version } });
  await load(sampleInstance({ id, type: id }));
  // Changed only after loading, so the older version can reach the store only through the failure
  // below.
  version = '1.21.4';
  const job = { instanceId: id, instanceName: 'Latest Release', kind: 'install' } as const;
  fakeApi.fire('installation:error', { ...job, error: 'broken' });
  await fakeApi.settled();
  expect(store.resolvedVersions.get(id)).toBe(version);
  stopDownloads();
});

test('a new instance stands out for five minutes, or until another one does', async () => {
  fakeApi.answer({
    instances: {
      create: ({ name }) => ({ success: true, instance: sampleInstance({ id: name, name }) }),
    },
  });
  await store.create({ name: 'first', versionEntry });
  vi.useFakeTimers();
  store.highlightInstance('second');
  // The highlight lasts 300,000 ms. After 299,000 it is still there, and the last 1,000 end it.
  vi.advanceTimersByTime(299_000);
  // Clearing an id that no longer stands out must leave the newer highlight alone.
  store.clearHighlight('first');
  expect(store.recentlyCreatedId).toBe('second');
  vi.advanceTimersByTime(1000);
  expect(store.recentlyCreatedId).toBeNull();
});

test('a refused creation leaves its text and code, and no trace in the downloads', async () => {
  fakeApi.answer({
    instances: {
      create: () => ({ success: false, code: 'MANIFEST_FETCH_FAILED', error: 'No versions' }),
    },
  });
  // A refusal returns before the download is named and the instance highlighted, hence no trace of
  // either. This code has no text of its own in `create`, so the back end's text is kept.
  expect(await store.create({ name: 'a', versionEntry })).toBeUndefined();
  expect(store).toMatchObject({
    error: 'No versions',
    errorCode: 'MANIFEST_FETCH_FAILED',
    recentlyCreatedId: null,
  });
  expect(downloadsStore.instanceDownloads.size).toBe(0);
});

test.each([
  ['GAME_RUNNING', /^The game is running/],
  ['INSTALL_IN_PROGRESS', /^Something else is still being installed/],
] as const)('the refusal %s is explained for a change of version', async (code, text) => {
  fakeApi.answer({
    instances: { changeVersion: () => ({ success: false, code, error: 'refused' }) },
  });
  // Both codes have a translated text, which replaces the back end's "refused".
  expect(await store.changeVersion('a', versionEntry)).toMatchObject({
    success: false,
    error: expect.stringMatching(text),
  });
});

test.each([
  ['GAME_RUNNING', 'refused', /^Stop the game/, /^Stop the game/],
  ['INSTALL_IN_PROGRESS', 'busy', /^busy$/, /^Wait for the download/],
  ['FILES_LINKED', 'linked', /^"Other" uses files/, /^"Other" uses files/],
  [undefined, 'odd', /^odd$/, /^odd$/],
  [undefined, '', /^Could not delete instance$/, /^Could not delete this instance's data$/],
] as const)(
  'the refusal %s "%s" is explained for deleting and for emptying an instance',
  async (code, error, deleted, purged) => {
    // The failure texts go by `linkedFrom`, not by the code `FILES_LINKED`, so only that row may
    // set it.
    const linkedFrom = code === 'FILES_LINKED' ? 'Other' : undefined;
    // Both requests get the same refusal, but only emptying has a text for `INSTALL_IN_PROGRESS`;
    // deleting shows the raw "busy". With neither code nor error, each falls back to its own
    // general text.
    const refuse = () => ({ success: false as const, code, error, linkedFrom });
    fakeApi.answer({ instances: { delete: refuse, purge: refuse } });
    expect(await store.delete('a', { deleteData: false })).toBe(false);
    expect(store.error).toMatch(deleted);
    expect(fakeApi.calls('instances.delete')).toEqual([['a', false]]);
    expect(await store.purge('a')).toBe(false);
    expect(store.error).toMatch(purged);
  },
);

test('the taskbar of Windows gets the recent instances only when they change', async () => {
  fakeApi.setPlatform('win32');
  const jumpList = new JumpList();
  const meadow = sampleInstance({ icon: undefined });
  await jumpList.sync([meadow]);
  // Play time isn't part of the signature of id, name and icon, so this sends nothing. The new
  // name in the next call does.
  await jumpList.sync([{ ...meadow, playTime: 60 }]);
  await jumpList.sync([{ ...meadow, name: 'Hill' }]);
  fakeApi.setPlatform('linux');
  // On other platforms `sync` returns at once, so even the changed, empty list isn't sent.
  await jumpList.sync([]);
  expect(fakeApi.calls('jumplist.setRecents')).toEqual([
    [[{ id: 'meadow', name: 'Meadow', iconPng: null }]],
    [[{ id: 'meadow', name: 'Hill', iconPng: null }]],
  ]);
});
