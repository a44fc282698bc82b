/*
 * Mounts two components of the server page and checks what they render from their props and from a
 * replaced `fetch`. The trailer cases look for an iframe, the banner cases at the video's autoplay
 * flag, and the last test at a text that depends on `isLoading`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { sampleServer } from '../../base/testing/sample-records.ts';
import { settled, show } from '../../base/testing/shown-components.ts';
import ServerBannerMedia from './ServerBannerMedia.svelte';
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
  // The faked `fetch` settles asynchronously, so the document is read only after this wait.
  // Without an iframe, `?.src` gives undefined, which is what the rejected case expects.
  await settled();
  expect(document.querySelector('iframe')?.src).toBe(shown);
});

test.each([true, false])('with less motion (%s), a film stands still', (isReduced) => {
  document.documentElement.classList.toggle('performance', isReduced);
  const banner = { url: 'https://films.example/lobby.mp4', isVideo: true };
  show(ServerBannerMedia, { banner, serverName: 'Hollow Pines' });
  expect(document.querySelector('video')!.autoplay).toBe(!isReduced);
  // The class sits on the root element, not in the component, so it would stay for the tests that
  // follow.
  document.documentElement.classList.remove('performance');
});

test('a description that may still come isn’t said to be missing', () => {
  const props = { server: sampleServer(), detail: undefined, onJoin: () => {} };
  show(ServerOverviewTab, { ...props, isLoading: true });
  expect(document.body.textContent).not.toContain('No description available.');
  show(ServerOverviewTab, { ...props, isLoading: false });
  expect(document.body.textContent).toContain('No description available.');
});
