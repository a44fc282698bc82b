/*
 * Checks when the cache of heads asks for a skin again and what it returns meanwhile. `ensure`
 * answers at once, with `null` until a head is ready, so the tests call it, let the fake back end
 * settle and call it again.
 */
import { beforeEach, expect, test } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { AvatarCache } from './avatar-cache.svelte.ts';
import { fetchDefaultSkinBytes } from './default-skins.ts';

const ANN = { uuid: 'a'.repeat(32), type: 'microsoft' } as const;

let heads: AvatarCache;
/** Ann's skin as the services have it. Its one byte stands for the picture. */
let skin: Uint8Array | null;

beforeEach(() => {
  skin = new Uint8Array([1]);
  // Reads `skin` at the time of the request, so a test can change it midway.
  fakeApi.answer({ skin: { get: () => skin } });
  // Instead of drawing, this turns the first byte into text: head "2" was made from skin `[2]`.
  heads = new AvatarCache(async (picture) => String((picture as Uint8Array)[0]));
});

async function headOfAnn(): Promise<string | null> {
  heads.ensure(ANN);
  await fakeApi.settled();
  return heads.ensure(ANN);
}

const requests = () => fakeApi.calls('skin.get').length;

test('a head is made once, and anew with a new skin', async () => {
  // Ten calls before the answer must share one request, as the count below shows.
  for (let shown = 0; shown < 10; shown++) expect(heads.ensure(ANN)).toBeNull();
  expect(await headOfAnn()).toBe('1');
  expect(requests()).toBe(1);

  skin = new Uint8Array([2]);
  fakeApi.fire('skin:updated', { uuid: 'b'.repeat(32), accountType: 'microsoft' });
  fakeApi.fire('skin:updated', { uuid: ANN.uuid, accountType: 'microsoft' });
  // After an update the old head stays until the new one is ready, while `clear` below drops it at
  // once. Bob's event, for another uuid, adds no request.
  expect(heads.ensure(ANN)).toBe('1');
  expect(await headOfAnn()).toBe('2');
  expect(requests()).toBe(2);

  skin = new Uint8Array([3]);
  heads.clear();
  expect(heads.ensure(ANN)).toBeNull();
  expect(await headOfAnn()).toBe('3');
});

test('a skin that changes while it is fetched is fetched again', async () => {
  const old = Promise.withResolvers<Uint8Array>();
  fakeApi.answer({ skin: { get: () => old.promise } });
  heads.ensure(ANN);
  await Promise.resolve();
  fakeApi.answer({ skin: { get: () => new Uint8Array([2]) } });
  fakeApi.fire('skin:updated', { uuid: ANN.uuid, accountType: 'microsoft' });
  // The outdated bytes arrive after the event and must not win over the new skin.
  old.resolve(new Uint8Array([1]));
  expect(await headOfAnn()).toBe('2');
});

test('without a network a default skin stands in, until the network returns', async () => {
  skin = null;
  expect(await headOfAnn()).toBe(String(fetchDefaultSkinBytes(ANN.uuid)![0]));
  skin = new Uint8Array([1]);
  expect(requests()).toBe(1);
  fakeApi.setOnline(false);
  fakeApi.setOnline(true);
  expect(await headOfAnn()).toBe('1');
});
