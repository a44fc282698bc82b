/*
 * Checks the account store against a fake back end: what it keeps, which error it shows and which
 * answers it ignores. Each test gets a new store, scripts the answers, calls the store and then
 * reads its public state. Events are fired by hand, because the store learns of changed accounts
 * through them and not from the answers to its requests. The toasts and the alert dialog are
 * stores shared by the whole program, so they outlive a single test's store.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BackEndError } from '../../../bridge/client.ts';
import type { LoginResult } from '../../../bridge/records/accounts.ts';
import { until } from '../../../tests/until.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAccount } from '../../base/testing/sample-records.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { AuthStore } from './auth-store.svelte.ts';

const alex = sampleAccount();
const steve = sampleAccount({ id: 'steve', type: 'offline', username: 'Steve' });
/**
 * Makes a handler that throws when it is called. With an empty text, the store has to fall back on
 * its own words.
 */
const fail = (text: string) => () => {
  throw new Error(text);
};

let store: AuthStore;

beforeEach(() => {
  // Failed requests are logged by the store on purpose; this keeps the test output quiet.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  store = new AuthStore();
});

afterEach(() => {
  // Ends the store's subscriptions, so that events of the next test don't reach this one.
  store.cleanup();
  vi.restoreAllMocks();
});

test('changes of the accounts are followed even when the first request for them has failed', async () => {
  fakeApi.answer({ auth: { initialize: fail('') } });
  const seen: (string | undefined)[] = [];
  const stop = store.onChange(() => seen.push(store.activeAccount?.username));
  await store.initialize();
  expect(store).toMatchObject({ isInitialized: true, isLoading: false, activeAccount: null });
  expect(store.error).toBe('Failed to initialize');

  // This arrives although the request failed, because `initialize` subscribes before it asks.
  fakeApi.fire('auth:state-changed', { accounts: [steve], activeAccount: steve });
  stop();
  fakeApi.fire('auth:state-changed', { accounts: [alex], activeAccount: alex });
  // The `undefined` comes from `initialize`, which reports to listeners after a failure too. Alex
  // is missing here because the listener had stopped, yet the store itself still follows the
  // event.
  expect(seen).toEqual([undefined, 'Steve']);
  expect(store.accounts).toEqual([alex]);
});

test.each([
  ['on the login screen', null],
  ['beside the account in use', steve],
])('an account that waits for the keyring is named %s', async (_where, activeAccount) => {
  const state = { accounts: [], activeAccount, sealedNames: ['Alex'] };
  fakeApi.answer({ auth: { initialize: () => state } });
  await store.initialize();
  const notices = toastStore.items.map(({ title, body }) => `${title}: ${body}`);
  // Puts both places for the message together: exactly one of them may carry it.
  const told = [store.error, ...notices].filter(Boolean);
  expect(told).toEqual([expect.stringContaining('Alex: Please sign in again')]);
  // `error` is used only when nobody is active, since the login screen is closed otherwise and a
  // toast has to do.
  expect(store.error === null).toBe(activeAccount !== null);
});

// 2148916236 and 2148916237 are 0x8015dc0c and 0x8015dc0d, which share one text. The number 7 is
// not in the table, and a missing number is looked up as 0, so both end at the general text for
// `account`.
test.each<[LoginResult, string | null]>([
  [{ ok: true, account: alex }, null],
  [{ ok: false, reason: 'cancelled' }, null],
  [{ ok: false, reason: 'timeout' }, 'The sign in took too long'],
  [{ ok: false, reason: 'account', xErr: 2148916236 }, 'Adult verification'],
  [{ ok: false, reason: 'account', xErr: 2148916237 }, 'Adult verification'],
  [{ ok: false, reason: 'account', xErr: 7 }, 'Xbox does not let this account in'],
  [{ ok: false, reason: 'account' }, 'Xbox does not let this account in'],
  [
    { ok: false, reason: 'not_saved' },
    'could not be saved. Make sure you have enough free disk space',
  ],
  [{ ok: false, reason: 'unknown' }, 'Microsoft login failed'],
])('a Microsoft login that ends with %o shows the error %j', async (result, error) => {
  fakeApi.answer({ auth: { loginMicrosoft: () => result } });
  store.startAddingAccount();
  expect(await store.loginMicrosoft()).toEqual(result.ok ? alex : undefined);
  expect(store.error).toEqual(error && expect.stringContaining(error));
  // Only a success closes the screen for a further account; after a failure or a cancelled login
  // the user can try again there.
  expect(store.isAddingAccount).toBe(!result.ok);
  expect(fakeApi.calls('analytics.track')).toEqual(
    result.ok ? [['login', { method: 'microsoft' }]] : [],
  );
});

test('a late answer to a cancelled login changes nothing, not even during the next one', async () => {
  // Keeps the resolver of each login, so that the test decides when and in which order they are
  // answered.
  const answers: ((result: LoginResult) => void)[] = [];
  fakeApi.answer({ auth: { loginMicrosoft: () => new Promise((answer) => answers.push(answer)) } });
  const first = store.loginMicrosoft();
  // Requests are numbered: the first login is 1, the cancelling takes 2 and ends it at once, the
  // second login is 3. The late answer to 1 no longer matches the last number and is ignored.
  await store.cancelMicrosoftLogin();
  expect(store.isLoading).toBe(false);

  const second = store.loginMicrosoft();
  await until(() => expect(answers).toHaveLength(2));
  answers[0]!({ ok: false, reason: 'unknown' });
  expect(await first).toBeUndefined();
  // Still loading and without an error: the stale failure touched neither.
  expect(store).toMatchObject({ isLoading: true, error: null });

  answers[1]!({ ok: true, account: alex });
  expect(await second).toEqual(alex);
  expect(store.isLoading).toBe(false);
});

// The requests are wrapped in functions because this table is built before `beforeEach` has
// created a store.
test.each<[string, () => Promise<unknown>, string]>([
  ['loginOffline', () => store.loginOffline('Al'), 'Offline login failed'],
  ['logout', () => store.logout(), 'Logout failed'],
  ['switchAccount', () => store.switchAccount('steve'), 'Failed to switch account'],
])('a failed %s is told in the back end’s words, else in ours', async (name, request, fallback) => {
  for (const text of ['Username must be at least 3 characters', '']) {
    fakeApi.answer({ auth: { [name]: fail(text) } });
    // The promise resolves with `undefined` rather than rejecting, so callers need no `catch`.
    expect(await request()).toBeUndefined();
    expect(store).toMatchObject({ error: text || fallback, isLoading: false });
  }
});

test.each([
  ['switch', () => store.switchAccount('steve')],
  ['sign-out', () => store.logout()],
])('after a %s that could not be saved, an alert says who plays on', async (_name, change) => {
  // An error with a code is told as accounts that could not be saved, not in its raw words.
  const full = () => {
    throw new BackEndError('ENOSPC: no space left on device, write', 'ENOSPC');
  };
  fakeApi.answer({
    auth: {
      // Somebody must be active, as the alert appears only when there is an account to play on
      // with.
      initialize: () => ({ accounts: [alex, steve], activeAccount: alex }),
      switchAccount: full,
      logout: full,
    },
  });
  await store.initialize();
  await change();
  const { isOpen, title, message } = alertDialogStore;
  expect([isOpen, title]).toEqual([true, 'You are still signed in as AlexOfTheHills']);
  expect(message).toContain('Your accounts could not be saved.');
  // Closed by hand, so that the last check proves that the successful change opened no new alert.
  alertDialogStore.close();

  fakeApi.answer({ auth: { switchAccount: () => steve, logout: () => undefined } });
  await change();
  expect(alertDialogStore.isOpen).toBe(false);
});
