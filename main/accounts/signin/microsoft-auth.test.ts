/*
 * Runs MicrosoftAuth through whole sign-ins, refreshes and token checks over real HTTP on this
 * machine. A MicrosoftServices instance plays the remote side, with its addresses put in the
 * endpoint table before each test, and a fetch plays the player's browser. Tests change the player
 * or cause trouble at one path first, then call login, refresh or validateToken and look at the
 * result, the page shown or the requests received. The sign-in timeout runs on a clock that the
 * tests move by hand, while request timeouts take real time.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { MicrosoftServices, type Player } from '../../../tests/services/microsoft.ts';
import { until } from '../../../tests/until.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { MicrosoftAuth, type MicrosoftAuthOptions } from './microsoft-auth.ts';

/**
 * Without an IPv6 loopback address, listenOnLocalhost serves IPv4 alone, so a request to [::1]
 * would find nobody. The tests below look at this before they use that address.
 */
const speaksIPv6 = Object.values(networkInterfaces())
  .flat()
  .some((own) => own?.address === '::1');

let services: MicrosoftServices;
let player: Player;
/**
 * Serves the half-hour limit, the age of a sign-in and the expiry times. It moves only when a test
 * advances it, so expected times can be compared exactly.
 */
let clock: ManualClock;
/** What the browser showed in the end: the status and the page. */
let shown: Promise<{ status: number; page: string }>;

beforeEach(async () => {
  services = await new MicrosoftServices().start();
  // MicrosoftAuth reads the sign-in and profile addresses from the table when it needs them, so
  // replacing them before the sign-in starts is enough.
  replaceEndpoints(services.endpoints);
  player = services.addPlayer('Alex');
  clock = new ManualClock();
});
afterEach(() => services.stop());

/**
 * Fetch follows redirects, so one call with the sign-in address goes on to the local server, and
 * the result is the page on which the player ends up.
 */
async function browse(url: string): Promise<{ status: number; page: string }> {
  const response = await fetch(url);
  return { status: response.status, page: await response.text() };
}

/**
 * Port 0 lets the system pick a free port, which keeps the tests clear of the launcher's fixed
 * ports. The given options come last and so replace these defaults.
 */
function createAuth(options: Partial<MicrosoftAuthOptions> = {}): MicrosoftAuth {
  return new MicrosoftAuth({
    clientId: services.clientId,
    openBrowser: async (url) => {
      // Not awaited, so opening the browser succeeds at once and a failing page can't be mistaken
      // for a missing browser.
      shown = browse(url);
    },
    clock,
    redirectPorts: [0],
    ...options,
  });
}

/** Opens no page, and returns the address that the browser was sent to. */
function openWithoutBrowser(options: Partial<MicrosoftAuthOptions> = {}) {
  // Resolves once the local server listens, because the browser is opened only after that. Tests
  // can therefore call the redirect address as soon as they have this one.
  const { promise: address, resolve } = Promise.withResolvers<URL>();
  const openBrowser = async (url: string): Promise<void> => resolve(new URL(url));
  const auth = createAuth({ openBrowser, ...options });
  const login = auth.login();
  // Failures are looked at later than they happen.
  login.catch(() => {});
  return { auth, login, address };
}

describe('signing in through the browser', () => {
  it('goes from the sign-in page through all services to the profile', async () => {
    // The inactive skin comes first, so that simply taking the first one would fail. The variant
    // also has to change from "SLIM" to "slim".
    player.skins = [
      { id: '1', state: 'INACTIVE', url: 'http://textures/old', variant: 'CLASSIC' },
      { id: '2', state: 'ACTIVE', url: 'http://textures/new', variant: 'SLIM' },
    ];
    const { tokens, profile } = await createAuth().login();
    expect(profile).toEqual({
      uuid: player.uuid,
      username: 'Alex',
      skin: { url: 'http://textures/new', variant: 'slim' },
    });
    // The services give lifetimes in seconds: 86,400 become 86,400,000 ms and 3,600 become
    // 3,600,000 ms, added to a clock that has stood still since the sign-in began.
    expect(tokens).toEqual({
      accessToken: services.tokens('minecraft')[0],
      refreshToken: services.tokens('refresh')[0],
      expiresAt: clock.now() + 86_400_000,
      msaExpiresAt: clock.now() + 3_600_000,
    });
    expect(await shown).toMatchObject({ status: 200 });
    expect((await shown).page).toContain('<h1>Login Successful</h1>');
  });

  it.each([null, [null, { url: 'http://textures/a', variant: 3 }], { layers: [] }])(
    'lets a player in whose skins are %j',
    async (skins) => {
      // The cast lets in answers that the type forbids: null, a list with a null and a numeric
      // variant, and an object in place of a list. Odd skins must not cost the player the sign-in.
      player.skins = skins as unknown as Player['skins'];
      expect((await createAuth().login()).profile).toMatchObject({ username: 'Alex' });
    },
  );

  it('shows why the sign-in page refused, as text', async () => {
    services.atBrowser = undefined;
    await expect(createAuth().login()).rejects.toMatchObject({
      reason: 'unknown',
      message: 'The user has <b>denied</b> access',
    });
    // The error keeps the description as it came, while the page must escape the same text, or the
    // browser would read it as markup.
    expect((await shown).page).toContain('The user has &lt;b&gt;denied&lt;/b&gt; access');
  });

  it('listens to nobody but the sign-in page', async () => {
    const { login, address } = openWithoutBrowser();
    const redirect = (await address).searchParams.get('redirect_uri')!;
    // A wrong or absent state is answered with 400 but neither resolves nor rejects the sign-in.
    // If it did, any web page could end it, and the real redirect at the end would come too late.
    expect(await browse(`${redirect}?code=stolen&state=guessed`)).toMatchObject({ status: 400 });
    expect(await browse(`${redirect}?error=nonsense`)).toMatchObject({ status: 400 });
    expect(await browse(new URL('/favicon.ico', redirect).href)).toMatchObject({ status: 404 });
    await browse((await address).href);
    expect((await login).profile.username).toBe('Alex');
  });

  it.skipIf(!speaksIPv6)('hears the browser at each address of "localhost"', async () => {
    const { auth, login, address } = openWithoutBrowser();
    const redirect = (await address).searchParams.get('redirect_uri')!;
    for (const host of ['127.0.0.1', '[::1]']) {
      // Status 400 is enough here: it proves that a server answered at this address. The request
      // has no state, so the sign-in goes on until it is cancelled below.
      expect(await browse(redirect.replace('localhost', host))).toMatchObject({ status: 400 });
    }
    auth.cancel();
    await expect(login).rejects.toMatchObject({ reason: 'cancelled' });
  });

  it('fails on an answer without a code', async () => {
    const { login, address } = openWithoutBrowser();
    const query = (await address).searchParams;
    // With the right state the answer counts as coming from the sign-in page, so a missing code
    // ends the sign-in instead of leaving it waiting.
    const answer = await browse(`${query.get('redirect_uri')}?state=${query.get('state')}`);
    expect(answer).toMatchObject({ status: 400 });
    await expect(login).rejects.toThrow('No authorization code received');
  });

  it('takes the first free port, and needs one', async () => {
    const others = await Promise.all([
      occupyPort('127.0.0.1'),
      occupyPort(speaksIPv6 ? '::1' : '127.0.0.1'),
    ]);
    const taken = others.map((server) => (server.address() as AddressInfo).port);
    const { auth, login, address } = openWithoutBrowser({ redirectPorts: [...taken, 0] });
    const redirect = (await address).searchParams.get('redirect_uri')!;
    expect(taken).not.toContain(Number(new URL(redirect).port));
    auth.cancel();
    await expect(login).rejects.toMatchObject({ reason: 'cancelled' });

    // Without the 0 at the end of the list there is nothing left to fall back on.
    await expect(createAuth({ redirectPorts: taken }).login()).rejects.toMatchObject({
      reason: 'ports_unavailable',
    });
    for (const server of others) server.close();
  });

  it('gives up after half an hour, and gives way to a newer sign-in', async () => {
    const { auth, login: first, address } = openWithoutBrowser();
    const redirect = (await address).searchParams.get('redirect_uri')!;
    // The same instance is used on purpose: login() aborts the sign-in it still holds before it
    // starts another, which closes the first server.
    const second = auth.login();
    await expect(first).rejects.toMatchObject({ reason: 'cancelled' });
    await expect(browse(redirect)).rejects.toThrow();
    // The second timer starts only after its server listens, hence the waiting. A single entry
    // also shows that the first sign-in has stopped its own timer.
    await until(() => expect(clock.waits).toEqual([1_800_000]));
    expect(auth.isSigningIn).toBe(true);
    // The player may have closed the page by now, so that no restart waits for him any longer.
    clock.advance(300_000);
    // Exactly 300,000 ms no longer count as fresh, yet the sign-in itself goes on: 1,800,000 -
    // 300,000 leaves 1,500,000 ms until the timeout.
    expect(auth.isSigningIn).toBe(false);
    expect(clock.waits).toEqual([1_500_000]);
    clock.advance(1_500_000);
    await expect(second).rejects.toMatchObject({ reason: 'timeout' });
  });

  it('signs nobody in who has cancelled after the browser came back', async () => {
    // The unanswered profile request holds the sign-in at its last step, after the local server
    // has done its work. Only the abort check around the whole sign-in can still end it.
    services.trouble('/minecraft/profile', 'hang');
    const auth = createAuth();
    const login = auth.login();
    login.catch(() => {});
    await until(() => expect(services.requestsTo('/minecraft/profile')).toHaveLength(1));
    auth.cancel();
    await expect(login).rejects.toMatchObject({ reason: 'cancelled' });
    expect(auth.isSigningIn).toBe(false);
  });

  it('goes on in a browser that the player opens himself when none came up', async () => {
    const openBrowser = async (): Promise<void> => {
      throw new Error('no browser');
    };
    // Receives the same address that openBrowser got, state included, so the server that is still
    // waiting accepts the redirect.
    const onBrowserMissing = (url: string): void => void browse(url);
    const { profile } = await createAuth({ openBrowser, onBrowserMissing }).login();
    expect(profile.username).toBe('Alex');
  });

  it('opens nothing without a client id', async () => {
    const opened: string[] = [];
    const withoutId = createAuth({
      clientId: '',
      openBrowser: async (url) => void opened.push(url),
    });
    await expect(withoutId.login()).rejects.toMatchObject({ reason: 'not_configured' });
    expect(opened).toEqual([]);
  });
});

describe('a sign-in that a service refuses', () => {
  // The first number has a text of its own; 42 has none, so the message falls back to the number
  // itself.
  it.each([
    [2148916238, 'This is a child account and must be added to a Family.'],
    [42, 'XSTS error: 42'],
  ])('names Xbox error %i', async (code, message) => {
    player.xboxError = code;
    await expect(createAuth().login()).rejects.toMatchObject({
      name: 'AuthError',
      reason: 'account',
      status: 401,
      code,
      message,
    });
  });

  it.each([
    [
      '/oauth20_token.srf',
      { status: 400, body: { error: 'bad' } },
      'unknown',
      'Failed to exchange code: {"error":"bad"}',
    ],
    [
      '/user/authenticate',
      { status: 503 },
      'service_unavailable',
      'Xbox Live auth failed: HTTP 503',
    ],
    ['/xsts/authorize', { status: 401 }, 'unknown', 'XSTS auth failed: HTTP 401'],
    [
      '/authentication/login_with_xbox',
      { status: 429 },
      'rate_limited',
      'Minecraft auth failed: HTTP 429',
    ],
    [
      '/authentication/login_with_xbox',
      { status: 403, body: { errorMessage: 'The account has been suspended' } },
      'unknown',
      'has been suspended',
    ],
    ['/minecraft/profile', 'hang', 'network', 'Failed to get profile: '],
  ] as const)('tells what went wrong at %s', async (path, trouble, reason, message) => {
    services.trouble(path, trouble);
    // Only the hanging request needs the short limit, which passes in real time. Catching the
    // error as a value lets reason and message be checked together.
    const error = await createAuth(trouble === 'hang' ? { requestTimeoutMs: 1000 } : {})
      .login()
      .catch((error: unknown) => error);
    expect(error).toMatchObject({ reason, message: expect.stringContaining(message) });
  });

  it.each([
    [true, 'no_name', 'This account has no player name yet'],
    [false, 'no_game', 'This account does not own Minecraft Java Edition'],
    [undefined, 'no_game', 'No Minecraft profile found. The account may not own the game.'],
  ])('tells why there is no profile (game owned: %s)', async (ownsGame, reason, message) => {
    Object.assign(player, { hasProfile: false, ownsGame });
    // The failed question about ownership leaves the answer open, so the message may only say that
    // the account may not own the game.
    if (ownsGame === undefined) services.trouble('/entitlements/mcstore', { status: 503 });
    await expect(createAuth().login()).rejects.toMatchObject({ reason, message });
  });

  it('does not quote an unexpected answer, which may hold a token', async () => {
    // The text lacks its braces and so isn't valid JSON, although it arrives with status 200.
    services.trouble('/oauth20_token.srf', { body: '"access_token": "secret"' });
    await expect(createAuth().login()).rejects.toThrow(
      /^Failed to exchange code: .* answer \(HTTP 200\), perhaps from a filter on the way$/,
    );
  });
});

it('lets players in who have a subscription in place of the game, whoever says what is owned', async () => {
  // Neither setting matters while the first profile request succeeds, since ownership is asked
  // about only when no profile is found.
  player.ownsGame = false;
  services.trouble('/entitlements/mcstore', { status: 503 });
  expect((await createAuth().login()).profile.username).toBe('Alex');
});

it('finds the profile of a subscriber that is only there once somebody has asked what is owned', async () => {
  player.ownsGame = false;
  services.onMinecraft('GET', '/minecraft/profile', () => {
    const hasAsked = services.requestsTo('/entitlements').length > 0;
    return hasAsked ? { body: { id: player.uuid, name: 'Alex' } } : { status: 404 };
  });
  const auth = createAuth();
  const { tokens, profile } = await auth.login();
  expect(profile.username).toBe('Alex');
  // Emptying the list makes the profile vanish again, so refresh() too has to ask what is owned
  // before its second attempt.
  services.requests.length = 0;
  expect((await auth.refresh(tokens.refreshToken)).profile).toEqual(profile);
});

it('refreshes with a refresh token, which serves once, and asks for no entitlements', async () => {
  const auth = createAuth();
  const first = await auth.login();
  // Forgets the requests of the first sign-in, so that the check for entitlements below sees those
  // of the refresh alone.
  services.requests.length = 0;
  const second = await auth.refresh(first.tokens.refreshToken);
  expect(second.profile).toEqual(first.profile);
  expect(second.tokens.refreshToken).not.toBe(first.tokens.refreshToken);
  expect(services.requestsTo('/entitlements')).toEqual([]);
  await expect(auth.refresh(first.tokens.refreshToken)).rejects.toMatchObject({ status: 400 });
});

it('tells whether the game would accept a token, and from whom', async () => {
  const auth = createAuth();
  const { tokens, profile } = await auth.login();
  const { accessToken } = tokens;
  expect(await auth.validateToken(accessToken)).toEqual(profile);
  expect(await auth.validateToken('made up')).toBe('invalid');
  const impatient = createAuth({ profileCheckTimeoutMs: 100 });
  // A 403 normally means "invalid", but a web page in place of the service's answer says nothing
  // about the token. Treating it as a refusal would reject a token that still works.
  const filter = { status: 403, body: '<h1>Blocked</h1>' };
  for (const trouble of [{ status: 500 }, filter, 'hang'] as const) {
    services.recover();
    services.trouble('/minecraft/profile', trouble);
    expect(await impatient.validateToken(accessToken)).toBe('unknown');
  }
});

/**
 * Resolves only once the server listens, because its port is unknown before. The caller has to
 * close it.
 */
function occupyPort(address: string): Promise<Server> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, address, () => resolve(server));
  });
}
