/*
 * Checks how the remote configuration shapes the home page: which blocks it arranges, and where
 * the news are fetched. Each test sets the fake back end's answer before it loads a store.
 */
import { flushSync } from 'svelte';
import { expect, test } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { newsStore } from '../news/news-store.svelte.ts';
import { DASHBOARD_PRESETS } from './dashboard-layout.ts';
import { remoteConfigStore, RemoteConfigStore } from './remote-config-store.svelte.ts';

// Known blocks win over a variant, and a variant over the default. Duplicates among the blocks are
// kept, and a document that isn't a record counts as an empty one.
test.each<[string, unknown, readonly string[]]>([
  ['nothing', null, DASHBOARD_PRESETS['news-modpacks']],
  ['a variant', { dashboardVariant: 'full' }, DASHBOARD_PRESETS.full],
  ['an unknown variant', { dashboardVariant: 'toString' }, DASHBOARD_PRESETS['news-modpacks']],
  ['blocks, some unknown', { dashboardBlocks: ['news', 'banner', 7, 'news'] }, ['news', 'news']],
  [
    'only unknown blocks',
    { dashboardBlocks: ['banner'], dashboardVariant: 'news' },
    DASHBOARD_PRESETS.news,
  ],
  ['no record', 'closed', DASHBOARD_PRESETS['news-modpacks']],
])('the dashboard is arranged by %s', async (_, document, blocks) => {
  fakeApi.answer({ remoteConfig: { fetch: () => document as object } });
  // A new store for each row, as a loaded one would keep its document for half an hour.
  const store = new RemoteConfigStore();
  await store.load();
  expect(store.resolvedLayout).toEqual(blocks);
});

test('the news come from the address in the remote configuration, even if that arrives after them', async () => {
  const newsUrl = 'https://example.org/news.json';
  fakeApi.answer({ remoteConfig: { fetch: () => ({ newsUrl }) } });
  await newsStore.load();
  await remoteConfigStore.load();
  // Runs the pending effects now, so that the second fetch has begun before the test waits for it.
  // The first had no address yet.
  flushSync();
  await fakeApi.settled();
  expect(fakeApi.calls('news.fetch')).toEqual([[undefined], [newsUrl]]);
});
