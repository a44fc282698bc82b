/*
 * Runs `FriendsService` with an account manager and a cache folder against local services that are
 * started anew for each test. Alex is the signed-in player and Steve the other one. Tests set the
 * state of the services or make them answer with trouble, call the service, and then compare
 * results, cache files and the requests that arrived. Cooldowns pass only when a test advances the
 * manual clock.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createAccounts } from '../../../tests/accounts.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { MicrosoftServices, type Player } from '../../../tests/services/microsoft.ts';
import type { StandInRequest } from '../../../tests/services/server.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import type { AccountManager } from '../signin/account-manager.ts';
import { FriendsCache } from './friends-cache.ts';
import { FriendsService } from './friends-service.ts';

let folder: string;
let services: MicrosoftServices;
let clock: ManualClock;
let accounts: AccountManager;
let friends: FriendsService;
let alex: Player;
let steve: Player;

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'friends-'));
  const platform = new RecordingPlatform();
  setPlatform(platform);
  services = await new MicrosoftServices().start();
  // `requestFriends` looks up the base address for each request, so replacing the table sends its
  // requests to the local services.
  replaceEndpoints(services.endpoints);
  steve = services.addPlayer('Steve');
  alex = services.addPlayer('Alex');
  clock = new ManualClock();
  accounts = createAccounts({ folder, platform, services, clock });
  // The service looks up the active account on each call, so it can be created before the sign-in.
  friends = createFriends();
  await accounts.loginMicrosoft();
});
afterEach(async () => {
  await services.stop();
  rmSync(folder, { recursive: true });
});

const cacheFolder = (): string => path.join(folder, 'friends');
/**
 * Each call gives a service with empty memory over the same cache folder, which is how a test
 * plays a restart.
 */
const createFriends = (): FriendsService =>
  new FriendsService({ accounts, cache: new FriendsCache(cacheFolder()), clock });
/**
 * The method matters because paths are shared: `/friends` takes both GET and PUT,
 * `/player/attributes` both GET and POST.
 */
const requests = (method: string, to: string): StandInRequest[] =>
  services.requestsTo(to).filter((request) => request.method === method);

describe('the friends list', () => {
  it('is asked for once by all who want it, and then kept for a while', async () => {
    services.friends.befriend(alex, steve);
    const [one, other] = await Promise.all([
      friends.getFriends(),
      friends.getFriends({ force: true }),
    ]);
    // `toBe` shows that both calls got the very same object, so the forced call joined the request
    // under way.
    expect(one).toBe(other);
    const list = {
      friends: [{ profileId: steve.uuid, name: 'Steve' }],
      incomingRequests: [],
      outgoingRequests: [],
    };
    expect(one).toEqual({ code: 'SUCCESS', data: list });
    // The cooldown is 10,000 ms. At 9,999 the list comes from memory; at 10,000 the service is
    // asked again and answers that nothing changed. Both results look alike, so only the number of
    // requests tells them apart.
    clock.advance(9999);
    expect(await friends.getFriends()).toEqual({ code: 'SUCCESS', data: list, notModified: true });
    expect(requests('GET', '/friends')).toHaveLength(1);
    clock.advance(1);
    expect(await friends.getFriends()).toEqual({ code: 'SUCCESS', data: list, notModified: true });
    expect(requests('GET', '/friends')).toHaveLength(2);
  });

  it('is left alone as long as the service asks', async () => {
    // The service waits for the longer of its own 10 seconds and the `retry-after` time, here 30
    // seconds. Until then, a call succeeds without `data`, because no list was ever read.
    services.trouble('/friends', { status: 429, headers: { 'retry-after': '30' } }, 1);
    expect(await friends.getFriends()).toEqual({ code: 'TOO_MANY_REQUESTS', retryAfterMs: 30_000 });
    clock.advance(29_999);
    expect(await friends.getFriends()).toEqual({ code: 'SUCCESS', notModified: true });
    clock.advance(1);
    expect(await friends.getFriends()).toMatchObject({ code: 'SUCCESS', data: { friends: [] } });
  });

  it('is there at the next start, and gone with the account', async () => {
    services.friends.befriend(alex, steve);
    await friends.getFriends();
    const next = createFriends();
    expect(next.getCachedFriends()?.friends).toHaveLength(1);
    // A new service has no cooldown yet, so this asks the service. `notModified` shows that the
    // tag from the cache file was sent along.
    expect(await next.getFriends()).toMatchObject({ notModified: true });

    const [file] = readdirSync(cacheFolder()).filter((name) => name.endsWith('.json'));
    const cachePath = path.join(cacheFolder(), file!);
    const cached = readFileSync(cachePath, 'utf8');
    // Puts a 1 in front of the version number. Whether this gives another number or broken JSON,
    // the cache must ignore the file.
    writeFileSync(cachePath, cached.replace('"schemaVersion":', '"schemaVersion":1'));
    expect(createFriends().getCachedFriends()).toBeNull();
    writeFileSync(cachePath, cached);

    // The change drops the tag, so the next request can't be answered with "unchanged" and would
    // normally write the cache file. It is still under way at the logout, and its late answer must
    // not bring the file back.
    await friends.mutateFriend({ profileId: steve.uuid, updateType: 'REMOVE' });
    const late = friends.getFriends({ force: true });
    accounts.logout();
    await late;
    expect(readdirSync(cacheFolder())).toEqual([]);
    expect(await friends.getFriends()).toEqual({ code: 'FORBIDDEN' });
  });

  it('is read in each form that the service gives it, without its odd entries', async () => {
    const profile = { id: 'AB-C', name: 'Steve' };
    // Steve's id comes from the nested profile and is normalized from `AB-C` to `abc`. The entry
    // without an id and the `null` are dropped, and a list that is `null` or missing becomes
    // empty.
    const body = {
      friends: [{ profile, since: 1 }, { name: 'Nobody' }, null, { profileId: 'D', name: 'Kai' }],
      incomingRequests: null,
    };
    services.trouble('/friends', { body }, 1);
    expect((await friends.getFriends()).data).toEqual({
      friends: [
        { profileId: 'abc', name: 'Steve', since: 1 },
        { profileId: 'd', name: 'Kai' },
      ],
      incomingRequests: [],
      outgoingRequests: [],
    });
    // Only the first entry stays: the second has no id, the third no status. The loop sends the
    // list both bare and wrapped in an object.
    const presence = [{ profile, status: 'ONLINE' }, { status: 'ONLINE' }, { profileId: 'D' }];
    for (const body of [presence, { presence }]) {
      services.trouble('/presence', { body }, 1);
      expect((await friends.postPresence('ONLINE')).data).toEqual({
        presence: [{ profileId: 'abc', name: 'Steve', status: 'ONLINE' }],
      });
    }
  });

  it('follows when the player accepts a request and removes a friend', async () => {
    // Steve has asked Alex, so for the signed-in player this request is an incoming one.
    services.friends.of(steve).asked.add(alex);
    expect((await friends.getFriends()).data?.incomingRequests).toHaveLength(1);
    const accepted = await friends.mutateFriend({ profileId: steve.uuid, updateType: 'ADD' });
    expect(accepted.data).toMatchObject({ friends: [{ name: 'Steve' }], incomingRequests: [] });
    expect(friends.getCachedFriends()).toEqual(accepted.data);
    const ended = await friends.mutateFriend({ profileId: steve.uuid, updateType: 'REMOVE' });
    expect(ended.data?.friends).toEqual([]);
  });

  it('stays as the player changed it when an older one arrives late', async () => {
    services.friends.of(steve).asked.add(alex);
    const older = (await friends.getFriends()).data;
    let arrive = (): void => {};
    const late = new Promise<void>((resolve) => (arrive = resolve));
    // Holds back the next answer, which still contains the request from Steve, until `arrive` is
    // called.
    services.onMinecraft('GET', '/friends', async () => {
      await late;
      return { body: older };
    });
    // Not awaited, so that the removal below finishes while this answer is held back.
    // `#fetchFriends` then sees that the list was replaced and returns the newer one.
    const fetched = friends.getFriends({ force: true });
    const { data } = await friends.mutateFriend({ profileId: steve.uuid, updateType: 'REMOVE' });
    arrive();
    expect(await fetched).toEqual({ code: 'SUCCESS', data, notModified: true });
    expect(friends.getCachedFriends()?.incomingRequests).toEqual([]);
  });

  // `code` follows from the HTTP status, while `detailsStatus` is taken from the body, which is
  // read only for status 400 and 403.
  it.each([
    ['Alex', { code: 'FORBIDDEN', detailsStatus: 'CANNOT_ADD_SELF' }],
    ['Nobody', { code: 'UNKNOWN_PROFILE', detailsStatus: 'UNKNOWN_PROFILE' }],
  ])('gives the reason why %s cannot be added', async (name, result) => {
    expect(await friends.mutateFriend({ name, updateType: 'ADD' })).toEqual(result);
  });
});

describe('a refused token', () => {
  it('is refreshed, and the request sent once more', async () => {
    clock.advance(300_000);
    services.revoke('minecraft');
    expect((await friends.getFriends()).code).toBe('SUCCESS');
    services.trouble('/friends', { status: 401 });
    // Clears the earlier requests, so that the count of two covers just the refused request and
    // its one repetition.
    services.requests.length = 0;
    expect(await friends.getFriends({ force: true })).toEqual({ code: 'ERROR' });
    expect(requests('GET', '/friends')).toHaveLength(2);
  });

  it('ends the request when there is no new one', async () => {
    clock.advance(300_000);
    services.revoke('minecraft');
    services.revoke('refresh');
    expect(await friends.getFriends()).toEqual({ code: 'SIGN_IN_NEEDED' });
    expect(requests('GET', '/friends')).toHaveLength(1);
  });

  it('is asked for again at once after trouble that passes', async () => {
    clock.advance(300_000);
    services.revoke('minecraft');
    services.trouble('/user/authenticate', { status: 503 }, 1);
    expect(await friends.getFriends()).toEqual({ code: 'SERVICE_NOT_AVAILABLE' });
    // `force` is needed because a failed answer starts the cooldown too.
    expect(await friends.getFriends({ force: true })).toMatchObject({ code: 'SUCCESS' });
  });

  it('is not sent again and again while Microsoft doesn’t know the application', async () => {
    clock.advance(300_000);
    services.revoke('minecraft');
    services.trouble('/oauth20_token.srf', { status: 401, body: { error: 'invalid_client' } });
    expect(await friends.getFriends()).toEqual({ code: 'ERROR' });
    expect(await friends.getFriends({ force: true })).toEqual({ code: 'ERROR' });
    // The second call fails without reaching `/friends`, although `force` skips the cooldown.
    expect(requests('GET', '/friends')).toHaveLength(1);
  });
});

it('returns an error code when the service has trouble', async () => {
  services.trouble('/privacy', { status: 502 }, 1);
  expect(await friends.getBlocklist()).toEqual({ code: 'SERVICE_NOT_AVAILABLE' });
  services.friends.of(alex).blocked.add(steve);
  // The failure started the cooldown, so this call gets the list from memory, still empty, and
  // doesn't see the new block. The forced call below does.
  expect(await friends.getBlocklist()).toEqual({ code: 'SUCCESS', data: [], notModified: true });
  expect((await friends.getBlocklist({ force: true })).data).toEqual([steve.uuid]);
  await services.stop();
  expect(await friends.getBlocklist({ force: true })).toEqual({ code: 'CONNECTION_ISSUE' });
});

it('does not go on with requests that the service refuses', async () => {
  services.trouble('/presence', { status: 403 });
  const sentAt: number[] = [];
  for (let minute = 0; minute < 130; minute++) {
    const before = requests('POST', '/presence').length;
    expect(await friends.postPresence('ONLINE')).toEqual({ code: 'FORBIDDEN' });
    if (requests('POST', '/presence').length > before) sentAt.push(minute);
    clock.advance(60_000);
  }
  // The pauses are 1, 2, 4, 8 and 16 minutes, then 30 each time instead of 32 and more. In
  // between, `postPresence` returns the earlier refusal without sending anything.
  expect(sentAt).toEqual([0, 1, 3, 7, 15, 31, 61, 91, 121]);
  services.recover();
  // The loop ends at minute 130, and the pause that began at minute 121 lasts until 151, so the
  // recovered service isn't asked yet.
  expect((await friends.postPresence('ONLINE')).code).toBe('FORBIDDEN');
  // Another token may be welcome.
  await accounts.loginMicrosoft();
  expect((await friends.postPresence('ONLINE')).code).toBe('SUCCESS');
});

describe('the privacy attributes', () => {
  it('keep the one that is not changed, also when it was changed in the game', async () => {
    await friends.getPlayerAttributes();
    // Makes the remembered attributes outdated. Sending the remembered value for `friends` would
    // switch it on again, so the service must read it anew. An explicit undefined in `changes`
    // counts as not changed.
    services.friends.of(alex).preferences = { friends: 'DISABLED', acceptInvites: 'ENABLED' };
    const hidden = { friends: 'DISABLED', acceptInvites: 'DISABLED' };
    const changes = { friends: undefined, acceptInvites: 'DISABLED' } as const;
    expect((await friends.setFriendsPreferences(changes)).data).toEqual(hidden);
    expect(services.friends.of(alex).preferences).toEqual(hidden);
    expect(await friends.getPlayerAttributes()).toMatchObject({ data: hidden, notModified: true });
  });

  it('take two changes at once', async () => {
    const hidden = { friends: 'DISABLED', acceptInvites: 'DISABLED' } as const;
    // Each request carries both preferences. If the two changes overlapped, each could read the
    // other's old value, and the later one would undo the earlier.
    await Promise.all([
      friends.setFriendsPreferences({ friends: 'DISABLED' }),
      friends.setFriendsPreferences({ acceptInvites: 'DISABLED' }),
    ]);
    expect(services.friends.of(alex).preferences).toEqual(hidden);
  });

  it('stay as they are when they cannot be read', async () => {
    // The trouble hits one request only, the read of the missing preference. A POST after it would
    // get through and be counted below.
    services.trouble('/player/attributes', { status: 503 }, 1);
    expect(await friends.setFriendsPreferences({ acceptInvites: 'DISABLED' })).toEqual({
      code: 'SERVICE_NOT_AVAILABLE',
    });
    expect(requests('POST', '/player/attributes')).toEqual([]);
  });
});
