/*
 * Checks when a hidden window runs the unseen page. Flags stand for friends, launches, games,
 * crashes and installations; the test flips one at a time, lets a manual clock run on and looks at
 * the window's page. The steps build on each other, so their order matters.
 */
import { expect, test } from 'vitest';
import type { InstallJob } from '../../../bridge/records/installation.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { provideGames, provideImports, provideInstallations } from '../registry.ts';
import type { Installations } from '../registry.ts';
import { appSettings } from '../settings.ts';
import { tellWhileHidden } from './unseen-page.ts';

test('a page runs unseen only while it could tell something', () => {
  const platform = new RecordingPlatform();
  openPage(platform);
  let isPlaying = false;
  let hasFriends = false;
  let isInstalling = false;
  const installations: Partial<Installations> = {
    getAllJobs: () => (isInstalling ? [{} as InstallJob] : []),
  };
  let isLaunching = false;
  let crashes: string[] = [];
  const games = Object.assign(
    gamesThatRun(() => (isPlaying ? ['meadow'] : [])),
    { isAnyLaunching: () => isLaunching, getFreshCrashes: () => crashes },
  );
  provideGames(() => games);
  provideInstallations(() => installations as Installations);
  provideImports(() => ({ isAnyRunning: () => false }));
  const clock = new ManualClock();
  tellWhileHidden(() => hasFriends, clock);
  const [window] = platform.windows.made;
  // Five seconds are longer than the three between two looks, so at least one look happens before
  // the page is read.
  const page = (): string | undefined => {
    clock.advance(5000);
    return window!.unseenPage;
  };

  expect(page()).toBeUndefined();
  hasFriends = true;
  expect(page()).toBe('unseen.html');
  // Stays off from here on, so friends no longer count although `hasFriends` remains true.
  appSettings.notifyFriendActivity = false;
  expect(page()).toBeUndefined();
  isLaunching = true;
  expect(page()).toBe('unseen.html');
  isLaunching = false;
  isPlaying = true;
  // The launch was work only seconds ago, but the rise from 0 to 1 running games cancels the 30
  // seconds of lingering.
  expect(page()).toBeUndefined();
  isPlaying = false;
  crashes = ['meadow'];
  expect(page()).toBe('unseen.html');
  crashes = [];
  expect(page()).toBeUndefined();
  isInstalling = true;
  expect(page()).toBe('unseen.html');
  appSettings.notificationsEnabled = false;
  expect(page()).toBeUndefined();
  appSettings.notificationsEnabled = true;
  window!.show();
  // The installation still runs and notices are on again, but an awake window makes each look
  // return early.
  expect(page()).toBeUndefined();
});
