import { randomUUID } from 'node:crypto';
import { FriendsSociety } from './friends.ts';
import { drawCape, drawSkin } from './outfits.ts';
import { StandIn, type StandInAnswer, type StandInRequest } from './server.ts';
import { profileOf, Wardrobe } from './wardrobe.ts';

/** A person with a Microsoft account. Change the fields to change what the services say. */
export interface Player {
  /** Without dashes. */
  uuid: string;
  name: string;
  ownsGame: boolean;
  /** False if the player never chose a name for the game. */
  hasProfile: boolean;
  /** Xbox Live's reason for turning the account away. */
  xboxError?: number;
  skins: { id: string; state: string; url: string; variant: string }[];
  capes: { id: string; state: string; url: string; alias: string }[];
}

type TokenKind = 'code' | 'microsoft' | 'refresh' | 'xbox' | 'xsts' | 'minecraft';

interface Token {
  kind: TokenKind;
  player: Player;
  /** Only codes have this: the address that the code was sent to. */
  redirectUri?: string;
}

/**
 * The Microsoft identity platform, Xbox Live, XSTS and the Minecraft services, which trust each
 * other's tokens as the real ones do. Further services of the game add their routes with
 * `onMinecraft`.
 */
export class MicrosoftServices extends StandIn {
  readonly clientId = '00000000-1111-2222-3333-444444444444';
  readonly players: Player[] = [];
  /** The player who sits at the browser. If there is none, the sign-in is refused. */
  atBrowser: Player | undefined;
  /** Lifetimes in seconds, as new tokens carry them. */
  lifetimes = { microsoft: 3600, minecraft: 86_400 };
  /** The friends services, which know the same players. */
  readonly friends: FriendsSociety;
  /** The players' skins and capes. */
  readonly wardrobe: Wardrobe;
  readonly #tokens = new Map<string, Token>();

  constructor() {
    super('microsoft');
    this.on('GET', '/oauth20_authorize.srf', (request) => this.#authorize(request));
    this.on('POST', '/oauth20_token.srf', (request) => this.#giveMicrosoftToken(request));
    this.on('POST', '/user/authenticate', (request) => this.#authenticateXboxUser(request));
    this.on('POST', '/xsts/authorize', (request) => this.#authorizeXsts(request));
    this.on('POST', '/authentication/login_with_xbox', (request) => this.#logIn(request));
    this.onMinecraft('GET', '/entitlements/mcstore', ({ ownsGame }) => ({
      body: { items: ownsGame ? [{ name: 'product_minecraft' }, { name: 'game_minecraft' }] : [] },
    }));
    this.onMinecraft('GET', '/minecraft/profile', (player) =>
      player.hasProfile
        ? { body: profileOf(player) }
        : { status: 404, body: { error: 'NOT_FOUND', path: '/minecraft/profile' } },
    );
    this.friends = new FriendsSociety(this);
    this.wardrobe = new Wardrobe(this);
  }

  override async start(): Promise<this> {
    await super.start();
    const { url } = this;
    this.endpoints = {
      MICROSOFT_AUTH_URL: `${url}/oauth20_authorize.srf`,
      MICROSOFT_TOKEN_URL: `${url}/oauth20_token.srf`,
      XBOX_AUTH_URL: `${url}/user/authenticate`,
      XSTS_AUTH_URL: `${url}/xsts/authorize`,
      MINECRAFT_AUTH_URL: `${url}/authentication/login_with_xbox`,
      MINECRAFT_OWNERSHIP_URL: `${url}/entitlements/mcstore`,
      MINECRAFT_PROFILE_URL: `${url}/minecraft/profile`,
      MINECRAFT_SERVICES_BASE: url,
      ...this.wardrobe.endpoints,
    };
    return this;
  }

  /** Adds a player who owns the game and sits down at the browser. */
  addPlayer(name: string, more: Partial<Player> = {}): Player {
    const player: Player = {
      uuid: randomUUID().replaceAll('-', ''),
      name,
      ownsGame: true,
      hasProfile: true,
      skins: [],
      capes: [],
      ...more,
    };
    this.players.push(player);
    this.atBrowser = player;
    return player;
  }

  /** Adds a route to the Minecraft services. `answer` receives the player whose token was sent. */
  onMinecraft(
    method: string,
    path: string,
    answer: (player: Player, request: StandInRequest) => StandInAnswer | Promise<StandInAnswer>,
  ): void {
    this.on(method, path, (request) => {
      const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1];
      const player = this.#playerOf('minecraft', token);
      if (!player) return { status: 401 };
      const type = request.headers['content-type'] ?? '';
      const isReadable = /^(application\/json|multipart\/form-data)/.test(type);
      if (request.body.length > 0 && !isReadable) return { status: 415 };
      return answer(player, request);
    });
  }

  /** Makes every token of a kind worthless, as a password change or a long time does. */
  revoke(kind: TokenKind): void {
    for (const [text, token] of this.#tokens) if (token.kind === kind) this.#tokens.delete(text);
  }

  /** Returns the tokens that are still valid. */
  tokens(kind: TokenKind): string[] {
    return [...this.#tokens].filter(([, token]) => token.kind === kind).map(([text]) => text);
  }

  /** Sends the browser back to the launcher, as the sign-in page does once it is filled in. */
  #authorize({ query }: StandInRequest): StandInAnswer {
    const redirectUri = query.get('redirect_uri') ?? '';
    const isRight =
      query.get('client_id') === this.clientId &&
      query.get('response_type') === 'code' &&
      query.get('scope') === 'XboxLive.signin offline_access' &&
      /^http:\/\/localhost:\d+\/relogin$/.test(redirectUri);
    if (!isRight) return { status: 400, body: 'The application is not known' };

    const back = new URL(redirectUri);
    if (this.atBrowser) {
      back.searchParams.set('code', this.#issue('code', this.atBrowser, redirectUri));
    } else {
      back.searchParams.set('error', 'access_denied');
      back.searchParams.set('error_description', 'The user has <b>denied</b> access');
    }
    back.searchParams.set('state', query.get('state') ?? '');
    return { status: 302, headers: { location: back.href } };
  }

  #giveMicrosoftToken({ body }: StandInRequest): StandInAnswer {
    const form = new URLSearchParams(body.toString());
    const kind = form.get('grant_type') === 'refresh_token' ? 'refresh' : 'code';
    const text = form.get(kind === 'refresh' ? 'refresh_token' : 'code') ?? '';
    const token = this.#tokens.get(text);
    const isRight =
      form.get('client_id') === this.clientId &&
      token?.kind === kind &&
      token.redirectUri === (form.get('redirect_uri') ?? undefined);
    if (!isRight) return { status: 400, body: { error: 'invalid_grant' } };
    // Codes and refresh tokens can be used only once.
    this.#tokens.delete(text);
    return {
      body: {
        token_type: 'bearer',
        access_token: this.#issue('microsoft', token.player),
        refresh_token: this.#issue('refresh', token.player),
        expires_in: this.lifetimes.microsoft,
      },
    };
  }

  #authenticateXboxUser({ body }: StandInRequest): StandInAnswer {
    const { Properties, RelyingParty, TokenType } = JSON.parse(body.toString());
    const player = this.#playerOf('microsoft', /^d=(.+)$/.exec(Properties.RpsTicket)?.[1]);
    const isRight =
      Properties.AuthMethod === 'RPS' &&
      Properties.SiteName === new URL(this.url).hostname &&
      RelyingParty.startsWith('http://') &&
      TokenType === 'JWT';
    if (!isRight) return { status: 400 };
    return player ? this.#xboxAnswer('xbox', player) : { status: 401 };
  }

  #authorizeXsts({ body }: StandInRequest): StandInAnswer {
    const { Properties, RelyingParty, TokenType } = JSON.parse(body.toString());
    const player = this.#playerOf('xbox', Properties.UserTokens[0]);
    const isRight =
      Properties.SandboxId === 'RETAIL' &&
      RelyingParty === `rp://${new URL(this.url).hostname}/` &&
      TokenType === 'JWT';
    if (!isRight) return { status: 400 };
    if (!player) return { status: 401 };
    if (player.xboxError === undefined) return this.#xboxAnswer('xsts', player);
    return { status: 401, body: { Identity: '0', XErr: player.xboxError, Message: '' } };
  }

  #logIn({ body }: StandInRequest): StandInAnswer {
    const { identityToken } = JSON.parse(body.toString());
    const [, userHash, token] = /^XBL3\.0 x=([^;]+);(.+)$/.exec(identityToken) ?? [];
    const player = this.#playerOf('xsts', token);
    if (!player || userHash !== userHashOf(player)) return { status: 401 };
    return {
      body: {
        username: randomUUID(),
        access_token: this.#issue('minecraft', player),
        token_type: 'Bearer',
        expires_in: this.lifetimes.minecraft,
      },
    };
  }

  #xboxAnswer(kind: 'xbox' | 'xsts', player: Player): StandInAnswer {
    const claims = { xui: [{ uhs: userHashOf(player) }] };
    return { body: { Token: this.#issue(kind, player), DisplayClaims: claims } };
  }

  #issue(kind: TokenKind, player: Player, redirectUri?: string): string {
    const text = `${kind}-token-${randomUUID()}`;
    this.#tokens.set(text, { kind, player, ...(redirectUri && { redirectUri }) });
    return text;
  }

  #playerOf(kind: TokenKind, text: string | undefined): Player | undefined {
    const token = this.#tokens.get(text ?? '');
    return token?.kind === kind ? token.player : undefined;
  }
}

/** Starts the services with a few players who know each other. The sign-in page signs in Alex. */
export async function startMicrosoft(): Promise<MicrosoftServices> {
  const services = await new MicrosoftServices().start();
  const { friends, wardrobe } = services;
  const [robin, steve] = [services.addPlayer('Robin'), services.addPlayer('Steve')];
  const alex = services.addPlayer('Alex');
  wardrobe.dress(robin, await drawSkin('#b3402a'));
  wardrobe.dress(alex, await drawSkin('#3f7d4a'));
  const capes = {
    Pine: await drawCape('#2c5e3f', '#d9c46a'),
    Dusk: await drawCape('#3b2f5c', '#d98a4b'),
  };
  alex.capes = Object.entries(capes).map(([alias, picture]) => ({
    id: alias.toLowerCase(),
    state: alias === 'Pine' ? 'ACTIVE' : 'INACTIVE',
    url: wardrobe.hang(picture),
    alias,
  }));
  friends.befriend(alex, robin);
  friends.of(robin).presence = { status: 'ONLINE' };
  friends.of(steve).asked.add(alex);
  return services;
}

function userHashOf({ uuid }: Player): string {
  return `hash${uuid.slice(0, 8)}`;
}
