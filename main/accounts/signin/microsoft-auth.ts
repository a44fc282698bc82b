import { isFresh } from '../../../bridge/is-fresh.ts';
import type { MinecraftProfile } from '../../../bridge/records/accounts.ts';
import { unlessAborted } from '../../base/abort.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { AuthError } from './auth-error.ts';
import { signInThroughBrowser, type AuthorizationCode } from './browser-sign-in.ts';
import { isProfileAnswer, toMinecraftProfile, type ProfileAnswer } from './minecraft-profile.ts';
import {
  isForeign,
  isSuccess,
  parseJson,
  REQUEST_TIMEOUT_MS,
  requestService,
} from './service-request.ts';
import { bearer, TokenChain, type MicrosoftToken, type MinecraftToken } from './token-chain.ts';

const log = createLogger('Accounts/Microsoft');

const LOGIN_REDIRECT_PORTS = [25585, 25586, 25587, 25588, 25589];
const PROFILE_CHECK_TIMEOUT_MS = 8000;
/** A player who takes longer has probably closed the sign-in page, and the launcher isn't told. */
const USUAL_LOGIN_MS = 300_000;

/** Times are milliseconds since the epoch. */
export interface AuthTokens {
  /** For the Minecraft services. */
  accessToken: string;
  /** For the Microsoft identity platform, which gives a new one with every refresh. */
  refreshToken: string;
  expiresAt: number;
  msaExpiresAt: number;
}

export interface SignedIn {
  tokens: AuthTokens;
  profile: MinecraftProfile;
}

export interface MicrosoftAuthOptions {
  /** The application registered with the Microsoft identity platform; empty when there is none. */
  clientId: string;
  openBrowser(url: string): Promise<void>;
  /** Called when no browser could be opened: the player can still open the address by hand. */
  onBrowserMissing?(url: string): void;
  clock?: Clock;
  redirectPorts?: readonly number[];
  requestTimeoutMs?: number;
  profileCheckTimeoutMs?: number;
}

/** Signs a player in to the game with a Microsoft account, and keeps the tokens fresh. */
export class MicrosoftAuth {
  readonly #options: Required<MicrosoftAuthOptions>;
  readonly #chain: TokenChain;
  #login: AbortController | undefined;
  #loginBeganAt = 0;

  constructor(options: MicrosoftAuthOptions) {
    this.#options = {
      onBrowserMissing: () => {},
      clock: systemClock,
      redirectPorts: LOGIN_REDIRECT_PORTS,
      requestTimeoutMs: REQUEST_TIMEOUT_MS,
      profileCheckTimeoutMs: PROFILE_CHECK_TIMEOUT_MS,
      ...options,
    };
    this.#chain = new TokenChain(this.#options.requestTimeoutMs);
  }

  /** Signs in through the player's browser. An earlier sign-in that still goes on is cancelled. */
  async login(): Promise<SignedIn> {
    const clientId = this.#requireClientId();
    this.cancel();
    const login = new AbortController();
    this.#login = login;
    this.#loginBeganAt = this.#options.clock.now();
    const { signal } = login;
    try {
      // A sign-in that was cancelled must sign nobody in, even if the services still answer it.
      return await unlessAborted(this.#signIn(clientId, signal), signal);
    } finally {
      if (this.#login === login) this.#login = undefined;
    }
  }

  /** Whether somebody is signing in. A sign-in that takes unusually long counts as given up. */
  get isSigningIn(): boolean {
    const { clock } = this.#options;
    return this.#login !== undefined && isFresh(this.#loginBeganAt, USUAL_LOGIN_MS, clock.now());
  }

  async #signIn(clientId: string, signal: AbortSignal): Promise<SignedIn> {
    const { code, redirectUri } = await this.#askBrowser(clientId, signal);
    const microsoft = await this.#chain.microsoftToken('Failed to exchange code', {
      client_id: clientId,
      code,
      grant_type: 'authorization_code',
      redirect_uri: redirectUri,
    });
    return this.#signedIn(microsoft, await this.#chain.minecraftToken(microsoft.access_token));
  }

  /**
   * Gets new tokens. `onRotated` receives the new refresh token at once, so that it is saved even
   * if a later request fails. The old refresh token may no longer work.
   */
  async refresh(
    refreshToken: string,
    onRotated: (refreshToken: string) => void = () => {},
  ): Promise<SignedIn> {
    const microsoft = await this.#chain.microsoftToken('Failed to refresh token', {
      client_id: this.#requireClientId(),
      refresh_token: refreshToken,
      grant_type: 'refresh_token',
    });
    onRotated(microsoft.refresh_token);
    return this.#signedIn(microsoft, await this.#chain.minecraftToken(microsoft.access_token));
  }

  /** Asks the game's services to whom a token belongs; "unknown" when they don't say. */
  async validateToken(accessToken: string): Promise<MinecraftProfile | 'invalid' | 'unknown'> {
    try {
      const answer = await requestService(
        endpointTable.MINECRAFT_PROFILE_URL,
        { headers: bearer(accessToken) },
        this.#options.profileCheckTimeoutMs,
      );
      if (isForeign(answer)) return 'unknown';
      if (answer.status === 401 || answer.status === 403) return 'invalid';
      const profile = isSuccess(answer) && parseJson(answer.body);
      return isProfileAnswer(profile) ? toMinecraftProfile(profile) : 'unknown';
    } catch (error) {
      log.debug('Could not check the session token:', errorMessage(error));
      return 'unknown';
    }
  }

  /** Cancels the current sign-in, whatever step it has reached. */
  cancel(): void {
    this.#login?.abort(new AuthError('Authentication cancelled', 'cancelled'));
  }

  #requireClientId(): string {
    const { clientId } = this.#options;
    if (clientId) return clientId;
    const message = 'This build has no Microsoft client id';
    log.error(`${message}: Microsoft accounts can't be used`);
    throw new AuthError(message, 'not_configured');
  }

  #askBrowser(clientId: string, signal: AbortSignal): Promise<AuthorizationCode> {
    const { openBrowser, onBrowserMissing, clock, redirectPorts } = this.#options;
    return signInThroughBrowser({
      authorizeUrl: endpointTable.MICROSOFT_AUTH_URL,
      clientId,
      ports: redirectPorts,
      openBrowser,
      onBrowserMissing,
      clock,
      signal,
    });
  }

  async #signedIn(microsoft: MicrosoftToken, minecraft: MinecraftToken): Promise<SignedIn> {
    const profile = await this.#findProfile(minecraft.access_token);
    const now = this.#options.clock.now();
    return {
      tokens: {
        accessToken: minecraft.access_token,
        refreshToken: microsoft.refresh_token,
        expiresAt: now + minecraft.expires_in * 1000,
        msaExpiresAt: now + microsoft.expires_in * 1000,
      },
      profile: toMinecraftProfile(profile),
    };
  }

  /**
   * Asks a second time if there is no profile. Some players with a subscription are said to get theirs
   * only after somebody has asked what the account owns.
   */
  async #findProfile(accessToken: string): Promise<ProfileAnswer> {
    const profile = await this.#chain.profile(accessToken);
    if (profile) return profile;
    const ownsGame = await this.#ownsGame(accessToken);
    const late = await this.#chain.profile(accessToken);
    if (late) return late;
    if (ownsGame) throw new AuthError('This account has no player name yet', 'no_name');
    const message =
      ownsGame === undefined
        ? 'No Minecraft profile found. The account may not own the game.'
        : 'This account does not own Minecraft Java Edition';
    throw new AuthError(message, 'no_game');
  }

  /** Returns undefined if the service fails. */
  async #ownsGame(accessToken: string): Promise<boolean | undefined> {
    try {
      return await this.#chain.ownsGame(accessToken);
    } catch (error) {
      log.debug('Could not ask who owns the game:', errorMessage(error));
      return undefined;
    }
  }
}
