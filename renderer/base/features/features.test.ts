/*
 * Runs the three feature stores against a fake back end that records calls and gives prepared
 * answers. Each test makes stores of its own, so that nothing loaded or switched elsewhere shows
 * up in it.
 */
import { expect, test, vi } from 'vitest';
import { fakeApi } from '../testing/fake-api.ts';
import { sampleSettings } from '../testing/sample-records.ts';
import { DiscoverFilterStore } from './discover-filter-store.svelte.ts';
import { FeatureFlagStore } from './feature-flag-store.svelte.ts';
import { FeatureToggleStore } from './feature-toggle-store.svelte.ts';

test('a flag that returns to its default is no longer stored', async () => {
  const flags = new FeatureFlagStore();
  expect(flags.enabled('unknown')).toBe(false);
  // The flag is off by default, so the first toggle makes an override and the second removes it.
  await flags.toggle('exampleFlag');
  expect([flags.enabled('exampleFlag'), flags.hasOverrides]).toEqual([true, true]);
  await flags.toggle('exampleFlag');
  expect([flags.enabled('exampleFlag'), flags.hasOverrides]).toEqual([false, false]);
  expect(fakeApi.calls('settings.set')).toEqual([
    [{ featureFlags: { exampleFlag: true } }],
    [{ featureFlags: { exampleFlag: null } }],
  ]);
});

test('switches are read again after a failure, and changed before the back end answers', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const toggles = new FeatureToggleStore();
  const listener = vi.fn();
  toggles.onChange(listener);
  fakeApi.answer({
    settings: {
      getAll: () => {
        throw new Error('not yet');
      },
    },
  });
  await toggles.load();
  expect(toggles.loaded).toBe(false);
  fakeApi.answer({ settings: { getAll: () => sampleSettings({ disableQuickplay: true }) } });
  await toggles.load();
  // The third call finds the switches loaded and asks nothing: the two recorded calls are the
  // failed one and the one that worked.
  await toggles.load();
  expect(toggles).toMatchObject({ loaded: true, disableQuickplay: true });
  expect(fakeApi.calls('settings.getAll')).toHaveLength(2);

  // The promise is kept and not awaited yet, so that the next lines see the state before the
  // answer.
  const stored = toggles.setFriendsList(false);
  expect(toggles.disableFriendsList).toBe(true);
  // One call came from the load that worked and one from the switch. The failed load told
  // listeners nothing.
  expect(listener).toHaveBeenCalledTimes(2);
  await stored;
  expect(fakeApi.calls('settings.set')).toEqual([[{ disableFriendsList: true }]]);
});

test('of two switches that can’t be stored, each is taken back', async () => {
  const toggles = new FeatureToggleStore();
  fakeApi.answer({
    settings: {
      set: () => {
        throw new Error('the disk is full');
      },
    },
  });
  // Both switches change before either failure is handled. If each put back a full copy of the
  // earlier state, the second would bring back the first one's `disableFriendsList: true`.
  await Promise.allSettled([toggles.setFriendsList(false), toggles.setQuickplayDisabled(true)]);
  expect(toggles).toMatchObject({ disableFriendsList: false, disableQuickplay: false });
});

test('the chosen categories are dropped with another content type or platform', () => {
  const filters = new DiscoverFilterStore();
  filters.setVersion('1.21.4');
  filters.setCategories(['magic']);
  filters.setContentType('mod');
  expect(filters.activeCategories).toEqual([]);
  filters.setCategories(['food']);
  // Only the categories go: the content type and the version chosen earlier must outlast the
  // change of platform.
  filters.setSource('curseforge');
  expect(filters).toMatchObject({
    activeContentType: 'mod',
    activeVersion: '1.21.4',
    activeCategories: [],
  });
  // A window that is opened anew goes on with them.
  expect(new DiscoverFilterStore()).toMatchObject({ activeSource: 'curseforge' });
});
