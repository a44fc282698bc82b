/*
 * Tests the friends store together with the real account, privacy, blocklist, presence and toast
 * stores, with only the back end faked. Each test swaps what the service says through `answer` and
 * `presence`, picks an account with `play`, and moves a fake clock with `pass` so that the store's
 * one-second ticker runs. The results are read from the visible lists, the toasts and the recorded
 * calls. The store is new for each test, but the others are shared, so they have to be put back
 * afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FriendsList, PresenceEntry } from '../../../bridge/records/friends.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleAccount } from '../../base/testing/sample-records.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { authStore } from '../signin/auth-store.svelte.ts';
import { friendPrivacyStore } from './friend-privacy-store.svelte.ts';
import { friendToastPreference } from './friend-toast-preference.svelte.ts';
import { FriendsStore } from './friends-store.svelte.ts';
import { presenceStore, sortFriends } from './presence-store.svelte.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

const alex = sampleAccount({ id: 'alex', type: 'microsoft' });
const robin = sampleAccount({ id: 'robin', type: 'microsoft' });

/**
 * The id is the name in lower case, which is why tests list 'Bob' but accept or block 'bob'.
 */
const entries = (names: string[] = []) =>
  names.map((name) => ({ profileId: name.toLowerCase(), name }));
const list = (friends?: string[], incoming?: string[], outgoing?: string[]): FriendsList => ({
  friends: entries(friends),
  incomingRequests: entries(incoming),
  outgoingRequests: entries(outgoing),
});
const ok = <Data>(data: Data): ServiceResult<Data> => ({ code: 'SUCCESS', data });

let store: FriendsStore;
/** What the service says next. */
let answer: () => ServiceResult<FriendsList> | Promise<ServiceResult<FriendsList>>;
let presence: PresenceEntry[];

beforeEach(async () => {
  // Only the ticker and the date are faked. Promises still settle by themselves, so a test can
  // await an answer while the clock stands still.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  answer = () => ok(list(['Ann']));
  presence = [];
  fakeApi.answer({
    auth: { initialize: () => ({ accounts: [alex, robin], activeAccount: null }) },
    friends: {
      // Reads the variable at each call, so a test changes the next answer by assigning to
      // `answer`.
      list: () => answer(),
      cached: () => null,
      presence: () => ok({ presence }),
      blocklist: () => ok([]),
    },
  });
  await authStore.initialize();
  store = new FriendsStore();
  store.init();
});
afterEach(() => {
  // Ending the run also resets the shared presence, blocklist and privacy stores. It comes before
  // the real timers return, since the ticker belongs to the fake ones.
  store.cleanup();
  alertDialogStore.close();
  for (const { id } of toastStore.items) toastStore.dismiss(id);
  vi.useRealTimers();
});

/**
 * Settling lets the privacy answer arrive, without which no tick would fetch.
 */
function play(account: typeof alex | null): Promise<void> {
  fakeApi.fire('auth:state-changed', { accounts: [alex, robin], activeAccount: account });
  return fakeApi.settled();
}

/**
 * All ticks within `time` run before any answer can arrive, so one call starts at most one polling
 * fetch, and the time of that fetch is recorded as the end of the step.
 */
async function pass(time: number): Promise<void> {
  vi.advanceTimersByTime(time);
  await fakeApi.settled();
}

const friends = () => store.visibleFriends.map(({ name }) => name);
const fetches = () => fakeApi.calls('friends.list').length;
const toasts = () => toastStore.items.map(({ title }) => title);

test('only a Microsoft account has friends, and each has its own', async () => {
  await play(sampleAccount({ type: 'offline' }));
  await pass(MINUTE);
  expect([fetches(), store.state, store.isAvailable]).toEqual([0, 'loading', false]);

  await play(alex);
  await pass(SECOND);
  expect([friends(), store.state]).toEqual([['Ann'], 'success']);

  // Alex's fetch stays unanswered while the account changes to Robin. Its answer then belongs to
  // an ended run and must be dropped, or Robin would see Ann and Cid.
  const late = Promise.withResolvers<ServiceResult<FriendsList>>();
  answer = () => late.promise;
  store.open();
  answer = () => ok(list(['Bob']));
  fakeApi.fire('auth:state-changed', { accounts: [alex, robin], activeAccount: robin });
  // Checked before anything settles: the old account's friends vanish at once, not with the next
  // answer.
  expect([friends(), store.state]).toEqual([[], 'loading']);
  late.resolve(ok(list(['Ann', 'Cid'])));
  await fakeApi.settled();
  await pass(SECOND);
  expect(friends()).toEqual(['Bob']);
  store.close();
});

test('the player is told what others did, but not of the first list or what he did himself', async () => {
  answer = () => ok(list(['Ann'], ['Bob'], ['Cid']));
  await play(alex);
  await pass(SECOND);
  expect(toasts()).toEqual([]);

  // Bob moves from incoming to friends, so the player accepted him and hears nothing. Cid moves
  // from outgoing to friends, so he accepted. Dot is new among the incoming.
  answer = () => ok(list(['Ann', 'Bob', 'Cid'], ['Dot']));
  await pass(5 * MINUTE);
  expect(toasts()).toEqual(['Dot sent you a friend request', 'Cid accepted your friend request']);
  expect(fakeApi.calls('notifications.show')).toHaveLength(2);
});

test.each<[string, () => ServiceResult<FriendsList>, string]>([
  ['a refusal', () => ({ code: 'FORBIDDEN' }), 'temporary_unavailable'],
  ['an ended session', () => ({ code: 'SIGN_IN_NEEDED' }), 'sign_in_needed'],
  ['a connection issue', () => ({ code: 'CONNECTION_ISSUE' }), 'connection_issue'],
  [
    'a failed request',
    () => {
      throw new Error('The back end stumbled');
    },
    'generic_error',
  ],
  ['nothing new, and nothing old', () => ({ code: 'SUCCESS', notModified: true }), 'loading'],
])('%s keeps the lists, and is not asked about every second', async (_name, result, state) => {
  answer = result;
  await play(alex);
  await pass(SECOND);
  expect(store.state).toBe(state);
  // A failed fetch counts for the interval too. With no panel open that is five minutes, so a
  // minute of ticks adds no call.
  await pass(MINUTE);
  expect(fetches()).toBe(1);
});

// One wait is shorter and one longer than the usual five minutes, so the service's wish has to
// replace the interval in both directions.
test.each([2 * MINUTE, 10 * MINUTE])('the service is left alone for %i ms', async (wait) => {
  answer = () => ({ code: 'TOO_MANY_REQUESTS', retryAfterMs: wait });
  await play(alex);
  await pass(SECOND);
  // For a wait of 120 s, the fetch is recorded at 1 s. At 120 s only 119 s have passed, and one
  // second later the wait is over.
  await pass(wait - SECOND);
  expect(fetches()).toBe(1);
  await pass(SECOND);
  expect(fetches()).toBe(2);
  // Opening a panel clears the time of the last fetch, so it asks at once despite the wait.
  store.open();
  await fakeApi.settled();
  expect(fetches()).toBe(3);
  store.close();
});

test('whoever looks at friends without a connection sees them soon after it is back', async () => {
  const online = answer;
  answer = () => ({ code: 'CONNECTION_ISSUE' });
  await play(alex);
  store.open();
  await pass(SECOND);
  expect(store.state).toBe('connection_issue');
  answer = online;
  // With a panel open, a connection issue shortens the interval from 60 to 15 seconds.
  await pass(15 * SECOND);
  expect(store.state).toBe('success');
  store.close();
});

test('a manual refresh is forced, but not with every press', async () => {
  await play(alex);
  await pass(SECOND);
  // The presses come 0, 3 and 6 seconds after the first. The second falls within the five-second
  // limit and is dropped, which leaves two forced calls after the polled one.
  for (const pause of [0, 3 * SECOND, 3 * SECOND]) {
    vi.advanceTimersByTime(pause);
    await store.refresh();
  }
  expect(fakeApi.calls('friends.list')).toEqual([
    [undefined],
    [{ force: true }],
    [{ force: true }],
  ]);
});

test('privacy and blocked players become known after a failure, and stay so after the next', async () => {
  let isDown = true;
  fakeApi.answer({
    friends: {
      getAttributes: () =>
        isDown ? { code: 'ERROR' } : ok({ friends: 'ENABLED', acceptInvites: 'DISABLED' }),
      blocklist: () => (isDown ? { code: 'ERROR' } : ok(['ann'])),
    },
  });
  await play(alex);
  await pass(SECOND);
  expect([friends(), friendPrivacyStore.acceptInvites]).toEqual([['Ann'], true]);
  isDown = false;
  await pass(5 * MINUTE);
  expect([friends(), friendPrivacyStore.acceptInvites]).toEqual([[], false]);
  isDown = true;
  await pass(5 * MINUTE);
  expect([friends(), friendPrivacyStore.acceptInvites]).toEqual([[], false]);
  // One call at the start, one with the first fetch because nothing was known, and one with the
  // second, which succeeded. The third fetch no longer asks.
  expect(fakeApi.calls('friends.getAttributes')).toHaveLength(3);
});

test('a player who leaves the friends list sees no friends, and sees them again once he is back', async () => {
  await play(alex);
  await pass(SECOND);
  await friendPrivacyStore.setParticipate(false);
  // The tick, not the switch itself, empties the list and sets the state, hence the second of
  // waiting.
  await pass(SECOND);
  expect([friends(), store.state]).toEqual([[], 'disabled']);
  await friendPrivacyStore.setParticipate(true);
  await pass(SECOND);
  expect([friends(), store.state]).toEqual([['Ann'], 'success']);
});

test('a privacy switch moves back when the service refuses the change', async () => {
  await play(alex);
  fakeApi.answer({ friends: { setAttributes: () => ({ code: 'SERVICE_NOT_AVAILABLE' }) } });
  const change = friendPrivacyStore.setAcceptInvites(false);
  // Read before the answer is awaited: the switch moves at once and counts as busy until the
  // service replies.
  expect([friendPrivacyStore.acceptInvites, friendPrivacyStore.busy]).toEqual([false, true]);
  expect(await change).toBe(false);
  expect([friendPrivacyStore.acceptInvites, friendPrivacyStore.busy]).toEqual([true, false]);
  expect(alertDialogStore.message).toBe('Something went wrong');
});

test.each<[() => ServiceResult<FriendsList>, string]>([
  [
    () => ({ code: 'FORBIDDEN', detailsStatus: 'ALREADY_FRIENDS' }),
    "You're already friends with that player.",
  ],
  [() => ({ code: 'SIGN_IN_NEEDED' }), 'Your Microsoft sign in has expired.'],
  [() => ({ code: 'FORBIDDEN' }), "That player isn't accepting friend invites."],
  [() => ({ code: 'CONNECTION_ISSUE' }), 'Check your connection'],
  [
    () => {
      throw new Error('The back end stumbled');
    },
    'Something went wrong',
  ],
])('a request that fails says why (%#)', async (mutate, message) => {
  fakeApi.answer({ friends: { mutate } });
  await play(alex);
  // A blank name is turned down before any call, and without an alert.
  expect(await store.add('  ')).toBe(false);
  expect(alertDialogStore.isOpen).toBe(false);
  expect(await store.add(' Ann ')).toBe(false);
  expect(fakeApi.calls('friends.mutate')).toEqual([[{ name: 'Ann', updateType: 'ADD' }]]);
  expect(alertDialogStore.message).toBe(message);
});

test('a request is answered once, however often its button is pressed', async () => {
  const late = Promise.withResolvers<ServiceResult<FriendsList>>();
  fakeApi.answer({ friends: { mutate: () => late.promise } });
  await play(alex);
  // The first press registers 'bob' before it waits, so the second returns false at once,
  // silently.
  const presses = [store.accept('bob'), store.accept('bob')];
  late.resolve(ok(list(['Bob'])));
  expect(await Promise.all(presses)).toEqual([true, false]);
  expect(fakeApi.calls('friends.mutate')).toHaveLength(1);
  expect(alertDialogStore.isOpen).toBe(false);
});

test('those who come online or invite are announced once', async () => {
  answer = () => ok(list(['Ann', 'Bob', 'Cid', 'Abe']));
  const is = (profileId: string, status: PresenceEntry['status'], invited = false) => ({
    profileId,
    status,
    joinInfo: { invited, value: '' },
  });
  presence = [is('bob', 'ONLINE'), is('cid', 'PLAYING_SERVER', true)];
  await play(alex);
  await pass(SECOND);
  expect(toasts()).toEqual([]);

  // Bob was online before, so only his invitation is news. Cid was online too and no longer
  // invites, while Abe was absent from the first answer.
  presence = [is('bob', 'PLAYING_REALMS', true), is('cid', 'ONLINE'), is('abe', 'ONLINE')];
  await pass(5 * MINUTE);
  expect(toasts()).toEqual(['Bob invited you to play', 'Abe is now online']);
  // Ann has no presence and comes last, although her name sorts before Bob and Cid.
  expect(sortFriends(store.visibleFriends).map(({ name }) => name)).toEqual([
    'Bob',
    'Abe',
    'Cid',
    'Ann',
  ]);

  friendToastPreference.setOnlineToasts(false);
  // The preference silences the toast only: Ann still becomes online, and Bob, missing from this
  // answer, goes offline.
  presence = [is('ann', 'ONLINE')];
  await pass(5 * MINUTE);
  expect(toasts()).toHaveLength(2);
  expect([presenceStore.isOnline('ann'), presenceStore.isOnline('bob')]).toEqual([true, false]);
  friendToastPreference.setOnlineToasts(true);
});

test('nothing is announced of a player who was blocked', async () => {
  fakeApi.answer({ friends: { blocklist: () => ok(['bob', 'cid']) } });
  answer = () => ok(list(['Ann'], [], ['Cid']));
  await play(alex);
  await pass(SECOND);

  // Without the block, Bob's request and Cid's acceptance would both be announced.
  answer = () => ok(list(['Ann', 'Cid'], ['Bob']));
  presence = [{ profileId: 'cid', status: 'ONLINE', joinInfo: { invited: true, value: '' } }];
  await pass(5 * MINUTE);
  expect([friends(), store.visibleIncoming]).toEqual([['Ann'], []]);
  expect(toasts()).toEqual([]);
  expect(fakeApi.calls('notifications.show')).toEqual([]);
});

test('blocking somebody takes effect with the next fetch, which does not wait for it', async () => {
  await play(alex);
  await pass(SECOND);
  const late = Promise.withResolvers<ServiceResult<string[]>>();
  fakeApi.answer({ friends: { blocklist: () => late.promise } });
  answer = () => ok(list(['Ann', 'Cid'], ['Bob']));
  await store.refresh();
  // The new list is shown and announced while the blocklist is still pending.
  expect([friends(), toasts()]).toEqual([['Ann', 'Cid'], ['Bob sent you a friend request']]);
  late.resolve(ok(['ann']));
  await fakeApi.settled();
  // The visible lists are derived from the blocklist, so Ann disappears without another fetch.
  expect(friends()).toEqual(['Cid']);
  expect(fakeApi.calls('friends.blocklist').at(-1)).toEqual([{ force: true }]);
});
