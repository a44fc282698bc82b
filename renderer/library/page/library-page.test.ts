/*
 * Checks that highlighting an instance empties the library's search field, so that a card hidden
 * by the search is shown again.
 */
import { flushSync } from 'svelte';
import { expect, test, vi } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { show } from '../../base/testing/shown-components.ts';
import { instancesStore } from '../instances/instances-store.svelte.ts';
import LibraryPage from './LibraryPage.svelte';

test('a new instance is to be seen, whatever was searched for', async () => {
  fakeApi.answer({ instances: { initialize: () => [sampleInstance()] } });
  await instancesStore.initialize();
  // Callbacks handed to this stub never run, so no idle work happens during the test.
  vi.stubGlobal('requestIdleCallback', () => {});
  show(LibraryPage, {});
  const search = document.querySelector('input')!;
  const type = (text: string) => {
    search.value = text;
    search.dispatchEvent(new Event('input', { bubbles: true }));
  };
  const isFound = () => document.querySelector('[data-card]') !== null;
  type('bog');
  // The card has to disappear first, or the last check would pass without the search having had
  // any effect.
  await vi.waitFor(() => expect(isFound()).toBe(false));
  instancesStore.highlightInstance('meadow');
  flushSync();
  expect([search.value, isFound()]).toEqual(['', true]);
});
