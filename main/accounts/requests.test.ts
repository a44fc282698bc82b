/*
 * Sends account, friends and settings requests through a page's api to the real handlers, which
 * talk to local test services. The services, players and handlers are set up once for all tests,
 * so whatever a test changes on them lasts until it is undone. After each test all accounts are
 * signed out, and the troubles and recorded requests are cleared.
 */
import { mkdirSync, rmdirSync } from 'node:fs';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { Api } from '../../bridge/api.ts';
import { createAccounts } from '../../tests/accounts.ts';
import { gamesThatRun } from '../../tests/games.ts';
import { openPage } from '../../tests/page.ts';
import { MicrosoftServices, type Player } from '../../tests/services/microsoft.ts';
import { until } from '../../tests/until.ts';
import { systemClock } from '../base/clock.ts';
import { replaceEndpoints } from '../core/endpoints.ts';
import { USER_DATA_DIR } from '../core/paths.ts';
import { provideGames, provideInstances } from '../core/registry.ts';
import { registerSettingsRequests } from '../core/settings-requests.ts';
import type { InstanceManager } from '../instances/records/instance-manager.ts';
import { RecordingPlatform } from '../platform/recording.ts';
import { registerAccountRequests } from './requests.ts';
import { registerAccountManager } from './signin/account-manager.ts';

let services: MicrosoftServices;
let alex: Player;
let steve: Player;
let api: Api;
/**
 * The version of the one running game, or undefined if none runs. The clean-up after a test
 * doesn't reset it, so a test that sets it must clear it.
 */
let runningVersion: string | undefined;

beforeAll(async () => {
  const platform = new RecordingPlatform();
  api = openPage(platform);
  services = await new MicrosoftServices().start();
  steve = services.addPlayer('Steve');
  // Added after Steve: the sign-ins below are answered with the player who was added last.
  alex = services.addPlayer('Alex');
  replaceEndpoints(services.endpoints);
  registerAccountManager(() =>
    createAccounts({ folder: USER_DATA_DIR, platform, services, clock: systemClock }),
  );
  provideGames(() => gamesThatRun(() => (runningVersion ? ['some-instance'] : [])));
  // A built-in instance plays the newest version, which its record doesn't name.
  const getInstance = () => ({ minecraftVersion: 'latest-release' });
  const getGameVersion = async () => runningVersion ?? null;
  provideInstances(() => ({ getInstance, getGameVersion }) as unknown as InstanceManager);
  // Asks for the account manager as soon as it is called, so the manager is registered first.
  registerAccountRequests();
  registerSettingsRequests();
});
afterAll(() => services.stop());

afterEach(async () => {
  // The active one last, so that no other becomes active and is reported online.
  const active = await api.auth.getActiveAccount();
  for (const { id } of await api.auth.getAccounts()) {
    if (id !== active?.id) await api.auth.logout(id);
  }
  // Without an id, the active account is signed out.
  await api.auth.logout();
  services.recover();
  services.requests.length = 0;
});

it('signs in and out over the bridge', async () => {
  expect(await api.auth.initialize()).toEqual({ accounts: [], activeAccount: null });
  const heard: (string | undefined)[] = [];
  const unsubscribe = api.auth.onStateChange((state) => heard.push(state.activeAccount?.username));
  const result = await api.auth.loginMicrosoft();
  expect(result).toMatchObject({ ok: true, account: { username: 'Alex', uuid: alex.uuid } });
  expect(await api.auth.isTokenExpired()).toBe(false);
  await api.auth.logout();
  unsubscribe();
  // One entry for each change. After the sign-out no account is active, hence undefined.
  expect(heard).toEqual(['Alex', undefined]);
});

it('tells why a sign-in failed', async () => {
  // Each cause of failure is set up alone and removed before the next, so that every reason can be
  // traced to one cause.
  alex.xboxError = 2148916233;
  expect(await api.auth.loginMicrosoft()).toEqual({
    ok: false,
    reason: 'account',
    xErr: 2148916233,
  });
  // The player is shared by all tests, so an error left here would fail later sign-ins too.
  delete alex.xboxError;
  services.trouble('/xsts', { status: 503 });
  expect(await api.auth.loginMicrosoft()).toEqual({ ok: false, reason: 'service_unavailable' });
  services.recover();
  // A folder stands where the new file is written.
  const obstacle = path.join(USER_DATA_DIR, 'accounts.json.tmp');
  // The services work again by now, so the sign-in gets as far as saving, and only the write
  // fails.
  mkdirSync(obstacle, { recursive: true });
  expect(await api.auth.loginMicrosoft()).toEqual({ ok: false, reason: 'not_saved' });
  rmdirSync(obstacle);
  await expect(api.auth.loginOffline('ab')).rejects.toThrow('at least 3 characters');
  await expect(api.auth.refreshToken('nobody')).rejects.toThrow('Account not found');
});

it('offers no offline accounts where they are switched off', async () => {
  // Stubbed for the first call alone. The second call then shows that the variable is looked at
  // anew each time and not just at start-up.
  vi.stubEnv('FLATPAK_ID', 'app.tarnwick');
  await expect(api.auth.loginOffline('Robin')).rejects.toThrow('Offline accounts are unavailable');
  vi.unstubAllEnvs();
  expect(await api.auth.loginOffline('Robin')).toMatchObject({ type: 'offline' });
});

it('sends new friends to the windows only while their account is active', async () => {
  services.friends.befriend(alex, steve);
  await api.auth.loginMicrosoft();
  const heard = vi.fn();
  const unsubscribe = api.friends.onUpdated(heard);
  const { data } = await api.friends.list();
  expect(data?.friends).toMatchObject([{ name: 'Steve' }]);
  // The event carries the same data as the reply, and it comes once.
  expect(heard.mock.calls).toEqual([[data]]);
  // The list hasn't changed since the last request, so this must not cause an event. The count at
  // the end of the test would show one.
  expect(await api.friends.list()).toMatchObject({ notModified: true });

  // The delay keeps the removal under way until the offline account is active. The caller still
  // learns of the success, but the active id no longer matches the one from the start, so the
  // windows hear nothing.
  services.trouble('/friends', { delayMs: 30 });
  const late = api.friends.mutate({ profileId: steve.uuid, updateType: 'REMOVE' });
  await api.auth.loginOffline('Robin');
  expect(await late).toMatchObject({ code: 'SUCCESS' });
  expect(heard).toHaveBeenCalledTimes(1);
  unsubscribe();
});

it('leaves the presence to a game that reports it', async () => {
  runningVersion = '26.2';
  await api.auth.loginMicrosoft();
  expect(await api.friends.presence()).toEqual({ code: 'SUCCESS', notModified: true });
  // This covers the heartbeat as well, which the sign-in has started and which stays silent for
  // the same game.
  expect(services.requestsTo('/presence')).toEqual([]);
  // With no game running, the same request now posts, and the service's own record of Alex shows
  // it.
  runningVersion = undefined;
  expect(await api.friends.presence()).toMatchObject({ code: 'SUCCESS', data: {} });
  expect(services.friends.of(alex).presence.status).toBe('ONLINE');
});

it('asks the friends service for nothing while the friends list is off', async () => {
  await api.settings.set({ disableFriendsList: true });
  await api.auth.loginMicrosoft();
  // Drops what the sign-in itself has sent, so that the check below sees only later requests.
  services.requests.length = 0;
  const refused = { code: 'FORBIDDEN' };
  expect(await api.friends.list()).toEqual(refused);
  expect(await api.friends.presence()).toEqual(refused);
  expect(await api.friends.setAttributes({ friends: 'DISABLED' })).toEqual(refused);
  // The cache answers null instead of a refusal, because it doesn't return a result with a code.
  expect(await api.friends.cached()).toBeNull();
  // The check of the skin that follows a sign-in may still be under way.
  const others = services.requests.filter(({ path }) => !/^\/(session|texture)\//.test(path));
  expect(others).toEqual([]);

  // The heartbeat begins with the setting's change.
  await api.settings.set({ disableFriendsList: false });
  // Nobody awaits the heartbeat's first post, so the test has to poll for it. A second one isn't
  // due for a minute.
  await until(() => expect(services.requestsTo('/presence')).toHaveLength(1));
});
