/*
 * Runs the stores and the notifier that work behind the pages against a fake back end, and checks
 * their state, the toasts and the calls they make. Most tests set the answers first, then start
 * the object or fire events at it. The updater tests share `updater` and `stop`, and those about
 * the countdown use fake timers so that seconds pass at once. Toasts live in one shared store,
 * which is emptied after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ThreatReport } from '../../../bridge/records/security.ts';
import { openLayer } from '../controls/layers.ts';
import { fakeApi } from '../testing/fake-api.ts';
import { sampleSettings, sampleUpdaterStatus } from '../testing/sample-records.ts';
import { toastStore } from '../toasts/toast-store.svelte.ts';
import { GameReleaseNotifier } from './game-release-notifier.ts';
import { HostsTamperStore } from './hosts-tamper-store.svelte.ts';
import { MigrationStatusStore } from './migration-status-store.svelte.ts';
import { ThreatStore } from './threat-store.svelte.ts';
import { UpdaterStore } from './updater-store.svelte.ts';

const entry = { line: 12, ip: '127.0.0.1', hostname: 'session.example', raw: '127.0.0.1 session' };

// Each row holds a name, the answer to the repair, whether the dialog stays open, and the failure
// it shows. A null answer makes the request throw. "nothing-to-do" counts as a success, although
// its `ok` is false.
test.each([
  ['repaired', { ok: true, backupPath: 'hosts.bak', commented: 1 }, false, undefined],
  ['clean already', { ok: false, reason: 'nothing-to-do' }, false, undefined],
  ['permission refused', { ok: false, reason: 'cancelled' }, true, 'cancelled'],
  ['the request fails', null, true, 'write-failed'],
] as const)('repair of the hosts file: %s', async (_name, answer, staysOpen, failure) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  fakeApi.answer({
    security: {
      scanHosts: () => ({ supported: true, path: 'C:\\hosts', entries: [entry] }),
      repairHosts: () => {
        if (!answer) throw new Error('no answer');
        return answer;
      },
    },
  });
  const store = new HostsTamperStore();
  await store.initialize();
  // The dialog opens because the scan found an entry. With an empty list it would stay closed, and
  // the rows that expect a closed dialog would prove nothing.
  expect(store.isOpen).toBe(true);
  await store.fix();
  expect(store).toMatchObject({ isOpen: staysOpen, failure, isFixing: false });
});

test('threats are shown one after the other', async () => {
  const threats: ThreatReport[] = [
    { id: 'fractureiser', foundPaths: ['/a'], infoUrl: 'https://a.example' },
    { id: 'weedhack', foundPaths: ['/b'], infoUrl: 'https://b.example' },
  ];
  fakeApi.answer({ security: { scanSystemThreats: () => ({ threats }) } });
  const store = new ThreatStore();
  await store.initialize();
  expect(store.current?.id).toBe('fractureiser');
  store.continueAnyway();
  expect(store.current?.id).toBe('weedhack');
  store.continueAnyway();
  expect(store.isOpen).toBe(false);
  await fakeApi.settled();
  // Each threat is acknowledged by a call of its own, not both together when the dialog closes.
  expect(fakeApi.calls('security.threatAcknowledge')).toHaveLength(2);
});

test('a new version of the game is announced once, the first one ever seen never', async () => {
  let settings = sampleSettings();
  let latest = { release: '1.21.4', snapshot: '25w01a' };
  fakeApi.answer({
    versions: { getVanilla: () => ({ latest, versions: [] }) },
    settings: {
      getAll: () => settings,
      // Has to keep the change, because the notifier remembers announced versions in the settings.
      // Otherwise the next check would take the same version for a new one.
      set: (change) => void (settings = { ...settings, ...change } as typeof settings),
    },
  });
  const notifier = new GameReleaseNotifier();
  await notifier.check();
  expect(fakeApi.calls('notifications.show')).toEqual([]);
  // On the day of a release, both fields name it. The release is announced, while the snapshot is
  // only remembered, because it equals the release.
  latest = { release: '1.22', snapshot: '1.22' };
  await notifier.check();
  latest = { release: '1.22', snapshot: '25w02a' };
  await notifier.check();
  // Both versions are remembered by now, so this check must add no notice to the two expected
  // below.
  await notifier.check();
  expect(fakeApi.calls('notifications.show')).toMatchObject([
    [{ event: 'game-release', title: 'Minecraft 1.22 is out' }],
    [{ event: 'game-snapshot', title: 'Snapshot 25w02a is out' }],
  ]);
  // The settings want no notice of snapshots. For the desktop's notices, the back end checks that.
  expect(toastStore.items).toMatchObject([{ title: 'Minecraft 1.22 is out' }]);
  expect(settings).toMatchObject({ lastNotifiedRelease: '1.22', lastNotifiedSnapshot: '25w02a' });
});

test('the start waits while the data folder moves, and when that has failed', () => {
  // Has to exist before the events are fired, since it starts to listen in its constructor.
  const store = new MigrationStatusStore();
  const states = (['running', 'error', 'complete'] as const).map((phase) => {
    fakeApi.fire('migration:status', { phase, percent: 0 });
    return [store.isComplete, store.hasError];
  });
  expect(states).toEqual([
    [false, false],
    [false, true],
    [true, false],
  ]);
});

let updater: UpdaterStore;
let stop: () => void;

beforeEach(() => {
  updater = new UpdaterStore();
});
afterEach(() => {
  // Tests that don't start the updater leave `stop` unset, at least until the first one that does.
  stop?.();
  vi.useRealTimers();
  for (const { id } of toastStore.items) toastStore.dismiss(id);
});

const toastBodies = () => toastStore.items.map(({ body }) => body);

test('one toast counts down to the restart, until the user says "Not now"', async () => {
  vi.useFakeTimers();
  stop = updater.initialize();
  // Neither a second start nor the repeated status below may lead to a second toast.
  updater.initialize();
  // Moves no time on, but lets waiting promises finish while the timers are fake.
  await vi.advanceTimersByTimeAsync(0);
  const status = sampleUpdaterStatus({
    phase: 'downloaded',
    latestVersion: '4.1.0',
    autoRestartAt: Date.now() + 10_000,
  });
  fakeApi.fire('updater:status-changed', status);
  fakeApi.fire('updater:status-changed', status);
  expect(toastBodies()).toEqual(['Tarnwick 4.1.0 will install in 10s.']);
  vi.advanceTimersByTime(3000);
  expect(toastBodies()).toEqual(['Tarnwick 4.1.0 will install in 7s.']);
  // Twelve seconds have passed since the start of a countdown of ten, so the text must stop at 0
  // and not go on to -2.
  vi.advanceTimersByTime(9000);
  expect(toastBodies()).toEqual(['Tarnwick 4.1.0 will install in 0s.']);

  // "Not now" is found as the action that isn't the primary one.
  toastStore.items[0]!.actions!.find(({ primary }) => !primary)!.onClick();
  expect(toastBodies()).toEqual([]);
  expect(vi.getTimerCount()).toBeLessThanOrEqual(1);
  await vi.advanceTimersByTimeAsync(0);
  expect(fakeApi.calls('updater.cancelAutoRestart')).toHaveLength(1);
});

// Each row holds the end of the test's name, whether the dialog is dispensable, after how many
// milliseconds it opens, and how many cancel calls are expected.
test.each([
  ['that is open already calls it off', false, 0, 1],
  ['that opens meanwhile calls it off', false, 5000, 1],
  ['that only offers the update lets it go on', true, 0, 0],
])('a restart counts down, and a dialog %s', async (...wanted) => {
  const [, isDispensable, opensAfterMs, calls] = wanted;
  vi.useFakeTimers();
  const element = document.createElement('div');
  const open = () => openLayer({ element, height: 1, onEscape: () => {}, isDispensable });
  // With 0, the dialog is open before the updater even starts. Otherwise it opens further down,
  // halfway through the countdown of ten seconds.
  let close = opensAfterMs === 0 ? open() : undefined;
  stop = updater.initialize();
  await vi.advanceTimersByTimeAsync(0);
  const countdown = { phase: 'downloaded', autoRestartAt: Date.now() + 10_000 } as const;
  fakeApi.fire('updater:status-changed', sampleUpdaterStatus(countdown));
  vi.advanceTimersByTime(opensAfterMs);
  close ??= open();
  await vi.advanceTimersByTimeAsync(0);
  expect(fakeApi.calls('updater.cancelAutoRestart')).toHaveLength(calls);
  // Calling the restart off also takes its toast away: one call leaves 1 - 1 = 0 toasts, no call
  // leaves 1 - 0 = 1.
  expect(toastBodies()).toHaveLength(1 - calls);

  // A required update isn't held up.
  const lockState = { locked: true, reason: 'policy' } as const;
  // The dialog is still open here, so in the first two rows the toast has to come back in spite of
  // it.
  fakeApi.fire('updater:status-changed', sampleUpdaterStatus({ ...countdown, lockState }));
  expect(toastBodies()).toHaveLength(1);
  // Closes the layer so that it isn't still open when the next row starts.
  close();
});

test('each event of the updater changes only its part of the status', async () => {
  stop = updater.initialize();
  await fakeApi.settled();
  // Shown as 43 after rounding. The two events that follow must leave this number as it is.
  fakeApi.fire('updater:download-progress', { percent: 42.6, bytesPerSecond: 1 });
  fakeApi.fire('updater:lock-state-changed', { locked: true, reason: 'policy' });
  fakeApi.fire('updater:downloaded', { version: '4.1.0' });
  expect(updater).toMatchObject({
    downloadPercent: 43,
    isLocked: true,
    lockReason: 'policy',
    isUpdateAvailable: true,
  });
});
