import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Events } from '../../../bridge/events.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import { until } from '../../../tests/until.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { Emitter } from '../../platform/emitter.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { replaceEndpoints } from '../endpoints.ts';
import type { AppUpdater } from './app-updater.ts';
import type { ReleaseManifest } from './release-manifest.ts';
import { registerUpdaterRequests } from './requests.ts';
import { UpdateManager } from './update-manager.ts';
import { UpdaterStateFile } from './updater-state.ts';

const DAY = 24 * 60 * 60 * 1000;

/** Finds what the manifest names; the test says how the download goes. */
class FakeUpdater {
  feed = '';
  allowDowngrade = false;
  allowPrerelease = false;
  /**
   * Holds the feed at the time of each check, so a test sees both how often and where the manager
   * looked.
   */
  checks: string[] = [];
  cleared = 0;
  installs = 0;
  isUnpacked = false;
  failure: Error | undefined;
  events = new Emitter<Record<string, (...args: never[]) => void>>();

  on(event: string, listener: (...args: never[]) => void) {
    return this.events.on(event, listener);
  }
  async checkForUpdates(): Promise<void> {
    this.checks.push(this.feed);
    // A check that fails has already been counted in `checks`.
    if (this.failure) throw this.failure;
    // The download begins at once and stays at 0 percent until the test calls finish() or fail().
    this.events.emit('available', { version: manifest.latest, files: [] } as never);
    this.events.emit('progress', { percent: 0, bytesPerSecond: 0 } as never);
  }
  /**
   * Has nothing to do, since checkForUpdates has already reported the download's start.
   */
  async downloadUpdate(): Promise<void> {}
  async removeOldVersions(): Promise<void> {}
  async clear(): Promise<void> {
    this.cleared++;
    this.isUnpacked = false;
  }
  has(): boolean {
    return this.isUnpacked;
  }
  get staged(): string {
    return manifest.latest;
  }
  /**
   * Reports success each time. Whether the new version really runs is told by the version that the
   * test gives to the next run().
   */
  install(): boolean {
    this.installs++;
    return true;
  }
  finish(): void {
    // Set before the event, as a listener may ask has() while it handles it.
    this.isUnpacked = true;
    this.events.emit('downloaded', manifest.latest as never);
  }
  fail(message: string): void {
    this.events.emit('error', new Error(message) as never);
  }
}

let folder: string;
let clock: ManualClock;
/**
 * Read by both fetchManifest and the fake updater, so the release that is found is the one the
 * manifest names.
 */
let manifest: ReleaseManifest;
/** The next request for a manifest is answered only then. */
let slowAnswer: Promise<void> | undefined;
let updater: FakeUpdater;
let isBusy: boolean;
let isPlaying: boolean;
let hasUnseenCrash: boolean;
let hasFailedToShow: boolean;
/**
 * What waits for the work to end. Nothing runs it by itself: a test sets `isBusy` to false and
 * then calls the entries.
 */
let idle: (() => void)[];
let restarts: number;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'update-manager-'));
  // Lies after POLICY_DATE, before which evaluateUpdateLock locks nothing.
  clock = new ManualClock(Date.UTC(2026, 11, 1));
  manifest = { latest: '4.1.0' };
  slowAnswer = undefined;
  updater = new FakeUpdater();
  isBusy = false;
  isPlaying = false;
  hasUnseenCrash = false;
  hasFailedToShow = false;
  idle = [];
  restarts = 0;
  replaceEndpoints({ UPDATER_RELEASES_URL: 'https://host.example' });
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Starts the program anew in the given version. State file, updater and clock carry over from the
 * run before, but the new emitter cuts off the listeners of the earlier manager.
 */
function run(version = '4.0.0', hasUpdater = true) {
  // The run before has ended.
  updater.events = new Emitter();
  const manager = new UpdateManager({
    version,
    stateFile: new UpdaterStateFile({
      file: path.join(folder, 'state.bin'),
      legacyFile: path.join(folder, 'state.json'),
      passPhrase: '',
      now: () => clock.now(),
    }),
    updater: hasUpdater ? (updater as unknown as AppUpdater) : undefined,
    clock,
    // Takes `slowAnswer` away before waiting for it, so just one request is held up, and a test
    // can tell from the emptied variable that the request has come in.
    fetchManifest: async () => {
      const answer = slowAnswer;
      slowAnswer = undefined;
      await answer;
      return manifest;
    },
    isWorkGoingOn: () => isBusy,
    isPlaying: () => isPlaying,
    hasUnseenCrash: () => hasUnseenCrash,
    hasFailedToShow: () => hasFailedToShow,
    whenIdle: (then) => void (isBusy ? idle.push(then) : then()),
    // Like whenIdle, but also tells whether the callback has to wait.
    whenDone: (then) => {
      if (isBusy) idle.push(then);
      else then();
      return isBusy;
    },
    restart: () => restarts++,
    openPage: () => {},
  });
  const api = openPage(new RecordingPlatform());
  registerUpdaterRequests(manager);
  return { manager, api };
}

test('without a feed there is no check, no lock and no question', async () => {
  const { manager, api } = run('4.0.0', false);
  // This minimum would lock 4.0.0, and the 60 days below exceed STALE_MS. Neither may lock a copy
  // that has no updater.
  manifest = { latest: '5.0.0', minimumSupportedVersion: '5.0.0' };
  await manager.start({ autoLaunchEnabled: true });
  clock.advance(60 * DAY);
  expect(await api.updater.checkNow()).toMatchObject({
    phase: 'disabled',
    disabled: true,
    initialCheckCompleted: true,
    lockState: { locked: false },
  });
});

test('a release is downloaded, told of, and waits for the player', async () => {
  const { manager, api } = run();
  const heard: (keyof Events)[] = [];
  api.updater.onAutoDownloadStarted(() => heard.push('updater:auto-download-started'));
  api.updater.onDownloaded(() => heard.push('updater:downloaded'));
  await manager.start({ autoLaunchEnabled: false });
  expect(updater.checks).toEqual(['https://host.example/download/v4.1.0/']);
  expect(manager.getState()).toMatchObject({ phase: 'downloading', latestVersion: '4.1.0' });
  updater.finish();
  // Far longer than the ten seconds after which an unattended restart would come.
  clock.advance(60_000);
  expect([manager.getState().phase, restarts]).toEqual(['downloaded', 0]);
  await until(() => expect(heard).toHaveLength(2));

  // The hourly look finds the same one, and doesn't load it again.
  clock.advance(DAY / 24);
  await until(() => expect(manager.getState().phase).toBe('downloaded'));
  expect(updater.checks).toHaveLength(1);
  await api.updater.installAndRestart();
  // The request is answered before the restart, which hangs on a timer that is due at once.
  // Advancing by 0 sets it off.
  expect(restarts).toBe(0);
  clock.advance(0);
  expect([updater.installs, restarts]).toEqual([1, 1]);
  // The player asked for this restart, so it doesn't count as unattended.
  expect(run('4.1.0').manager.consumeUnattendedRelaunch()).toBe(false);
});

test('no release is downloaded in the middle of a match, unless the player looks for one', async () => {
  isPlaying = true;
  const { manager, api } = run();
  await manager.start({ autoLaunchEnabled: false });
  // An hour brings the regular look, and checkUnasked adds another. Both must hold back while he
  // plays.
  clock.advance(DAY / 24);
  await manager.checkUnasked();
  expect(updater.checks).toEqual([]);
  // A window that comes back after the game has nothing to wait for.
  isPlaying = false;
  expect(manager.getState()).toMatchObject({ phase: 'idle', initialCheckCompleted: true });
  await api.updater.checkNow();
  expect(updater.checks).toHaveLength(1);
});

test('a program that starts with the system restarts by itself, but never into a game', async () => {
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: true });
  isBusy = true;
  updater.finish();
  clock.advance(60_000);
  isBusy = false;
  idle.shift()!();
  // The countdown starts when the work ends. The minute spent waiting doesn't shorten it.
  expect(manager.getState().autoRestartAt).toBe(clock.now() + 10_000);
  // Work that begins during the countdown calls the restart off when the time is up. It then waits
  // for the next idle moment and counts the full ten seconds again.
  isBusy = true;
  clock.advance(10_000);
  expect([manager.getState().autoRestartAt, restarts]).toEqual([null, 0]);
  isBusy = false;
  idle.shift()!();
  clock.advance(10_000);
  expect(restarts).toBe(1);

  const { manager: next } = run('4.1.0');
  await next.start({ autoLaunchEnabled: true });
  // The first question uses up the mark, so the unattended start is reported once.
  expect([next.consumeUnattendedRelaunch(), next.consumeUnattendedRelaunch()]).toEqual([
    true,
    false,
  ]);
});

test.each([
  ['counts down', false],
  ['waits for a game', true],
])('the player can put off a restart that %s', async (_, isPlayed) => {
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: true });
  isBusy = isPlayed;
  updater.finish();
  manager.cancelAutoRestart();
  isBusy = false;
  // The game has ended.
  if (isPlayed) idle.shift()!();
  clock.advance(60_000);
  // A download that finishes again must not revive the restart. Being busy makes such an attempt
  // visible, as it would leave an entry in `idle`.
  isBusy = true;
  updater.finish();
  clock.advance(60_000);
  expect([restarts, idle]).toEqual([0, []]);
});

test('a restart waits for the player who has not seen yet how his game ended', async () => {
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: true });
  isBusy = true;
  updater.finish();
  isBusy = false;
  // The crash is known only once the game is over, so the restart that was queued before must look
  // for it when its turn comes.
  hasUnseenCrash = true;
  idle.shift()!();
  clock.advance(60_000);
  expect([restarts, manager.getState().phase]).toEqual([0, 'downloaded']);
});

test('a restart that the player asks for waits for what it would break off', async () => {
  isBusy = true;
  // He quits while the first one waits.
  for (let attempt = 0; attempt < 2; attempt++) {
    // The callbacks of the first run are dropped, as they end with the program that has quit.
    idle = [];
    const { manager, api } = run();
    await manager.start({ autoLaunchEnabled: false });
    updater.finish();
    // Asking twice while the restart waits must still lead to a single install and a single
    // restart.
    const answers = [await api.updater.installAndRestart(), await api.updater.installAndRestart()];
    expect(answers).toEqual([true, true]);
  }
  isBusy = false;
  for (const goOn of idle) goOn();
  clock.advance(10_000);
  // Nothing was cleared: the restart that still waited at the quit isn't taken for an install that
  // failed.
  expect([updater.installs, restarts, updater.cleared]).toEqual([1, 1, 0]);
});

test('a version that is too old is replaced at once', async () => {
  // The running 4.0.0 is below 4.0.1, which gives the lock its reason "policy".
  manifest = { latest: '4.1.0', minimumSupportedVersion: '4.0.1' };
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: false });
  expect(manager.getState().lockState).toEqual({ locked: true, reason: 'policy' });
  // Neither an unseen crash nor a start by the player holds back a restart out of a locked
  // version, and there is no countdown.
  hasUnseenCrash = true;
  updater.finish();
  clock.advance(0);
  expect(restarts).toBe(1);
});

test('a version that fails is tried again at the end, and then once more on request', async () => {
  const { manager: first } = run();
  await first.start({ autoLaunchEnabled: true });
  updater.finish();
  clock.advance(10_000);
  expect([restarts, updater.installs]).toEqual([1, 1]);

  // 4.1.0 starts but never calls confirmVersion, and the next run is 4.0.0 again. So the install
  // counts as failed.
  await run('4.1.0').manager.start({ autoLaunchEnabled: true });
  const { manager: second } = run();
  await second.start({ autoLaunchEnabled: true });
  updater.finish();
  // 4.0.0 confirms itself here, which must not wipe out the failed attempt of 4.1.0. The notice
  // further down still counts two.
  await second.confirmVersion();
  clock.advance(60_000);
  // After a failed attempt the program no longer restarts by itself for this version. It leaves
  // the second try to the quit.
  expect([restarts, second.getState().phase]).toEqual([1, 'downloaded']);
  second.installOnQuit();
  expect([updater.installs, updater.cleared]).toEqual([2, 1]);

  const { manager, api } = run();
  await manager.start({ autoLaunchEnabled: true });
  updater.finish();
  const notice = {
    phase: 'error',
    errorKind: 'install-failed',
    errorMessage: '2 install attempts for 4.1.0 did not stick',
  };
  expect(manager.getState()).toMatchObject(notice);
  // An ordinary check doesn't get past the notice. Only retryInstall gives the version another
  // chance.
  expect(await manager.checkNow()).toMatchObject(notice);
  await api.updater.retryInstall();
  updater.finish();
  clock.advance(10_000);
  expect(restarts).toBe(2);
});

test('installs that failed count no more once the version works', async () => {
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: false });
  manager.installOnQuit();
  const { manager: next, api } = run('4.1.0');
  // Neither the check nor the screen has come yet. Once both have, the same questions are answered
  // with true.
  expect([next.works, next.hasHeardFromMaker]).toEqual([false, false]);
  await next.start({ autoLaunchEnabled: false });
  await api.updater.reportScreen();
  expect([next.works, next.hasHeardFromMaker]).toEqual([true, true]);
  await next.confirmVersion();

  // Back on 4.0.0, the program restarts by itself for 4.1.0 once more. It wouldn't if the earlier
  // install still counted as failed.
  const { manager: again } = run();
  await again.start({ autoLaunchEnabled: true });
  updater.finish();
  clock.advance(10_000);
  expect(restarts).toBe(1);
});

test('a version that the maker has not answered for four weeks does not work', async () => {
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: false });
  // One day more than STALE_MS allows. The earlier manager keeps its old clock, so its timers
  // don't go off in between.
  clock = new ManualClock(clock.now() + 29 * DAY);
  const { manager: later, api } = run();
  // The screen is reported first, so that only the maker's answer is lacking when `works` is
  // asked.
  await api.updater.reportScreen();
  expect(later.works).toBe(false);
  await later.start({ autoLaunchEnabled: false });
  expect(later.works).toBe(true);
});

test('a release that never runs is not installed at each quit', async () => {
  // The third quit adds no install, because two attempts have already failed.
  for (const installs of [1, 2, 2]) {
    const { manager } = run();
    await manager.start({ autoLaunchEnabled: false });
    manager.installOnQuit();
    expect(updater.installs).toBe(installs);
  }
});

test('a program that can’t show a window installs the update each time, and doesn’t blame it', async () => {
  // 4.0.0 is below this minimum, so the version is locked. Even so, no restart may come while the
  // program can't show a window, only installs at the quit.
  manifest = { latest: '4.1.0', minimumSupportedVersion: '4.1.0' };
  run().manager.installOnQuit();
  hasFailedToShow = true;
  for (const installs of [2, 3, 4]) {
    const { manager } = run();
    await manager.checkNow();
    updater.finish();
    clock.advance(60_000);
    manager.installOnQuit();
    expect([updater.installs, restarts]).toEqual([installs, 0]);
  }

  hasFailedToShow = false;
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: false });
  updater.finish();
  // Four installs have gone by without 4.1.0 ever running, twice as many as lead to
  // "install-failed" elsewhere. Those made without a window aren't held against the version.
  expect([manager.getState().phase, updater.cleared]).toEqual(['downloaded', 0]);
});

test('a slow download of a version that has failed once goes on at the next start', async () => {
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: false });
  updater.finish();
  manager.installOnQuit();
  for (let start = 0; start < 3; start++) {
    await run().manager.start({ autoLaunchEnabled: false });
    // The failed install makes the first of these starts clear the download once. The later ones
    // must keep what has been loaded so far, or a slow download would never end.
    expect(updater.cleared).toBe(1);
  }
});

test('a damaged download is tried once more by itself', async () => {
  const { manager } = run();
  await manager.start({ autoLaunchEnabled: false });
  // This message is classified as "verification". The first such failure clears the download and
  // looks again unasked, while the second stays an error, so a damaged file isn't loaded over and
  // over.
  updater.fail('sha512 checksum mismatch');
  await until(() => expect(manager.getState().phase).toBe('downloading'));
  expect([updater.cleared, updater.checks.length]).toEqual([1, 2]);
  updater.fail('sha512 checksum mismatch');
  expect(manager.getState()).toMatchObject({ phase: 'error', errorKind: 'verification' });
});

test('a feed that can not be reached is an error until the next check', async () => {
  const { manager, api } = run();
  updater.failure = new FetchError('offline', 'No connection');
  await manager.start({ autoLaunchEnabled: false });
  expect(manager.getState()).toMatchObject({
    phase: 'error',
    errorKind: 'network',
    errorStage: 'check',
  });
  updater.failure = undefined;
  expect(await api.updater.checkNow()).toMatchObject({ phase: 'downloading', errorMessage: null });
  // Follows within the real five seconds of CHECK_PAUSE_MS, which the manual clock doesn't move.
  // It is answered with the state, without another check.
  await api.updater.checkNow();
  expect(updater.checks).toHaveLength(2);
});

test('the channel changes only where that is allowed', async () => {
  const { manager, api } = run();
  await manager.start({ autoLaunchEnabled: false });
  expect(await api.updater.setChannel('nightly')).toMatchObject({ channel: 'stable' });
  // The cast gets an unknown name past the compiler. registerUpdaterRequests refuses it, whereas
  // "nightly" above is a real channel and gets as far as the manager.
  expect(await api.updater.setChannel('none' as 'beta')).toMatchObject({ channel: 'stable' });
  expect(await api.updater.setChannel('beta')).toMatchObject({ channel: 'beta' });
  expect(updater).toMatchObject({ allowDowngrade: true, allowPrerelease: true });
});

test('a slow check leaves the channel that the player has chosen meanwhile', async () => {
  const { manager } = run();
  const { promise, resolve } = Promise.withResolvers<void>();
  slowAnswer = promise;
  const started = manager.start({ autoLaunchEnabled: false });
  // Waits until the check has sent its request for stable, so that the switch to beta really falls
  // in the middle of it.
  await until(() => expect(slowAnswer).toBeUndefined());
  await manager.setChannel('beta');
  resolve();
  await started;
  expect(manager.getState().channel).toBe('beta');
});
