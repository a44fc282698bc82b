/*
 * Drives the shared `changeModVersionStore` against faked answers, without mounting the dialog.
 * Before each test a Fabric instance is loaded and the store opened for a mod with two versions,
 * of which only one fits the instance's game version. `open` returns before the versions have
 * arrived, so the setup waits for them.
 */
import { beforeEach, expect, test } from 'vitest';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  sampleContentItem,
  sampleInstance,
  sampleProjectVersion,
} from '../../base/testing/sample-records.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { changeModVersionStore as store } from './change-mod-version-store.svelte.ts';

const fitting = sampleProjectVersion({ id: 'new' });
const older = sampleProjectVersion({ id: 'old', gameVersions: ['1.12.2'] });
const item = sampleContentItem();

beforeEach(async () => {
  // The downloads store outlives each test. An entry left in the 'error' state for this instance
  // would make `applyUpdates` return false even when the update worked.
  downloadsStore.instanceDownloads.clear();
  fakeApi.answer({
    instances: { initialize: () => [sampleInstance({ gameType: 'fabric' })] },
    content: { modrinth: { getVersions: () => [fitting, older] } },
  });
  await instancesStore.initialize();
  store.open('meadow', item);
  await fakeApi.settled();
});

test('versions for other game versions are hidden until the user asks', () => {
  expect(fakeApi.calls('content.modrinth.getVersions')).toEqual([
    [item.projectId, { loaders: ['fabric'] }],
  ]);
  expect(store.shown).toEqual([fitting]);
  store.hidesIncompatible = false;
  expect(store.shown).toEqual([fitting, older]);
});

test('a failed change of the mod’s version is reported, and the dialog stays open', async () => {
  fakeApi.answer({ content: { updates: { apply: () => ({ applied: 0, failed: 1 }) } } });
  await store.apply(older);
  expect(toastStore.items.at(-1)?.title).toBe('0 succeeded, 1 failed');
  // With null here `apply` accepts another call, which the second half of the test relies on.
  expect([store.isOpen, store.applyingVersionId]).toEqual([true, null]);

  downloadsStore.instanceDownloads.clear();
  fakeApi.answer({ content: { updates: { apply: () => ({ applied: 1, failed: 0 }) } } });
  await store.apply(older);
  expect(store.isOpen).toBe(false);
});

test('an answer for a mod that is no longer asked about is dropped', async () => {
  let answer: (versions: (typeof fitting)[]) => void = () => {};
  fakeApi.answer({
    content: {
      modrinth: { getVersions: () => new Promise((resolve) => (answer = resolve)) },
    },
  });
  store.open('meadow', item);
  // Gives the first request time to reach the fake, so that `answer` holds its resolver before the
  // fake is replaced.
  await new Promise((resolve) => setTimeout(resolve));
  fakeApi.answer({ content: { modrinth: { getVersions: () => [older] } } });
  store.open('meadow', sampleContentItem({ projectId: 'other' }));
  await new Promise((resolve) => setTimeout(resolve));
  // The first request is answered last; without the target check in `#load`, `fitting` would
  // replace `older`. Although `older` doesn't fit the instance, it is shown, since a list of one
  // version is never mixed.
  answer([fitting]);
  await fakeApi.settled();
  expect(store.shown).toEqual([older]);
});
