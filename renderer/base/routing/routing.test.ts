/*
 * Tests the one-step history of `NavigationStore` and the place that it keeps in the window's
 * address. Each test makes its own routers, but they all write to the same address.
 */
import { expect, test } from 'vitest';
import { fakeApi } from '../testing/fake-api.ts';
import { keptInAddress } from './address-memory.ts';
import { NavigationStore } from './navigation-store.svelte.ts';

/**
 * Gives the bare page name when there are no parameters, and otherwise a pair.
 */
const where = ({ page, params }: NavigationStore) => (params ? [page, params] : page);

test('the way back is one step of history, and then depends on the kind of page', () => {
  const router = new NavigationStore();
  // The dashboard is its own fallback, so this step does nothing and leaves no way forward.
  router.navigateBack();
  expect([where(router), router.canGoForward]).toEqual(['dashboard', false]);

  const instance = ['detail', { type: 'instance', slug: 'meadow' }];
  router.navigateTo('library');
  router.navigateToDetail('instance', 'meadow');
  expect(where(router)).toEqual(instance);
  router.navigateBack();
  expect([where(router), router.returning]).toEqual(['library', true]);
  router.navigateForward();
  expect([where(router), router.returning]).toEqual([instance, false]);
  router.navigateBack();
  // The step before used up the history, so this one takes the fallback for a page without a type.
  router.navigateBack();
  expect([where(router), router.forwardPage]).toEqual(['dashboard', 'library']);
  router.navigateTo('servers');
  expect(router.canGoForward).toBe(false);
});

test('a window that is opened anew shows the page that it showed', () => {
  // An unescaped "&" would cut the value short in the address.
  const instance = ['detail', { type: 'instance', slug: 'meadow & lake' }];
  const router = new NavigationStore();
  router.navigateToDetail('instance', 'meadow & lake');
  expect(where(new NavigationStore(keptInAddress('place')))).toEqual(instance);
  // The content browser isn't kept, so the address still names the instance.
  router.navigateTo('contentbrowser');
  expect(where(new NavigationStore(keptInAddress('place')))).toEqual(instance);
  new NavigationStore().navigateTo('library');
  expect(where(new NavigationStore(keptInAddress('place')))).toBe('library');
});

test('a project leads back to the one that named it, with all its parameters', () => {
  const router = new NavigationStore();
  router.navigateToDetail('mod', 'lanterns', 'modrinth', 'meadow');
  const first = where(router);
  router.navigateToDetail('mod', 'library-mod');
  // Unlike `toEqual`, this fails if `source` or `instanceId` is present as undefined.
  expect(router.params).toStrictEqual({ type: 'mod', slug: 'library-mod' });
  router.navigateBack();
  expect(where(router)).toEqual(first);
  // No history is left, so the type "mod" decides.
  router.navigateBack();
  expect(where(router)).toBe('discoverContent');
});

test('the way back from an instance that was returned to is the library', () => {
  const router = new NavigationStore();
  router.navigateTo('contentbrowser');
  router.navigateToInstance('meadow');
  expect([router.returning, router.previousPage]).toEqual([true, undefined]);
  router.navigateBack();
  expect(where(router)).toBe('library');
});

test('a new instance is made in the library without a step back to the library', () => {
  const router = new NavigationStore();
  router.navigateTo('servers');
  router.navigateTo('library');
  router.navigateTo('newInstance');
  // The request was made from the library, so the answer adds no step and "servers" stays the
  // previous page.
  router.navigateTo('library');
  router.navigateBack();
  expect(where(router)).toBe('servers');
});

test('the request for a new instance leaves no trace in the history', async () => {
  const router = new NavigationStore();
  router.navigateTo('servers');
  router.navigateTo('newInstance');
  // Here the request came from "servers", which becomes the previous page in place of
  // "newInstance".
  router.navigateTo('library');
  router.navigateBack();
  expect(where(router)).toBe('servers');
  router.navigateForward();
  expect(where(router)).toBe('library');
  await fakeApi.settled();
  // The list is exact, so calls of earlier tests must have been forgotten by now.
  expect(fakeApi.calls('analytics.track').map(([, params]) => params)).toEqual(
    ['servers', 'newInstance', 'library'].map((screen_name) => ({ screen_name })),
  );
});
