/*
 * Checks which error text a page gets when its request fails, either for want of a handler or
 * inside one.
 */
import { expect, test } from 'vitest';
import { API } from '../../bridge/api.ts';
import { openPage } from '../../tests/page.ts';
import { RecordingPlatform } from '../platform/recording.ts';
import { serve } from './bridge.ts';

test('a request that nobody serves fails with a clear text', async () => {
  const api = openPage(new RecordingPlatform());
  await expect(api.app.getVersion()).rejects.toThrow('is not available in this version');
});

test('a mistake in the program is for the log, not for the player', async () => {
  const api = openPage(new RecordingPlatform());
  const answer = {} as { hits: string[] };
  // `hits` is undefined, so `.map` throws a `TypeError`. `textForPlayer` replaces that message
  // before the page sees it.
  serve(API.app, { getVersion: () => answer.hits.map(String).join() });
  await expect(api.app.getVersion()).rejects.toThrow(/^Something unexpected/);
});
