/*
 * Checks how the skin store copes with answers that come late, fail or cross with a change, using
 * a fake back end. Each test starts with a new store, and `load` brings it to the end of a load.
 * To fix the order of events, some tests hold an answer back in a promise, change the store
 * meanwhile, and only then resolve it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import type { Appearance } from '../../../bridge/records/skins.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAppearance } from '../../base/testing/sample-records.ts';
import { SkinStore } from './skin-store.svelte.ts';

const ANN = { uuid: 'a'.repeat(32), type: 'microsoft' } as const;
const BOB = { uuid: 'b'.repeat(32), type: 'microsoft' } as const;

const LOOK = { texture: { kind: 'current' }, variant: 'slim' } as const;

const lookOf = ({ uuid }: { uuid: string }, activeCapeId: string | null = null) =>
  sampleAppearance({ uuid, activeCapeId });

let store: SkinStore;

beforeEach(() => {
  store = new SkinStore();
});

async function load(account: typeof ANN | typeof BOB, code?: ServiceResult<never>['code']) {
  fakeApi.answer({
    skin: { getProfile: () => (code ? { code } : { code: 'SUCCESS', data: lookOf(account) }) },
  });
  // `loading` turns false only after the presets and the texture id were read too, so nothing of
  // this load is still under way in the tests.
  store.loadForAccount(account);
  await vi.waitFor(() => expect(store.loading).toBe(false));
}

test('late answers for another account are dropped', async () => {
  const late = Promise.withResolvers<ServiceResult<Appearance>>();
  fakeApi.answer({ skin: { getProfile: () => late.promise } });
  store.loadForAccount(ANN);
  await load(BOB);
  late.resolve({ code: 'SUCCESS', data: lookOf(ANN) });
  // Events don't belong to a load, so the store compares their uuid with that of the account on
  // screen.
  fakeApi.fire('skin:appearance-updated', lookOf(ANN, 'cape'));
  await fakeApi.settled();
  expect([store.appearance?.uuid, store.currentCapeId]).toEqual([BOB.uuid, null]);

  const applied = Promise.withResolvers<ServiceResult<Appearance>>();
  fakeApi.answer({ skin: { apply: () => applied.promise } });
  const applying = store.apply(LOOK);
  // The account changes while BOB's look is still being put on.
  await load(ANN);
  applied.resolve({ code: 'INVALID_IMAGE' });
  expect(await applying).toBe(false);
  // The error belongs to BOB and must not show up for ANN, but `busy` has to end all the same.
  expect([store.errorCode, store.busy]).toEqual([null, false]);
});

test('a profile that was asked for before a change does not undo it', async () => {
  await load(ANN);
  const old = Promise.withResolvers<ServiceResult<Appearance>>();
  fakeApi.answer({ skin: { getProfile: () => old.promise } });
  void store.revalidate();
  // The event replaces `appearance`. The waiting request then sees that it is no longer the object
  // it started with, and drops its answer.
  fakeApi.fire('skin:appearance-updated', lookOf(ANN, 'cape'));
  old.resolve({ code: 'SUCCESS', data: lookOf(ANN) });
  await fakeApi.settled();
  expect(store.currentCapeId).toBe('cape');
});

test('loading ends, also without an account', async () => {
  store.loadForAccount(ANN);
  expect(store.loading).toBe(true);
  // The first load can't end `loading` any more, because its object is no longer the current one.
  // This call has to do it.
  store.loadForAccount(null);
  expect(store.loading).toBe(false);
});

test.each([
  ['CONNECTION_ISSUE', 'CONNECTION_ISSUE'],
  // An account that must sign in again hears of it elsewhere.
  ['FORBIDDEN', null],
] as const)('without a profile (%s) the kept skin is shown', async (code, told) => {
  await load(ANN, code);
  expect([store.errorCode, store.loading]).toEqual([told, false]);
  // The picture doesn't depend on the profile: it is the stored skin or, without one, a default
  // skin.
  expect(store.currentSkinUrl).toMatch(/^data:image\/png/);
  await load(ANN);
  expect(store.errorCode).toBeNull();
});

test('the store tells when a look was put on without its cape, or not at all', async () => {
  await load(ANN);
  const data = lookOf(ANN);
  fakeApi.answer({ skin: { apply: () => ({ code: 'SUCCESS', data, partial: 'cape' }) } });
  expect(await store.apply(LOOK)).toBe(true);
  expect(store.partialCape).toBe(true);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  fakeApi.answer({
    skin: {
      apply: () => {
        throw new Error('The back end is gone');
      },
    },
  });
  // The exception turns into the code "ERROR", and `partialCape` from the call before is cleared
  // at the start.
  expect(await store.apply(LOOK)).toBe(false);
  expect([store.partialCape, store.errorCode, store.busy]).toEqual([false, 'ERROR', false]);
});

test('pressing refresh again and again asks the services only once', async () => {
  await load(ANN);
  for (let presses = 0; presses < 3; presses++) await store.refreshNow();
  // One call comes from `load` and one from the first press. The other two presses fall into the
  // pause of five seconds.
  expect(fakeApi.calls('skin.getProfile')).toHaveLength(2);
});
