/*
 * Fires the back end's events at a new DownloadsStore and checks its rows, along with the alerts
 * and toasts that they cause. Progress creates or updates a row by instance id, and completion or
 * failure ends it. A failure also opens an alert, whose "Retry" either repeats work named
 * beforehand or goes through the functions given to repairWith. The last part covers what a store
 * learns when its listeners start, and two cases apart: Java runtimes and desktop notices.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type {
  InstallationFailed,
  InstallationProgress,
} from '../../../bridge/records/installation.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleProgress } from '../../base/testing/sample-records.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { DownloadsStore } from './downloads-store.svelte.ts';
import { installNotifier } from './install-notifier.ts';

let store: DownloadsStore;
let stop: () => void;

beforeEach(() => {
  store = new DownloadsStore();
  // The returned function detaches the listeners. Without calling it after each test, earlier
  // stores would react to later events too and open alerts of their own.
  stop = store.initializeListeners();
});

afterEach(() => {
  stop();
  // The alert store is shared by all tests, unlike the downloads store.
  alertDialogStore.close();
});

/**
 * Without fields this is the sample progress: instance "meadow" at 40 percent.
 */
function progress(fields: Partial<InstallationProgress> = {}): void {
  fakeApi.fire('installation:progress', sampleProgress(fields));
}

/**
 * Without fields this is a failure with a bare error text and no structured reason. A test adds
 * `failure` for a list of files or `installFailure` for a known reason.
 */
function fail(fields: Partial<InstallationFailed> = {}): void {
  fakeApi.fire('installation:error', {
    instanceId: 'meadow',
    instanceName: 'Meadow',
    kind: 'install',
    error: 'broken',
    ...fields,
  });
}

const complete = () =>
  fakeApi.fire('installation:complete', {
    instanceId: 'meadow',
    instanceName: 'Meadow',
    kind: 'install',
  });

const row = () => store.getInstanceDownload('meadow');

// Follows one row through its life. Naming it makes the store active, but the row is counted only
// when progress arrives. The chosen name "My meadow" survives that progress, while progress after
// completion starts a new run and brings its own name.
test('a row follows its installation and completes once', () => {
  const completed: string[] = [];
  store.onCompletion((id) => completed.push(id));
  store.setInstanceDownloadName('meadow', 'My meadow', 'Grass');
  expect(store).toMatchObject({
    hasActiveDownloads: true,
    activeDownloadsCount: 0,
    totalProgress: 0,
  });

  progress();
  store.markCancelling('meadow');
  expect(row()).toMatchObject({ instanceName: 'My meadow', percentage: 40, cancelling: true });
  expect(store).toMatchObject({ activeDownloadsCount: 1, totalProgress: 40 });

  complete();
  // A repeated event must not report the end again: the list of completed ids below holds "meadow"
  // once.
  complete();
  expect(row()).toMatchObject({ phase: 'complete', percentage: 100, status: 'completed' });
  expect(row()?.cancelling).toBeUndefined();
  expect(completed).toEqual(['meadow']);

  progress({ instanceName: 'Lanterns' });
  expect(row()).toMatchObject({ instanceName: 'Lanterns', status: 'downloading' });
});

// Cancelling in the queue removes the row, as nothing had begun. Cancelling running work keeps the
// row, marked "cancelled" with the status "error", and the failure is told by two events, neither
// of which may open an alert.
test('a waiting job that is cancelled leaves no row, a running one leaves no alert', () => {
  progress({ phase: 'queued', queuePosition: 2 });
  progress({ phase: 'cancelled', queuePosition: 0 });
  expect(row()).toBeUndefined();

  progress();
  fail({ installFailure: { reason: 'cancelled', retryable: false, detail: '' } });
  fakeApi.fire('instance:installation-error', {
    instanceId: 'meadow',
    instanceName: 'Meadow',
    error: 'Installation cancelled',
  });
  expect(row()).toMatchObject({ phase: 'cancelled', status: 'error' });
  expect(alertDialogStore.isOpen).toBe(false);
});

// Each case gives the event's extra fields, the exact alert text and whether "Retry" is offered.
// The counts of the file case add up: 2 timeouts and 1 HTTP error make the 3 failed files. The
// text for a duplicate source is the one without the instance's name in front.
test.each<[string, Partial<InstallationFailed>, string, boolean]>([
  ['for an unknown reason', {}, 'Meadow: broken', false],
  [
    'files that could not be downloaded',
    {
      failure: {
        scope: 'game',
        failed: 3,
        reasons: [
          { reason: 'timeout', count: 2 },
          { reason: 'http', status: 404, count: 1 },
        ],
        files: [],
      },
    },
    'Meadow: 3 files failed to download (2 timed out, 1 returned HTTP 404). Retry to download only the missing files.',
    true,
  ],
  [
    'a refusal that no retry would change',
    { installFailure: { reason: 'http', retryable: false, detail: '' } },
    'Meadow: The server returned an error (HTTP 0).',
    false,
  ],
  [
    'a Mac without Rosetta',
    { installFailure: { reason: 'rosetta_missing', retryable: true, detail: '' } },
    "Meadow: This version of the game needs Rosetta, a part of macOS that isn't installed yet. Copy the command below, run it in Terminal and try again. If macOS no longer offers Rosetta, only newer versions of the game run on this Mac.",
    true,
  ],
  [
    'already installed from another source',
    { installFailure: { reason: 'duplicate_source', retryable: false, detail: '' } },
    'You already have this installed from another source.',
    false,
  ],
])('a failure is told: %s', (_, failed, message, isRetryable) => {
  const repairs: string[] = [];
  store.repairWith({
    canRepair: () => true,
    // push returns the new length, so this records the id and answers true in one expression.
    repairInstance: async (id) => repairs.push(id) > 0,
    installInstance: async () => true,
  });
  fail(failed);
  // The row's error is derived from the alert's text by cutting the name and the hint to retry.
  // "Meadow: 3 files failed to download (2 timed out, 1 returned HTTP 404). Retry to download only
  // the missing files." leaves "3 files failed to download (2 timed out, 1 returned HTTP 404)."
  expect(alertDialogStore.message).toBe(message);
  // The row has no "Retry".
  expect(row()?.error).toBe(message.replace('Meadow: ', '').replace(/ Retry to.*/, ''));
  // Without a retry the alert has no action; the call is then skipped and the list of repairs
  // stays empty.
  alertDialogStore.action?.onClick();
  expect(repairs).toEqual(isRetryable ? ['meadow'] : []);
});

// The names of the files are part of the message, while their pages go into the details, one to a
// line.
test('the pages of files that the player must fetch himself stand below the text', () => {
  const pages = ['https://example.com/a/files/1', 'B'];
  fail({ installFailure: { reason: 'manual_download', retryable: false, detail: 'A, B', pages } });
  expect(alertDialogStore.message).toContain('A, B');
  expect(alertDialogStore.details).toBe('https://example.com/a/files/1\nB');
});

// The installation itself succeeded, so this comes with the completion event. Each need is listed
// with its own reason, and one that failed to install is explained by the text of its failure.
test('mods that installed content still lacks are named, with the reasons', () => {
  const failure = { reason: 'manual_download', retryable: false, detail: 'Chainwork' } as const;
  fakeApi.fire('installation:complete', {
    instanceId: 'meadow',
    instanceName: 'Lanterns',
    kind: 'content',
    unmetNeeds: [
      { name: 'Flint API', reason: 'switched-off' },
      { name: 'Chainwork', reason: 'install-failed', failure },
    ],
  });
  expect(alertDialogStore.message).toContain('Lanterns is installed, but');
  expect(alertDialogStore.message).toContain('Flint API: Installed, but disabled.');
  expect(alertDialogStore.message).toContain('Add them manually from CurseForge: Chainwork');
});

// Two completions are fired, but only the first carries the flag, so exactly one toast is
// expected.
test('who installs the first data pack reads where the game looks for it', () => {
  const job = { instanceId: 'meadow', instanceName: 'Rain', kind: 'content' } as const;
  fakeApi.fire('installation:complete', { ...job, isFirstDataPack: true });
  fakeApi.fire('installation:complete', job);
  expect(toastStore.items).toMatchObject([{ title: 'Data packs belong in a world' }]);
});

test('"Retry" repeats the failed work if it can, and otherwise repairs the instance', () => {
  const repairInstance = vi.fn(async () => true);
  const retry = vi.fn();
  const installFailure = { reason: 'timeout', retryable: true, detail: '' } as const;
  store.repairWith({ canRepair: () => true, repairInstance, installInstance: repairInstance });
  // The retry function is stored with the row before the work starts, and the failure that follows
  // finds it there.
  store.setInstanceDownloadName('meadow', 'Meadow', undefined, { retry });
  progress();
  fail({ installFailure });
  alertDialogStore.action?.onClick();
  expect(retry).toHaveBeenCalledOnce();
  expect(repairInstance).not.toHaveBeenCalled();

  // Naming the download again without a retry function drops the earlier one, so the same failure
  // now leads to a repair.
  store.setInstanceDownloadName('meadow', 'Meadow');
  fail({ installFailure });
  alertDialogStore.action?.onClick();
  expect(repairInstance).toHaveBeenCalledOnce();
});

test('"Retry" repairs an instance, but installs one that doesn’t exist yet', () => {
  const installFailure = { reason: 'timeout', retryable: true, detail: '' } as const;
  // An object whose value the test flips, so that canRepair gives a different answer for the
  // second failure.
  const exists = { value: false };
  const repairInstance = vi.fn(async () => true);
  const installInstance = vi.fn(async () => true);
  store.repairWith({ canRepair: () => exists.value, repairInstance, installInstance });
  fail({ installFailure });
  alertDialogStore.action!.onClick();
  // An instance that can't be repaired yet is installed instead, with the same id and name.
  expect(installInstance).toHaveBeenCalledExactlyOnceWith('meadow', 'Meadow');

  exists.value = true;
  fail({ installFailure });
  alertDialogStore.action!.onClick();
  expect(repairInstance).toHaveBeenCalledExactlyOnceWith('meadow', 'Meadow');
});

// Content has a row under the id of its instance, but doesn't count as installing that instance.
// CardInstallation.check relies on this: it skips its question only for a real installation.
test('a failed installation of content has no "Retry"', () => {
  const installFailure = { reason: 'timeout', retryable: true, detail: '' } as const;
  progress({ kind: 'content' });
  expect(store.isInstanceInstalling('meadow')).toBe(false);
  fail({ installFailure, kind: 'content' });
  expect(alertDialogStore.action).toBeUndefined();
});

test('a download that begins again no longer shows its old error', () => {
  progress();
  fail();
  // Naming a download whose row has failed puts it back into the queue at 0 percent and removes
  // the error.
  store.setInstanceDownloadName('meadow', 'Meadow');
  expect(row()).toMatchObject({ phase: 'queued', percentage: 0, status: 'downloading' });
  expect(row()?.error).toBeUndefined();
});

test('a new window shows installations that wait or run already', async () => {
  const job = {
    id: 'meadow',
    type: 'modpack',
    kind: 'install',
    phase: 'queued',
    instanceId: 'meadow',
    instanceName: 'Meadow',
    instanceIcon: 'Grass',
    createdAt: 0,
    progress: {
      phase: 'queued',
      overallPercentage: 0,
      phasePercentage: 0,
      currentFile: '',
      filesCompleted: 0,
      filesTotal: 0,
      bytesDownloaded: 0,
      bytesTotal: 0,
      speed: 0,
      queuePosition: 1,
    },
  } as const;
  fakeApi.answer({ installation: { getAll: () => [job] } });
  // The listeners of the setup have started before this answer was set. They are stopped and
  // started again, because running jobs are asked for at the start.
  stop();
  stop = store.initializeListeners();
  await fakeApi.settled();
  expect(row()).toMatchObject({ instanceIcon: 'Grass', phase: 'queued', queuePosition: 1 });
});

// Failures from before the start are handled like a fresh event: the row is marked, and the alert
// offers "Retry".
test('a new window tells which installations have failed before', async () => {
  const installFailure = { reason: 'timeout', retryable: true, detail: '' } as const;
  const job = { instanceId: 'meadow', instanceName: 'Meadow', kind: 'install' } as const;
  const failed = { ...job, error: 'broken', installFailure };
  fakeApi.answer({ installation: { takeUnseenFailures: () => [failed] } });
  stop();
  stop = store.initializeListeners();
  await fakeApi.settled();
  expect(row()?.status).toBe('error');
  expect(alertDialogStore.message).toContain('Meadow: The download timed out');
  expect(alertDialogStore.action?.label).toBe('Retry');
});

// Naming started work never creates a row by itself: without earlier progress the call leaves
// nothing behind. With a row present it changes the name and icon and keeps the 40 percent.
test('work that has begun gets a row only while the back end knows of it', async () => {
  await store.nameStartedDownload('meadow', 'Meadow');
  expect(row()).toBeUndefined();

  progress();
  await store.nameStartedDownload('meadow', 'My meadow', 'Grass');
  expect(row()).toMatchObject({ instanceName: 'My meadow', instanceIcon: 'Grass', percentage: 40 });
});

test('a Java runtime has a row, but its end isn’t reported as that of an instance', () => {
  const completed = vi.fn();
  store.onCompletion(completed);
  const java = { instanceId: 'java-runtime-gamma' };
  // The end of a runtime that has no row is ignored; only progress creates one.
  fakeApi.fire('download:complete', java);
  expect(store.instanceDownloads.size).toBe(0);
  fakeApi.fire('download:progress', {
    ...java,
    phase: 'installing_java',
    currentFile: 'bin/java',
    current: 1,
    total: 9,
    speed: 0,
    percentage: 11,
    bytesDownloaded: 0,
    bytesTotal: 0,
  });
  fakeApi.fire('download:complete', java);
  // The row gets a fixed name and can't be cancelled. It completes like others, but the completion
  // callbacks, which expect the id of an instance, aren't called.
  expect(store.getInstanceDownload('java-runtime-gamma')).toMatchObject({
    instanceName: 'Java Runtime',
    kind: 'java',
    cancellable: false,
    status: 'completed',
  });
  expect(completed).not.toHaveBeenCalled();
});

// The notifier listens to the same events on its own, so it is started and stopped here
// separately. Two failures are fired, and only the one that wasn't cancelled leads to a notice.
test('a failed installation shows a notice of the desktop, a cancelled one doesn’t', async () => {
  const stopNotifier = installNotifier.initializeListeners();
  fail();
  fail({ installFailure: { reason: 'cancelled', retryable: false, detail: '' } });
  await fakeApi.settled();
  expect(fakeApi.calls('notifications.show')).toEqual([
    [
      {
        event: 'install-failed',
        title: 'Installation failed',
        body: 'Meadow could not be installed',
      },
    ],
  ]);
  stopNotifier();
});
