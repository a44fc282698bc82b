/*
 * Mounts the search results, or the whole Content Hub, and checks which searches reach the fake
 * Modrinth API and what is shown afterwards. The search store is shared and remembers its last
 * search, which reopened results use again, so it is cleared before each test. Calls are counted
 * in total within a test, not per step.
 */
import { flushSync } from 'svelte';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ContentPlatform, ContentType } from '../../../bridge/records/content.ts';
import { discoverFilterStore as filters } from '../../base/features/discover-filter-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleProject } from '../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import ContentHubPage from '../ContentHubPage.svelte';
import { contentSearchStore } from './content-search-store.svelte.ts';
import ContentSearchResults from './ContentSearchResults.svelte';

const onSourceChange = vi.fn<(source: ContentPlatform) => void>();

beforeEach(() => {
  contentSearchStore.clearSearch();
  answer(30);
});

/**
 * With 21 results per page, 30 hits make two pages, which is why a button "2" exists. Both pages
 * return the same two projects.
 */
function answer(totalHits: number): void {
  const hits = ['a', 'b'].map((id) => sampleProject({ id, name: `Project ${id}` }));
  fakeApi.answer({
    content: { modrinth: { search: () => ({ hits, totalHits, offset: 0, limit: 21 }) } },
  });
}

async function showResults(category: ContentType = 'mod', loaders: string[] = []): Promise<void> {
  show(ContentSearchResults, {
    category,
    loaders,
    source: 'modrinth' as const,
    scope: 'discover',
    onSourceChange,
  });
  await settle();
}

async function settle(): Promise<void> {
  await fakeApi.settled();
  flushSync();
}

const searches = () => fakeApi.calls('content.modrinth.search').map(([query]) => query);

test('results that are opened again show the page that was left, unless the search had failed', async () => {
  await showResults();
  press('2');
  await settle();
  expect(searches()).toMatchObject([{ offset: 0 }, { offset: 21, limit: 21, sortOrder: 'desc' }]);

  await showResults();
  // Same scope and filters, so the stored results are used and page 2 stays current. Other
  // loaders, as below, need a new search.
  expect(searches()).toHaveLength(2);
  expect(findButton('2')?.ariaCurrent).toBe('page');
  await showResults('mod', ['fabric']);
  expect(searches()).toHaveLength(3);

  fakeApi.answer({
    content: {
      modrinth: {
        search: () => {
          throw new Error('timeout: too slow');
        },
      },
    },
  });
  press('2');
  await settle();
  expect(document.body.textContent).toContain('too slow');
  // The failed search had the same type and source as the results before it, so those stay beside
  // the error.
  expect(findButton('Project a')).toBeDefined();
  answer(30);
  await showResults('mod', ['fabric']);
  // Two pages, the change of loaders, the failure and this repetition make five: a failed search
  // isn't reused.
  expect(searches()).toHaveLength(5);
});

test('a search for resource packs ignores the chosen loaders', async () => {
  await showResults('resourcepack', ['fabric']);
  expect(searches()).toMatchObject([{ type: 'resourcepack' }]);
  // The key must be missing altogether, not hold an empty list.
  expect(searches()[0]).not.toHaveProperty('loaders');
});

test('a search in the Content Hub uses only loaders that are offered for the type', async () => {
  filters.setContentType('mod');
  filters.setLoaders(['legacy-fabric', 'fabric', 'quilt']);
  show(ContentHubPage, {});
  await settle();
  filters.setContentType('modpack');
  await settle();
  expect(searches()).toMatchObject([
    { type: 'mod', loaders: ['legacy-fabric', 'fabric', 'quilt'] },
    { type: 'modpack', loaders: ['fabric', 'quilt'] },
  ]);
  // The filter store is shared too and the setup doesn't reset it.
  filters.setLoaders([]);
});

test('worlds aren’t searched on Modrinth, and the page offers CurseForge', async () => {
  await showResults('world');
  expect(searches()).toEqual([]);
  press('Switch to CurseForge');
  expect(onSourceChange).toHaveBeenCalledWith('curseforge');
});
