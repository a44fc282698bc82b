/*
 * Drives a PresenceHeartbeat with a hand-moved clock and records when it posts. Before each test a
 * fresh heartbeat is built over small stubs that read this module's variables, so a test changes
 * the active account, the setting, the running games or the next answer by plain assignment. Time
 * then moves in steps, and the tests compare the recorded seconds with the expected ones.
 */
import { setImmediate } from 'node:timers/promises';
import { beforeEach, expect, it } from 'vitest';
import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import type { PresenceList } from '../../../bridge/records/friends.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { gameHandlesPresence, PresenceHeartbeat } from './presence-heartbeat.ts';

let clock: ManualClock;
let heartbeat: PresenceHeartbeat;
let active: AccountSummary | null;
let isDisabled: boolean;
let running: string[];
let answer: ServiceResult<PresenceList>;
/** Seconds after the start at which a post was made. */
let posts: number[];

beforeEach(() => {
  clock = new ManualClock();
  active = { id: 'a', type: 'microsoft', username: 'Alex', uuid: 'f' };
  isDisabled = false;
  running = [];
  answer = { code: 'SUCCESS' };
  posts = [];
  const start = clock.now();
  heartbeat = new PresenceHeartbeat({
    accounts: { getActiveMicrosoftAccount: () => active, onUpdate: () => () => {} },
    friends: {
      postPresence: async (status) => {
        expect(status).toBe('ONLINE');
        posts.push((clock.now() - start) / 1000);
        return answer;
      },
    },
    isFriendsListDisabled: () => isDisabled,
    runningVersions: async () => running,
    clock,
  });
});

/**
 * The steps are as long as the heartbeat's own tick. A tick goes on after several awaits, so each
 * step yields once to let it finish and record its post before the clock moves again.
 */
async function pass(seconds: number): Promise<void> {
  await setImmediate();
  for (let past = 0; past < seconds; past += 10) {
    clock.advance(10_000);
    await setImmediate();
  }
}

it('posts at once, then every minute, and sooner when asked', async () => {
  heartbeat.refreshFromState();
  await pass(70);
  // The last post was at 60 and the clock stands at 70, so the mark takes effect with the tick at
  // 80.
  heartbeat.markDirty();
  await pass(30);
  expect(posts).toEqual([0, 60, 80]);
});

it.each<[ServiceResult<PresenceList>, number[]]>([
  [{ code: 'SUCCESS', retryAfterMs: 120_000 }, [0, 120]],
  [{ code: 'TOO_MANY_REQUESTS', retryAfterMs: 90_000 }, [0, 90]],
  [{ code: 'TOO_MANY_REQUESTS' }, [0, 60]],
  [{ code: 'CONNECTION_ISSUE' }, [0, 10]],
  [{ code: 'FORBIDDEN' }, [0, 60]],
])('after %j it posts next at %j', async (first, expected) => {
  answer = first;
  heartbeat.refreshFromState();
  await setImmediate();
  answer = { code: 'SUCCESS' };
  // The mark lifts the usual minute between posts, so what remains is the wait that the first
  // answer caused. A connection issue causes none, and the very next tick posts.
  heartbeat.markDirty();
  await pass(120);
  expect(posts.slice(0, 2)).toEqual(expected);
});

it('is silent while a game speaks for the player', async () => {
  heartbeat.refreshFromState();
  await setImmediate();
  running = ['1.21.4', '26.2'];
  await pass(100);
  running = ['1.21.4'];
  // The posts due from 60 on were skipped without a new wait, so the first tick after the newer
  // game has gone posts.
  await pass(10);
  expect(posts).toEqual([0, 110]);
});

it('runs only with the friends list on and a Microsoft account', async () => {
  isDisabled = true;
  heartbeat.refreshFromState();
  expect(clock.waits).toEqual([]);
  isDisabled = false;
  heartbeat.refreshFromState();
  await pass(10);
  // An account that becomes active is reported online at the next tick.
  active = { ...active!, id: 'b' };
  // The new id clears the time of the last post, so the next one comes at 20 and not at 60.
  heartbeat.refreshFromState();
  await pass(10);
  expect(posts).toEqual([0, 20]);
  active = null;
  // Nobody calls refreshFromState here. The tick itself finds no account and stops its timer.
  await pass(10);
  expect(clock.waits).toEqual([]);
});

it.each([
  ['26.2 26.2-snapshot-7 26.2-pre-1 26.2-rc-2 26.2.1 27.1-snapshot-1 26w14a', true],
  ['26.2-snapshot-6 26.2-snapshot6 26.1.2 1.21.11 b1.7.3 25w14a', false],
])('knows whether games of %s report presence: %s', (versions, expected) => {
  // Collects the versions that were judged wrongly, so that a failure names them.
  const odd = versions.split(' ').filter((version) => gameHandlesPresence(version) !== expected);
  expect(odd).toEqual([]);
  expect(gameHandlesPresence('')).toBe(false);
});
