/*
 * Checks that `applyUpdates` doesn't report a failure twice and refuses to start while the
 * instance is busy. In the first test the fake fires an installation error during the call and
 * then also answers with a failure count, so the same failure arrives by two ways.
 */
import { expect, test } from 'vitest';
import type { InstallFailureReason } from '../../../bridge/records/downloads.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleContentItem, sampleProjectVersion } from '../../base/testing/sample-records.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { applyUpdates } from './apply-updates.ts';

const update = {
  mod: sampleContentItem(),
  latestVersion: sampleProjectVersion(),
  source: 'modrinth',
  contentType: 'mod',
} as const;

test.each<[what: string, reason: InstallFailureReason, dialogs: number]>([
  ['that failed is told once', 'http', 1],
  ['that was cancelled shows no alert', 'cancelled', 0],
])('an update %s', async (_, reason, dialogs) => {
  // Without these listeners `downloadsStore` would miss the fired event, and `applyUpdates` would
  // go on to show its toast.
  const stop = downloadsStore.initializeListeners();
  fakeApi.answer({
    content: {
      updates: {
        apply: (instanceId) => {
          fakeApi.fire('installation:error', {
            instanceId,
            instanceName: 'Meadow',
            kind: 'mod-update',
            error: 'no',
            installFailure: { reason, retryable: false, detail: '' },
          });
          return { applied: 0, failed: 1 };
        },
      },
    },
  });
  expect(await applyUpdates('meadow', [update])).toBe(false);
  expect(alertDialogStore.isOpen ? 1 : 0).toBe(dialogs);
  // One failed update would normally lead to the toast about partial results, but the download's
  // 'error' status makes `applyUpdates` return before it. A cancelled update therefore shows
  // neither dialog nor toast.
  expect(toastStore.items).toEqual([]);
  alertDialogStore.close();
  stop();
});

test('an update is refused with the reason while its instance is being installed', async () => {
  // Naming the download is enough to make the instance count as installing, so `applyUpdates`
  // returns before it sends a request.
  downloadsStore.setInstanceDownloadName('meadow', 'Meadow');
  expect(await applyUpdates('meadow', [update])).toBe(false);
  expect(toastStore.items).toMatchObject([{ title: expect.stringContaining('still being') }]);
});
