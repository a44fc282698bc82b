/*
 * Runs the whole `App` against `fakeApi` and checks what spans several parts: the order of the
 * questions at the start, the checks for updates, the report of a drawn screen, and the keys for
 * back and forward. `start` mounts the app and waits for the faked calls, after which a test fires
 * events or presses keys and looks at the stores, the page or the recorded calls. Answers that
 * differ from the defaults must be given before the call that needs them, and `afterEach` unmounts
 * the one app in `app`.
 */
import { flushSync, mount, unmount } from 'svelte';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../../tests/until.ts';
import type { ModUpdateCheckResult } from '../../../bridge/records/content.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { LAYER_HEIGHTS, openLayer } from '../../base/controls/layers.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleSettings } from '../../base/testing/sample-records.ts';
import { press } from '../../base/testing/shown-components.ts';
import { themeStore } from '../../base/theme/theme-store.svelte.ts';
import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import App from './App.svelte';
// On a busy machine, a test that loads this itself could take too long.
import './MainLayout.svelte';
import { rootDialogs } from './root-dialogs.svelte.ts';
import { chooseAnalytics, choosePerformanceMode } from './start-notices.ts';

let app: object;

async function start(settings: Parameters<typeof sampleSettings>[0]): Promise<void> {
  // The settings are answered before the mount, because the app asks for them as it starts.
  fakeApi.answer({ settings: { getAll: () => sampleSettings(settings) } });
  app = mount(App, { target: document.body });
  flushSync();
  await fakeApi.settled();
}

/** Whatever of the start lies above the main layout now. */
const shown = () => [
  ...(rootDialogs.analyticsConsent ? ['analytics'] : []),
  ...(alertDialogStore.isOpen ? ['early access'] : []),
  ...(rootDialogs.performanceSuggestion ? ['performance'] : []),
];

beforeEach(() => {
  localStorage.clear();
  // The suggestion is always due here, so when it stays away, the app itself held it back.
  vi.spyOn(themeStore, 'shouldSuggestPerformanceMode').mockResolvedValue(true);
});
afterEach(() => unmount(app));
// The app may still load screens, which would fail once the test's window is gone.
afterAll(() => vi.dynamicImportSettled());

test('a newcomer is asked one thing at a time', async () => {
  await start({ analyticsConsentChosen: false });
  expect(shown()).toEqual(['analytics']);
  chooseAnalytics(false);
  expect(shown()).toEqual(['early access']);
  alertDialogStore.close();
  // The performance question would be due, yet it doesn't follow in the same start as the consent
  // question.
  expect(shown()).toEqual([]);
});

test('a build without analytics doesn’t ask for consent', async () => {
  fakeApi.answer({
    app: { getFeatures: () => ({ analytics: false, discord: true, servers: true }) },
  });
  await start({ analyticsConsentChosen: false });
  expect(shown()).toEqual(['early access']);
  // Skipping the question must not store a choice on the player's behalf.
  expect(fakeApi.calls('settings.set')).toEqual([]);
});

test('a later start asks only the questions that are left', async () => {
  await start({ analyticsConsentChosen: true });
  expect(shown()).toEqual(['early access']);
  alertDialogStore.close();
  await fakeApi.settled();
  expect(shown()).toEqual(['performance']);
  choosePerformanceMode(false);
  expect(shown()).toEqual([]);
});

test('when the network comes back, updates are looked for only if no game runs', async () => {
  await start({});
  // The recorded calls add up within a test, so the running game has to come first: 0 calls while
  // it runs, then 1 once it has stopped.
  for (const state of ['running', 'stopped'] as const) {
    fakeApi.fire('game:state-changed', { instanceId: 'a', state });
    window.dispatchEvent(new Event('online'));
    await fakeApi.settled();
    expect(fakeApi.calls('updater.checkNow')).toHaveLength(state === 'running' ? 0 : 1);
  }
});

test('after an installation that ends during a check for updates, they are looked for again', async () => {
  await start({});
  // This promise keeps the first check open until the installation has ended. The second check
  // gets the same promise, which is resolved by then, so it finishes at once.
  const first = Promise.withResolvers<ModUpdateCheckResult>();
  fakeApi.answer({ content: { updates: { check: () => first.promise } } });
  void contentUpdatesStore.checkForUpdates('a');
  fakeApi.fire('installation:complete', { instanceId: 'a', instanceName: '', kind: 'install' });
  first.resolve({ instanceId: 'a', updates: [], checked: 0, errors: 0 });
  await fakeApi.settled();
  // The check under way began before the installation ended and doesn't count for it; a second one
  // follows, with `true` as its last argument.
  expect(fakeApi.calls('content.updates.check')).toEqual([
    ['a', false],
    ['a', true],
  ]);
});

test('the back end hears of a screen only once it was drawn', async () => {
  const reports = () => fakeApi.calls('updater.reportScreen').length;
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  // A getter that throws while the layout is drawn brings up the error page in place of the
  // screen.
  const background = vi.spyOn(themeStore, 'effectiveAnimatedBackground', 'get');
  background.mockImplementation(() => {
    throw new Error('No background');
  });
  await start({});
  await until(() => expect(document.body.textContent).toContain('Something went wrong'));
  expect(reports()).toBe(0);
  // The getter must work again before the press, or the second attempt would fail like the first.
  background.mockRestore();
  errors.mockRestore();
  press('Try Again');
  await until(() => expect(reports()).toBe(1));
});

test('the keys for back and forward do nothing while a dialog covers the page', async () => {
  await start({});
  const back = () =>
    document.body.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'ArrowLeft', altKey: true, bubbles: true }),
    );
  navigationStore.navigateTo('library');
  // An open layer is enough to stand for a dialog; no component has to be mounted.
  const closeLayer = openLayer({
    element: document.createElement('div'),
    height: LAYER_HEIGHTS.base,
    onEscape: () => {},
  });
  back();
  expect(navigationStore.page).toBe('library');
  closeLayer();
  back();
  expect(navigationStore.page).toBe('dashboard');
});

test('on a Mac, Alt with an arrow in a text field doesn’t lead to another page', async () => {
  await start({});
  navigationStore.navigateTo('library');
  const field = document.body.appendChild(document.createElement('input'));
  const press = () => {
    const keys = { key: 'ArrowLeft', altKey: true, bubbles: true, cancelable: true };
    // `dispatchEvent` returns false once a handler has prevented the default of a cancelable
    // event. So true means that the key was left to the text field, and false that the app took
    // it.
    return field.dispatchEvent(new KeyboardEvent('keydown', keys));
  };
  // The platform is looked up at each key press, so the same mounted app can be tried as both
  // systems.
  fakeApi.setPlatform('darwin');
  expect([press(), navigationStore.page]).toEqual([true, 'library']);
  fakeApi.setPlatform('linux');
  expect([press(), navigationStore.page]).toEqual([false, 'dashboard']);
  field.remove();
});
