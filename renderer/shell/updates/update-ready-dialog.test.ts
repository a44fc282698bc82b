import { flushSync } from 'svelte';
import { expect, test } from 'vitest';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleUpdaterStatus } from '../../base/testing/sample-records.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import UpdateReadyDialog from './UpdateReadyDialog.svelte';

test.each([
  ['a planned restart is called off, too', Date.now() + 10_000, 1],
  ['nothing else is to be called off', null, 0],
])('later: %s', async (_name, autoRestartAt, calls) => {
  updaterStore.initialize();
  show(UpdateReadyDialog, {});
  fakeApi.fire(
    'updater:status-changed',
    sampleUpdaterStatus({ phase: 'downloaded', autoRestartAt }),
  );
  flushSync();
  press('Later');
  await fakeApi.settled();
  expect(fakeApi.calls('updater.cancelAutoRestart')).toHaveLength(calls);
  updaterStore.teardown();
});
