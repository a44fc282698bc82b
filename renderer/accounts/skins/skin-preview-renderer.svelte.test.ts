/*
 * Tests how previews are queued and kept, with a fake model that notes its drawings and disposals,
 * so that no WebGL is needed.
 */
import { expect, test, vi } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import type { Look } from './player-model.ts';
import { SkinPreviewRenderer } from './skin-preview-renderer.svelte.ts';

const look = (key: string) =>
  ({ key, skinUrl: key, capeUrl: null, variant: 'slim' }) as const satisfies Look & { key: string };

test('each look is drawn once, by one model that is then given back', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const drawn: (string | null)[] = [];
  let disposals = 0;
  const previews = new SkinPreviewRenderer(async () => ({
    async photograph({ skinUrl }) {
      // Thrown before the look is noted, so it is missing from the drawn ones; those after it must
      // still be drawn.
      if (skinUrl === 'broken') throw new Error('That is no skin');
      drawn.push(skinUrl);
      return `picture of ${skinUrl}`;
    },
    dispose: () => void disposals++,
  }));
  previews.request([look('a'), look('a'), look('broken'), look('b')]);
  // Comes before the first batch is done: b isn't drawn twice, and one disposal serves both
  // requests.
  previews.request([look('b'), look('c')]);
  await fakeApi.settled();
  expect([drawn, disposals]).toEqual([['a', 'b', 'c'], 1]);
  expect(previews.get('c')).toEqual({ url: 'picture of c', flat: false });
  expect(previews.get('broken')).toBeNull();

  // Forgets b but keeps a, so only b is drawn again, which takes a second disposal.
  previews.prune(new Set(['a']));
  previews.request([look('a'), look('b')]);
  await fakeApi.settled();
  expect([drawn, disposals]).toEqual([['a', 'b', 'c', 'b'], 2]);
});
