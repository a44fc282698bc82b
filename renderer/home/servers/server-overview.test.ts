import { afterEach, expect, test, vi } from 'vitest';
import { sampleServer } from '../../base/testing/sample-records.ts';
import { settled, show } from '../../base/testing/shown-components.ts';
import ServerOverviewTab from './ServerOverviewTab.svelte';

const ADDRESS = 'https://www.youtube.com/embed/abc';

afterEach(() => vi.restoreAllMocks());

test.each([
  ['can be reached', () => Promise.resolve(new Response()), ADDRESS],
  ['can’t be reached', () => Promise.reject(new TypeError('Failed to fetch')), undefined],
])('the trailer is shown only if its host answers: it %s', async (_, answer, shown) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(globalThis, 'fetch').mockImplementation(answer);
  const detail = { links: [], social: { youtubeEmbedUrl: ADDRESS } };
  show(ServerOverviewTab, { server: sampleServer(), detail, isLoading: false, onJoin: () => {} });
  await settled();
  expect(document.querySelector('iframe')?.src).toBe(shown);
});

test('a description that may still come isn’t said to be missing', () => {
  const props = { server: sampleServer(), detail: undefined, onJoin: () => {} };
  show(ServerOverviewTab, { ...props, isLoading: true });
  expect(document.body.textContent).not.toContain('No description available.');
  show(ServerOverviewTab, { ...props, isLoading: false });
  expect(document.body.textContent).toContain('No description available.');
});
