/*
 * Drives the mounted login screen through its buttons and checks when it reports completion and
 * shows the address. Each test begins with a Microsoft sign-in that already waits for the browser,
 * and ends it through `answer`. The screen and the tests share the one `authStore`, which is
 * therefore initialized without accounts before each mount.
 */
import { mount, unmount } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LoginResult } from '../../../bridge/records/accounts.ts';
import { until } from '../../../tests/until.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAccount } from '../../base/testing/sample-records.ts';
import { themeStore } from '../../base/theme/theme-store.svelte.ts';
import { authStore } from './auth-store.svelte.ts';
import LoginScreen from './LoginScreen.svelte';

const alex = sampleAccount();
let screen: ReturnType<typeof mount>;
let completions: number;
/** Ends the sign-in that waits for the browser. */
let answer: (result: LoginResult) => void;

beforeEach(async () => {
  // Only these two are faked, so the tests can skip the animation's time while promises and other
  // clocks run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The stars need a canvas.
  themeStore.setPerformanceMode(true);
  completions = 0;
  fakeApi.answer({
    auth: {
      initialize: () => ({ accounts: [], activeAccount: null }),
      // Stays pending until a test calls the resolver kept here.
      loginMicrosoft: () => new Promise((resolve) => (answer = resolve)),
    },
  });
  await authStore.initialize();
  screen = mount(LoginScreen, {
    target: document.body,
    props: { onAnimationComplete: () => completions++ },
  });
  await press('Microsoft');
  await press('Continue with Microsoft');
});

afterEach(async () => {
  await unmount(screen);
  vi.useRealTimers();
});

async function press(label: string): Promise<void> {
  // The whole label must match, so "Microsoft" doesn't find "Continue with Microsoft".
  const button = await until(() =>
    [...document.querySelectorAll('button')].find((each) => each.textContent.trim() === label)!,
  );
  button.click();
  await settle();
}

/**
 * Runs what is due and lets promises go on, without bringing the end of the animation nearer.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

async function signIn(): Promise<void> {
  // The event precedes the answer, in the order that the store expects of the back end.
  fakeApi.fire('auth:state-changed', { accounts: [alex], activeAccount: alex });
  await settle();
  answer({ ok: true, account: alex });
  await settle();
}

test('a login is complete once its animation has ended', async () => {
  await signIn();
  expect(completions).toBe(0);
  vi.advanceTimersByTime(2500);
  expect(completions).toBe(1);
});

test('a login that succeeds after the user has left it is complete at once', async () => {
  await press('Back to methods');
  expect(completions).toBe(0);
  await signIn();
  expect(completions).toBe(1);
});

test('when no browser came up, the player gets the address until the sign-in ends', async () => {
  const shownAddress = () => document.querySelector<HTMLInputElement>('input[readonly]')?.value;
  // The store takes the address only while a request runs, here the sign-in begun in `beforeEach`.
  fakeApi.fire('auth:browser-missing', { address: 'https://login.example/?state=1' });
  await settle();
  expect(shownAddress()).toBe('https://login.example/?state=1');

  answer({ ok: false, reason: 'timeout' });
  await settle();
  await press('Continue with Microsoft');
  // A new sign-in starts by emptying the stored address, so the old one can't show up again.
  expect(shownAddress()).toBeUndefined();
});
