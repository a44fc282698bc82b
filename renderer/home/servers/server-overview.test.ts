import { afterEach, expect, test, vi } from 'vitest';
import { sampleServer } from '../../base/testing/sample-records.ts';
import { settled, show } from '../../base/testing/shown-components.ts';
import ServerOverviewTab from './ServerOverviewTab.svelte';

const ADDRESS = 'https://www.youtube.com/embed/abc';

afterEach(() => vi.restoreAllMocks());

test.each([
  ['can be reached', () => Promise.resolve(new Response()), ADDRESS],
  ['can’t be reached', () => Promise.reject(new TypeError('Failed to fetch')), undefined],
])('the trailer is there when its host %s', async (_, answer, shown) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(globalThis, 'fetch').mockImplementation(answer);
  const detail = { links: [], social: { youtubeEmbedUrl: ADDRESS } };
  show(ServerOverviewTab, { server: sampleServer(), detail, onJoin: () => {} });
  await settled();
  expect(document.querySelector('iframe')?.src).toBe(shown);
});
