/*
 * Checks which full-window screen `StartGates` chooses as the account, the updater, the data
 * folder's migration and the clock change. The tests fire events of the fake bridge and move a
 * fake clock, then read the screen through `shown`, which first lets pending effects run. The
 * stores live as long as the module, so what a test changes in them is put back afterwards.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import type { UpdaterStatus } from '../../../bridge/records/updater.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAccount, sampleUpdaterStatus } from '../../base/testing/sample-records.ts';
import { welcomeImportStore } from '../../home/welcome/welcome-import-store.svelte.ts';
import { StartGates } from './start-gates.svelte.ts';

let gates: StartGates;
let stop: () => void;

const setAccount = (activeAccount: AccountSummary | null) =>
  fakeApi.fire('auth:state-changed', {
    accounts: activeAccount ? [activeAccount] : [],
    activeAccount,
  });

const setUpdater = (status: Partial<UpdaterStatus>) =>
  fakeApi.fire('updater:status-changed', sampleUpdaterStatus(status));

const policy = { lockState: { locked: true, reason: 'policy' } } as const;

const shown = () => {
  // The sign-in state is set in an effect, so the screen is up to date only after a flush.
  flushSync();
  return gates.screen;
};

beforeEach(async () => {
  await Promise.all([authStore.initialize(), welcomeImportStore.initialize()]);
  setAccount(sampleAccount());
  const endings = [updaterStore.initialize()];
  await fakeApi.settled();
  // The fake clock must be in place before the first flush starts the effects: the timeouts of the
  // splash and of the update check are set there.
  vi.useFakeTimers();
  // The constructor creates effects, which need an owner outside a component. The root provides
  // it, and returns the function that ends them.
  endings.push($effect.root(() => void (gates = new StartGates())));
  stop = () => endings.forEach((end) => end());
});
afterEach(() => {
  fakeApi.fire('migration:status', { phase: 'complete', percent: 100 });
  // This comes before `stop`, while the updater store still listens.
  setUpdater({});
  stop();
  vi.useRealTimers();
});

test('a returning user sees the splash for a moment, then the program', () => {
  expect(shown()).toBe('loading');
  vi.advanceTimersByTime(399);
  expect(shown()).toBe('loading');
  vi.advanceTimersByTime(1);
  expect(shown()).toBe('main');
});

test.each([
  ['not checked yet', { initialCheckCompleted: false }, 'loading', 'main'],
  ['switched off', { initialCheckCompleted: false, disabled: true }, 'main', 'main'],
  ['locked', policy, 'updating', 'updating'],
  ['locked and switched off', { ...policy, disabled: true }, 'main', 'main'],
  [
    'locked without any check so far',
    { lockState: { locked: true, reason: 'unverified' } },
    'update-required',
    'update-required',
  ],
] as const)('updater %s: the screen is $2, then $3', (_name, status, soon, after6Seconds) => {
  setUpdater(status);
  // Starts the timeouts. Without this flush, the clock would move on before they exist.
  flushSync();
  // 500 ms is past the splash of 400 ms but within the 6000 ms that an update check may take. The
  // 5500 ms below reach exactly 6000.
  vi.advanceTimersByTime(500);
  expect(shown()).toBe(soon);
  vi.advanceTimersByTime(5500);
  expect(shown()).toBe(after6Seconds);
});

test('a data folder that fails comes before everything else', () => {
  flushSync();
  vi.advanceTimersByTime(500);
  setUpdater(policy);
  fakeApi.fire('migration:status', { phase: 'error', percent: 0 });
  expect(shown()).toBe('data-folder-error');
  setUpdater({});
  fakeApi.fire('migration:status', { phase: 'running', percent: 3 });
  expect(shown()).toBe('loading');
  fakeApi.fire('migration:status', { phase: 'complete', percent: 100 });
  expect(shown()).toBe('main');
});

test('the login stays until the sign-in is complete, unless another screen takes its place', () => {
  flushSync();
  vi.advanceTimersByTime(500);
  setAccount(null);
  expect(shown()).toBe('login');
  // Stands in for the login screen, which would call this when it is attached. While it is shown,
  // a new account alone doesn't complete the sign-in.
  let leaveLogin = gates.followLogin();
  setAccount(sampleAccount());
  expect(shown()).toBe('login');
  gates.completeSignIn();
  expect(shown()).toBe('main');
  leaveLogin();

  setAccount(null);
  expect(shown()).toBe('login');
  leaveLogin = gates.followLogin();
  setAccount(sampleAccount());
  setUpdater(policy);
  expect(shown()).toBe('updating');
  // With the login gone and an account present, the effect completes the sign-in by itself,
  // without `completeSignIn`.
  leaveLogin();
  flushSync();
  setUpdater({});
  expect(shown()).toBe('main');
});
