import type { AuthFailureReason } from '../../../bridge/records/accounts.ts';
import { errorMessage } from '../../base/errors.ts';
import type { RequestOptions } from '../../base/network/net-fetch.ts';
import { endpointTable, XBOX_RELYING_PARTY } from '../../core/endpoints.ts';
import { AuthError, xstsErrorMessage } from './auth-error.ts';
import { isProfileAnswer, type ProfileAnswer } from './minecraft-profile.ts';
import {
  isForeign,
  isSuccess,
  parseJson,
  requestService,
  type ServiceAnswer,
} from './service-request.ts';

/** The identity platform's errors for an application that it doesn't know or no longer accepts. */
const UNKNOWN_APPLICATION: unknown[] = ['invalid_client', 'unauthorized_client'];
/** The game's services say this while they don't approve of the application. */
const UNAPPROVED_APPLICATION = 'Invalid app registration';

/** The types below hold the fields that are read from the services' answers. Times are seconds. */

export interface MinecraftToken {
  access_token: string;
  expires_in: number;
}

export interface MicrosoftToken extends MinecraftToken {
  refresh_token: string;
}

/** Both Xbox Live and XSTS answer in this form. */
interface XboxToken {
  Token: string;
  DisplayClaims: { xui: [{ uhs: string }] };
}

interface Entitlements {
  items?: { name?: string }[];
}

/**
 * The services between a Microsoft sign-in and the game. Each gives the token that the next one
 * asks for. Every refusal and every missing answer is an `AuthError`.
 */
export class TokenChain {
  readonly #timeoutMs: number;

  constructor(timeoutMs: number) {
    this.#timeoutMs = timeoutMs;
  }

  async microsoftToken(label: string, form: Record<string, string>): Promise<MicrosoftToken> {
    const answer = await this.#request(label, endpointTable.MICROSOFT_TOKEN_URL, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams(form).toString(),
    });
    return read(label, answer, isMicrosoftToken);
  }

  async minecraftToken(microsoftToken: string): Promise<MinecraftToken> {
    const user = await this.#xboxToken(microsoftToken);
    const { Token, DisplayClaims } = await this.#xstsToken(user.Token);
    const identityToken = `XBL3.0 x=${DisplayClaims.xui[0].uhs};${Token}`;
    const label = 'Minecraft auth failed';
    const url = endpointTable.MINECRAFT_AUTH_URL;
    return read(label, await this.#request(label, url, postJson({ identityToken })), isToken);
  }

  /** False for players with a subscription: they can play without owning the game. */
  async ownsGame(accessToken: string): Promise<boolean> {
    const label = 'Failed to verify game ownership';
    const url = endpointTable.MINECRAFT_OWNERSHIP_URL;
    const answer = await this.#request(label, url, { headers: bearer(accessToken) });
    const { items = [] } = read(label, answer, isEntitlements);
    return items.some(({ name }) => name === 'game_minecraft' || name === 'product_minecraft');
  }

  /** Returns undefined for an account that has no profile. */
  async profile(accessToken: string): Promise<ProfileAnswer | undefined> {
    const label = 'Failed to get profile';
    const url = endpointTable.MINECRAFT_PROFILE_URL;
    const answer = await this.#request(label, url, { headers: bearer(accessToken) });
    return answer.status === 404 ? undefined : read(label, answer, isProfileAnswer);
  }

  async #xboxToken(microsoftToken: string): Promise<XboxToken> {
    const label = 'Xbox Live auth failed';
    const url = endpointTable.XBOX_AUTH_URL;
    const body = {
      Properties: {
        AuthMethod: 'RPS',
        SiteName: new URL(url).hostname,
        RpsTicket: `d=${microsoftToken}`,
      },
      RelyingParty: XBOX_RELYING_PARTY,
      TokenType: 'JWT',
    };
    return read(label, await this.#request(label, url, postJson(body)), isXboxToken);
  }

  async #xstsToken(userToken: string): Promise<XboxToken> {
    const label = 'XSTS auth failed';
    const body = {
      Properties: { SandboxId: 'RETAIL', UserTokens: [userToken] },
      RelyingParty: `rp://${new URL(endpointTable.MINECRAFT_AUTH_URL).hostname}/`,
      TokenType: 'JWT',
    };
    const answer = await this.#request(label, endpointTable.XSTS_AUTH_URL, postJson(body));
    const code = answer.status === 401 ? xboxErrorNumber(answer) : undefined;
    if (code === undefined) return read(label, answer, isXboxToken);
    throw new AuthError(xstsErrorMessage(code), 'account', { code, status: answer.status });
  }

  async #request(label: string, url: string, options: RequestOptions): Promise<ServiceAnswer> {
    let answer: ServiceAnswer;
    try {
      answer = await requestService(url, options, this.#timeoutMs);
    } catch (error) {
      throw new AuthError(`${label}: ${errorMessage(error)}`, 'network');
    }
    // Status 429 means "too many requests", even if a network filter sent it and not the service.
    if (answer.status !== 429 && isForeign(answer)) throw unusable(label, answer);
    return answer;
  }
}

export function bearer(accessToken: string): Record<string, string> {
  return { Authorization: `Bearer ${accessToken}` };
}

function postJson(body: object): RequestOptions {
  return {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body: JSON.stringify(body),
  };
}

/** Fails with the service's own words when it refused. */
function read<T>(
  label: string,
  answer: ServiceAnswer,
  isExpected: (value: unknown) => value is T,
): T {
  const { status, statusText, body } = answer;
  if (!isSuccess(answer)) {
    const words = body || `HTTP ${status} ${statusText}`;
    const isSessionOver = status === 400 && errorName(answer) === 'invalid_grant';
    const details = { status, ...(isSessionOver && { isSessionOver }) };
    throw new AuthError(`${label}: ${words}`, reasonOf(answer), details);
  }
  const value = parseJson(body);
  if (isExpected(value)) return value;
  throw unusable(label, answer);
}

/** The message doesn't quote the answer, which may hold a token: messages go to the log. */
function unusable(label: string, answer: ServiceAnswer): AuthError {
  const from = isForeign(answer) ? ', perhaps from a filter on the way' : '';
  const message = `${label}: unexpected answer (HTTP ${answer.status})${from}`;
  return new AuthError(message, 'service_unavailable');
}

function reasonOf(answer: ServiceAnswer): AuthFailureReason {
  const { status, body } = answer;
  if (UNKNOWN_APPLICATION.includes(errorName(answer))) return 'not_configured';
  if (body.includes(UNAPPROVED_APPLICATION)) return 'not_configured';
  if (status === 429) return 'rate_limited';
  // "Not found", "request timeout" and "gone" speak of the service, not of the player.
  return status >= 500 || [404, 408, 410].includes(status) ? 'service_unavailable' : 'unknown';
}

/** The identity platform's word for why it refuses, such as "invalid_grant". */
function errorName({ body }: ServiceAnswer): unknown {
  return (parseJson(body) as { error?: unknown } | null)?.error;
}

/** The number with which XSTS says why it refuses an account. */
function xboxErrorNumber({ body }: ServiceAnswer): number | undefined {
  const { XErr } = (parseJson(body) ?? {}) as { XErr?: unknown };
  return typeof XErr === 'number' ? XErr : undefined;
}

function isToken(value: unknown): value is MinecraftToken {
  const { access_token, expires_in } = (value ?? {}) as Partial<MinecraftToken>;
  return typeof access_token === 'string' && typeof expires_in === 'number';
}

function isMicrosoftToken(value: unknown): value is MicrosoftToken {
  return isToken(value) && typeof (value as MicrosoftToken).refresh_token === 'string';
}

function isXboxToken(value: unknown): value is XboxToken {
  const { Token, DisplayClaims } = (value ?? {}) as Partial<XboxToken>;
  return typeof Token === 'string' && typeof DisplayClaims?.xui?.[0]?.uhs === 'string';
}

function isEntitlements(value: unknown): value is Entitlements {
  const { items = [] } = (value ?? {}) as Entitlements;
  return Array.isArray(items) && items.every((item) => item !== null);
}
