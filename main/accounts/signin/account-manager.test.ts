/*
 * Tests the account manager against local Microsoft services, a real folder and a hand-moved
 * clock. Each test has its own set of these, and a further manager started over the same folder
 * shows what a later run would read. Many checks count the refresh requests that reached the
 * services or compare the manager's tokens with those the services hold. Refreshes also go on in
 * the background, so tests poll for their outcome or join one that is under way.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { until } from '../../../tests/until.ts';
import { API } from '../../../bridge/api.ts';
import { createAccounts } from '../../../tests/accounts.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { MicrosoftServices, type Player } from '../../../tests/services/microsoft.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import type { AccountManager } from './account-manager.ts';

let folder: string;
let platform: RecordingPlatform;
let services: MicrosoftServices;
let alex: Player;
let clock: ManualClock;
let accounts: AccountManager;

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'accounts-'));
  setPlatform((platform = new RecordingPlatform()));
  services = await new MicrosoftServices().start();
  replaceEndpoints(services.endpoints);
  alex = services.addPlayer('Alex');
  clock = new ManualClock();
  // Comes last, because the manager takes the folder, platform, services and clock from the
  // variables set above.
  accounts = start();
});
afterEach(async () => {
  await services.stop();
  rmSync(folder, { recursive: true });
});

/** The launcher starts, with what earlier runs have left. */
function start(): AccountManager {
  const manager = createAccounts({ folder, platform, services, clock });
  manager.initialize();
  return manager;
}

/**
 * The default is evaluated at each call, so it is the manager of the current test.
 */
const names = (manager = accounts): string[] =>
  manager.getAccounts().map((account) => account.username);
/**
 * The address alone doesn't tell a refresh from other token requests, so the grant type in the
 * body decides.
 */
const refreshCount = (): number =>
  services
    .requestsTo('/oauth20_token.srf')
    .filter(({ body }) => body.includes('grant_type=refresh_token')).length;

it('keeps several accounts across runs', async () => {
  await accounts.loginMicrosoft();
  accounts.loginOffline('Steve');
  services.addPlayer('Robin');
  const robin = await accounts.loginMicrosoft();
  accounts.switchAccount(robin.id);

  // This manager knows only what the first one has saved. The list keeps the order of the
  // sign-ins, whichever account is active.
  const next = start();
  expect(names(next)).toEqual(['Alex', 'Steve', 'Robin']);
  expect(next.getActiveAccount()).toEqual(robin);
  expect(next.getAccessToken()).toBe(accounts.getAccessToken());

  // An unknown id changes nothing: Robin is still active, and the sign-out below takes that
  // account.
  expect(next.switchAccount('nobody')).toBeNull();
  next.logout();
  // The active account has gone, and the first one left in the list takes its place.
  expect(next.getActiveAccount()?.username).toBe('Alex');
  expect(names(start())).toEqual(['Alex', 'Steve']);
});

it('puts a player who signs in again in the old place, with new tokens', async () => {
  const first = await accounts.loginMicrosoft();
  const oldToken = accounts.getAccessToken();
  accounts.loginOffline('Steve');
  // The same player with a new name. The entry is recognised and updated where it stands, not
  // added after Steve.
  alex.name = 'Alexa';
  expect(await accounts.loginMicrosoft()).toMatchObject({ id: first.id, username: 'Alexa' });
  expect(names()).toEqual(['Alexa', 'Steve']);
  expect(accounts.getAccessToken()).not.toBe(oldToken);
});

it('leaves no trace of an account that signed out, and keeps the others when the file is damaged', async () => {
  accounts.loginOffline('Steve');
  const alexId = (await accounts.loginMicrosoft()).id;
  accounts.logout(alexId);
  const file = path.join(folder, 'accounts.json');
  // Goes through every file in the folder, so a spare copy that still holds the id would fail the
  // test too.
  for (const name of readdirSync(folder)) {
    expect(readFileSync(path.join(folder, name), 'utf8')).not.toContain(alexId);
  }
  // This is broken JSON, so the accounts that the next run finds must come from somewhere else
  // than this file.
  writeFileSync(file, '{"accounts":');
  expect(names(start())).toEqual(['Steve']);
});

it('changes nothing anywhere when a change cannot be saved', async () => {
  accounts.loginOffline('Steve');
  const alexId = (await accounts.loginMicrosoft()).id;
  const window = platform.windows.create({} as never);
  // A folder stands where the new file is written.
  mkdirSync(path.join(folder, 'accounts.json.tmp'));
  // Steve is the account that isn't active, so the switch below would be a real change.
  const [steveAccount] = accounts.getAccounts();
  expect(() => accounts.switchAccount(steveAccount!.id)).toThrow();
  expect(() => accounts.logout()).toThrow();
  expect(() => accounts.loginOffline('Robin')).toThrow();
  expect(accounts.getActiveAccount()?.id).toBe(alexId);
  expect(names()).toEqual(['Steve', 'Alex']);
  // The window was opened after both sign-ins, so anything it received would come from a change
  // that failed. Saving has to come before the change in memory and before the news of it.
  expect(window.received).toEqual([]);
});

describe('an offline account', () => {
  it('has the id that the game gives its name', () => {
    expect(accounts.loginOffline(' Notch ')).toMatchObject({
      username: 'Notch',
      uuid: 'b50ad385-829d-3141-a216-7e7d7539ba7f',
    });
    // A name that is too long is cut to 16 characters, not rejected.
    expect(accounts.loginOffline('x'.repeat(20)).username).toBe('x'.repeat(16));
    // Four characters with the spaces but two without them: the length is checked after trimming.
    expect(() => accounts.loginOffline(' ab ')).toThrow('Username must be at least 3 characters');
  });

  it('is replaced by another spelling of its name', () => {
    const first = accounts.loginOffline('Steve');
    const second = accounts.loginOffline('STEVE');
    expect(second.id).toBe(first.id);
    // The id stays although the letters' case differs, but the uuid follows the exact spelling and
    // changes with it.
    expect(second.uuid).not.toBe(first.uuid);
    expect(names()).toEqual(['STEVE']);
  });

  it('stands beside a Microsoft account of the same name, which keeps its token', async () => {
    const { id } = await accounts.loginMicrosoft();
    const token = accounts.getAccessToken(id);
    accounts.loginOffline('Alex');
    // The replacement by name must not reach a Microsoft account, or its tokens would be lost.
    expect(names()).toEqual(['Alex', 'Alex']);
    expect(accounts.getAccessToken(id)).toBe(token);
  });

  it('needs no tokens', async () => {
    const { id } = accounts.loginOffline('Steve');
    await accounts.ensureValidToken(id);
    // The account counts as expired, and still ensureValidToken has let it through. Callers must
    // not take this answer alone as a reason to refuse a launch.
    expect(accounts.isTokenExpired()).toBe(true);
    await expect(accounts.refreshToken(id)).rejects.toThrow('Cannot refresh non-Microsoft account');
    await expect(accounts.refreshToken('x')).rejects.toThrow('Account not found');
    expect(services.requests).toEqual([]);
  });
});

it('tells windows and listeners of every change, never with a token', async () => {
  const window = platform.windows.create({} as never);
  const heard: (string | undefined)[] = [];
  accounts.onUpdate((account) => heard.push(account?.username));
  // The error of this listener must not reach those who sign in or out: all the calls below go
  // through.
  accounts.onUpdate(() => {
    throw new Error('a listener that fails');
  });
  await accounts.loginMicrosoft();
  accounts.loginOffline('Steve');
  accounts.logout();
  accounts.logout();
  // Nobody is left to sign out, so this third call causes no event. The four entries belong to the
  // two sign-ins and the first two sign-outs.
  accounts.logout();
  expect(heard).toEqual(['Alex', 'Steve', 'Alex', undefined]);
  const events = window.received.map((text) => JSON.parse(text));
  expect(events.map((event) => event.payload.accounts.length)).toEqual([1, 2, 1, 0]);
  expect(events[0].channel).toBe(API.auth.onStateChange.channel);
  // Searches the raw text of the events, so it doesn't matter in which field a token might sit.
  expect(window.received.join()).not.toMatch(/-token-/);
});

describe('refreshing tokens', () => {
  let id: string;
  beforeEach(async () => {
    // Alex's first tokens come from a sign-in, so the count of refreshes starts at zero in the
    // tests below.
    ({ id } = await accounts.loginMicrosoft());
  });

  it('happens once for all who ask at the same time, and not again at once', async () => {
    expect(await accounts.refreshToken(id)).toMatchObject({ username: 'Alex' });
    // The tokens have just been issued, so a request without force gets the account back and the
    // service isn't asked.
    expect(refreshCount()).toBe(0);
    clock.advance(300_000);
    // A plain and a forced request start together. The forced one joins the refresh too and
    // doesn't begin its own.
    const [one, other] = await Promise.all([
      accounts.refreshToken(id),
      accounts.refreshToken(id, { force: true }),
    ]);
    expect(one).toEqual(other);
    expect(refreshCount()).toBe(1);
    // A manager that starts anew reads the new refresh token, so it was saved and not just kept in
    // memory.
    expect(start().getRefreshToken()).toBe(services.tokens('refresh')[0]);
  });

  it('works when the accounts are read anew meanwhile, and fails after a sign-out', async () => {
    const refresh = accounts.refreshToken(id, { force: true });
    // Reads the saved accounts again while the refresh is under way. Its result must still reach
    // the account in the new list.
    accounts.initialize();
    await refresh;
    expect(accounts.getRefreshToken()).toBe(services.tokens('refresh')[0]);

    const late = accounts.refreshToken(id, { force: true });
    // Signed out while the refresh is under way. Its late result must not bring the account back.
    accounts.logout(id);
    await expect(late).rejects.toThrow('Account not found');
    expect(accounts.getAccounts()).toEqual([]);
  });

  it.each([
    ['succeeds', undefined],
    ['is refused', { status: 401 }],
  ])('leaves a newer sign-in alone when an old refresh %s', async (_, refusal) => {
    const arrived = Promise.withResolvers<void>();
    // Holds back one request to this address, that of the old refresh, until the promise resolves.
    // The limit of one lets the newer sign-in pass.
    services.trouble('/user/authenticate', { until: arrived.promise }, 1);
    const old = accounts.refreshToken(id, { force: true });
    // The sign-in before the test made the first of these two requests. Once the second has
    // arrived, the old refresh is known to be held there.
    await until(() => expect(services.requestsTo('/user/authenticate')).toHaveLength(2));
    await accounts.loginMicrosoft();
    const tokens = [accounts.getAccessToken(), accounts.getRefreshToken()];
    // Set only after the newer sign-in is through, so that it meets the old refresh.
    if (refusal) services.trouble('/xsts', refusal, 1);
    arrived.resolve();
    // Even a refused refresh resolves here, because the account has had newer tokens in the
    // meantime and the refusal was for the old ones.
    expect(await old).toMatchObject({ id });
    expect([accounts.getAccessToken(), accounts.getRefreshToken()]).toEqual(tokens);
  });

  it('is not tried again once the session is over, and the account stays', async () => {
    services.revoke('refresh');
    for (let attempt = 0; attempt < 2; attempt++) {
      await expect(accounts.refreshToken(id, { force: true })).rejects.toMatchObject({
        isSessionOver: true,
      });
    }
    // The first refusal is remembered, so the second attempt fails in the same way without a
    // request.
    expect(refreshCount()).toBe(1);
    expect(names()).toEqual(['Alex']);
    // A new sign-in ends that state, and the next refresh reaches the service again.
    await accounts.loginMicrosoft();
    await accounts.refreshToken(id, { force: true });
    expect(refreshCount()).toBe(2);
  });

  it('uses a new token for this run when it cannot be saved', async () => {
    // With a file where the folder was, nothing can be saved. Losing the new token for that reason
    // would be worse than keeping it in memory, so neither call may throw.
    rmSync(folder, { recursive: true });
    writeFileSync(folder, 'in the way');
    await accounts.ensureValidToken(id);
    await accounts.refreshToken(id, { force: true });
    expect(accounts.getRefreshToken()).toBe(services.tokens('refresh')[0]);
  });

  // In the second case the clock moves 59 minutes, and the token already counts as expired, so one
  // refresh follows. In the third the clock stands still, and only the service can tell that the
  // token is no longer good.
  it.each([
    ['is good', () => {}, 0],
    ['has expired', () => clock.advance(3_600_000 - 60_000), 1],
    ['was revoked', () => services.revoke('minecraft'), 1],
  ])('happens before a launch only when needed: the token %s', async (_, happen, refreshes) => {
    // With another account active, only the launch checks this one's token, and no timer.
    accounts.loginOffline('Steve');
    happen();
    await accounts.ensureValidToken(id);
    expect(refreshCount()).toBe(refreshes);
    expect(services.tokens('minecraft')).toContain(accounts.getAccessToken(id));
  });

  it('goes on behind the game if it is late, unless the game refuses the old token', async () => {
    accounts.loginOffline('Steve');
    const token = accounts.getAccessToken(id);
    clock.advance(3_600_000);
    const answered = Promise.withResolvers<void>();
    // Holds the one refresh that both launches share until the promise resolves.
    services.trouble('/oauth20_token.srf', { until: answered.promise }, 1);
    const launches = [accounts.ensureValidToken(id), accounts.ensureValidToken(id)];
    // After three seconds the launches stop waiting and go on with the old token, while the
    // refresh continues.
    clock.advance(3000);
    await Promise.all(launches);
    expect(accounts.getAccessToken(id)).toBe(token);
    answered.resolve();
    // The late refresh is saved as well, since a new manager reads its token. The token from the
    // sign-in is still held at index 0, so the new one is at index 1.
    await until(() => expect(start().getAccessToken(id)).toBe(services.tokens('minecraft')[1]));
    expect(refreshCount()).toBe(1);

    services.revoke('minecraft');
    // The game now refuses the token, and the refresh fails once with a 503. That is the service's
    // trouble and not the player's, so the launch isn't stopped.
    services.trouble('/oauth20_token.srf', { status: 503 }, 1);
    await accounts.ensureValidToken(id);
    clock.advance(3_600_000);
    const launch = accounts.ensureValidToken(id);
    // No three-second timer this time. The old token is known to be refused, so going on with it
    // would be no use, and the launch waits for the refresh itself.
    expect(clock.waits).toEqual([]);
    await launch;
    expect(services.tokens('minecraft')).toEqual([accounts.getAccessToken(id)]);
  });

  it('is not needed to play under a new name, which windows and later runs know too', async () => {
    const window = platform.windows.create({} as never);
    alex.name = 'Alexa';
    // The first launch learns the new name and the second finds nothing to change, which is why
    // the window receives one event and not two.
    for (let launch = 0; launch < 2; launch++) await accounts.ensureValidToken(id);
    expect(refreshCount()).toBe(0);
    expect(accounts.getActiveAccount()).toMatchObject({
      username: 'Alexa',
      profile: { username: 'Alexa' },
    });
    expect(window.received).toHaveLength(1);
    expect(names(start())).toEqual(['Alexa']);
  });

  it('is not needed to play while the services or the network are down', async () => {
    accounts.loginOffline('Steve');
    const token = accounts.getAccessToken(id);
    clock.advance(86_400_000);
    // None of these answers at this step says that the account itself is refused, so each launch
    // goes on with the old token.
    for (const status of [503, 429, 404, 408, 410]) {
      services.trouble('/user/authenticate', { status }, 1);
      await accounts.ensureValidToken(id);
    }
    // A 403 at this step does count as a refusal of the account and stops the launch.
    services.trouble('/xsts', { status: 403 }, 1);
    await expect(accounts.ensureValidToken(id)).rejects.toMatchObject({ status: 403 });
    // Here a 404 means that the player has no name in the game, so it stops the launch, unlike the
    // 404 in the loop above.
    services.trouble('/minecraft/profile', { status: 404 }, 2);
    await expect(accounts.ensureValidToken(id)).rejects.toMatchObject({ reason: 'no_name' });
    // From here on nothing answers at all, which is again no reason to stop a launch.
    await services.stop();
    await accounts.ensureValidToken(id);
    expect(accounts.getAccessToken(id)).toBe(token);
    // Microsoft accepts only the newest refresh token, so the next run needs that one.
    expect(start().getRefreshToken(id)).toBe(services.tokens('refresh')[0]);
  });

  // These answers refuse the launcher, not the player. The old token stays in use for playing,
  // whereas a new sign-in can't succeed and reports not_configured.
  it.each([
    ['/oauth20_token.srf', 400, { error: 'unauthorized_client' }],
    ['/oauth20_token.srf', 401, { error: 'invalid_client' }],
    [
      '/authentication/login_with_xbox',
      403,
      { error: 'FORBIDDEN', errorMessage: 'Invalid app registration, see https://aka.ms/…' },
    ],
  ])('is not needed to play once %s answers %i, %j', async (path, status, body) => {
    const token = accounts.getAccessToken(id);
    clock.advance(86_400_000);
    services.trouble(path, { status, body });
    await accounts.ensureValidToken(id);
    expect(accounts.getAccessToken(id)).toBe(token);
    await expect(accounts.loginMicrosoft()).rejects.toMatchObject({ reason: 'not_configured' });
  });

  it.each([
    '/oauth20_token.srf',
    '/user/authenticate',
    '/xsts/authorize',
    '/authentication/login_with_xbox',
    '/minecraft/profile',
  ])('is not needed either behind a filter that answers for %s', async (path) => {
    const token = accounts.getAccessToken(id);
    clock.advance(86_400_000);
    // Even a 200 must not pass for an answer of the service when the body is a web page. Nor may a
    // 401 or 403 with such a body count as a refusal of the account.
    for (const status of [200, 400, 401, 403, 404]) {
      // Lifts the trouble of the round before, so that one status applies at a time.
      services.recover();
      services.trouble(path, { status, body: '<!doctype html><h1>Blocked</h1>' });
      await accounts.ensureValidToken(id);
    }
    // Nor does the launcher sign out a player who meets the filter while it runs.
    const passed = services.requestsTo(path).length;
    // The trouble of the last round is still in force. Half an hour brings the next background
    // check, and the growing count of requests shows that it met the filter.
    clock.advance(1_800_000);
    await until(() => expect(services.requestsTo(path).length).toBeGreaterThan(passed));
    await expect(accounts.refreshToken(id)).rejects.toMatchObject({
      reason: 'service_unavailable',
    });
    expect(names()).toEqual(['Alex']);
    expect(accounts.getAccessToken(id)).toBe(token);
  });
});

describe('while the launcher runs', () => {
  it('refreshes the active Microsoft account before its tokens expire', async () => {
    const { id } = await accounts.loginMicrosoft();
    // At the first check, after half an hour, the tokens are still good. The second one, after an
    // hour, refreshes them.
    clock.advance(1_800_000);
    expect(refreshCount()).toBe(0);
    clock.advance(1_800_000);
    await until(() => expect(accounts.isTokenExpired()).toBe(false));
    expect(refreshCount()).toBe(1);

    // Another account is active for a while; the first one's tokens are checked on return.
    accounts.loginOffline('Steve');
    clock.advance(7_200_000);
    // An offline account has nothing to refresh, so no timer waits while one is active, even over
    // two hours.
    expect(clock.waits).toEqual([]);
    accounts.switchAccount(id);
    // Switching back sets a timer without delay. Moving the clock by nothing runs it, so the
    // expired tokens are checked at once and not after half an hour.
    clock.advance(0);
    await until(() => expect(accounts.isTokenExpired()).toBe(false));
    expect(refreshCount()).toBe(2);
  });

  it('leaves a service with too many requests alone until the next pass', async () => {
    const { id } = await accounts.loginMicrosoft();
    services.trouble('/oauth20_token.srf', { status: 429, headers: { 'retry-after': '1' } }, 1);
    clock.advance(3_600_000);
    // Joins the refresh that has just begun.
    await expect(accounts.refreshToken(id)).rejects.toMatchObject({ reason: 'rate_limited' });
    // Lets the failed check run to its end, so that it has set its next timer.
    await new Promise(setImmediate);
    // The service named one second in its retry-after header, but the next try is the regular one
    // half an hour later.
    expect(clock.waits).toEqual([1_800_000]);
    clock.advance(1_800_000);
    await until(() => expect(accounts.isTokenExpired()).toBe(false));
  });

  // Each case brings about a 401 in another way. A refusal must stop a launch, but it must not
  // sign the player out or make Steve the active account.
  it.each([
    ['by Xbox Live', () => (alex.xboxError = 2148916227)],
    ['without a word', () => services.trouble('/xsts/authorize', { status: 401 })],
    [
      'by the game',
      () =>
        services.trouble('/minecraft/profile', { status: 401, body: { error: 'UNAUTHORIZED' } }),
    ],
  ])('an account that is refused %s stays active, but starts no game', async (_, refuse) => {
    accounts.loginOffline('Steve');
    const { id } = await accounts.loginMicrosoft();
    refuse();
    clock.advance(3_600_000);
    // Joins the refresh that has just begun.
    await expect(accounts.refreshToken(id)).rejects.toMatchObject({ status: 401 });
    await expect(accounts.ensureValidToken(id)).rejects.toMatchObject({ status: 401 });
    expect(accounts.getActiveAccount()?.id).toBe(id);

    // Perhaps the service has only been wrong for a while.
    delete alex.xboxError;
    services.recover();
    // The background check goes on after a refusal, so the account recovers without a new sign-in
    // once the services accept it again.
    clock.advance(1_800_000);
    await until(() => expect(accounts.isTokenExpired()).toBe(false));
  });
});
