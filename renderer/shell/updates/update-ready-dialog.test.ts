/*
 * Tests the dialog that offers to install a downloaded update. Each test shows the component,
 * fires an updater status and flushes, so that the dialog is drawn before a button is pressed. The
 * results are read from the calls that reached the fake bridge, from the toasts and from the
 * buttons that are left.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { until } from '../../../tests/until.ts';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleUpdaterStatus } from '../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import UpdateReadyDialog from './UpdateReadyDialog.svelte';

beforeEach(() => {
  // The dialog remembers a "Later" beyond its own page, so one test could otherwise hide it in the
  // next.
  localStorage.clear();
  updaterStore.initialize();
});
afterEach(() => updaterStore.teardown());

test.each([
  ['counts down', Date.now() + 10_000],
  ['may still wait for a game', null],
])('"Later" also calls a restart off that %s', async (_name, autoRestartAt) => {
  show(UpdateReadyDialog, {});
  fakeApi.fire(
    'updater:status-changed',
    sampleUpdaterStatus({ phase: 'downloaded', autoRestartAt }),
  );
  flushSync();
  press('Later');
  await fakeApi.settled();
  expect(fakeApi.calls('updater.cancelAutoRestart')).toHaveLength(1);
});

test('a restart that has to wait says so, and the dialog closes', async () => {
  // Here the answer true stands for a restart that has to wait.
  fakeApi.answer({ updater: { installAndRestart: () => true } });
  show(UpdateReadyDialog, {});
  fakeApi.fire('updater:status-changed', sampleUpdaterStatus({ phase: 'downloaded' }));
  flushSync();
  press('Restart to install');
  await until(() => expect(findButton('Later')).toBeUndefined());
  expect(toastStore.items.at(-1)?.body).toContain('once all installations');
  // Closing the dialog this way must not call the restart off, as "Later" does.
  expect(fakeApi.calls('updater.cancelAutoRestart')).toEqual([]);
});

test('after "Later", the dialog returns only for the next update, also in a new page', async () => {
  const tellOf = (latestVersion: string): void => {
    const status = sampleUpdaterStatus({ phase: 'downloaded', latestVersion });
    fakeApi.fire('updater:status-changed', status);
    flushSync();
  };
  show(UpdateReadyDialog, {});
  tellOf('4.1.0');
  press('Later');
  // A second component plays the new page: it has to know that 4.1.0 was put off. Only 4.2.0
  // brings the buttons back.
  show(UpdateReadyDialog, {});
  await until(() => expect(findButton('Later')).toBeUndefined());
  tellOf('4.2.0');
  expect(findButton('Later')).toBeDefined();
});
