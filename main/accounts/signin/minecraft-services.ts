import type { AuthFailureReason } from '../../../bridge/records/accounts.ts';
import type { ServiceResultCode } from '../../../bridge/records/service-result.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { RequestOptions } from '../../base/network/net-fetch.ts';
import type { AccountManager } from './account-manager.ts';
import { AuthError } from './auth-error.ts';
import { requestService, type ServiceAnswer } from './service-request.ts';
import { bearer } from './token-chain.ts';

const log = createLogger('Accounts/Services');

export interface AccountRequest extends RequestOptions {
  url: string;
  /** Names the request in the log, such as "GET /friends". */
  label: string;
}

/** Why a request has no answer: no connection, no access token, or a failed token refresh. */
export type NoAnswer = Extract<
  ServiceResultCode,
  'SIGN_IN_NEEDED' | 'CONNECTION_ISSUE' | 'SERVICE_NOT_AVAILABLE' | 'TOO_MANY_REQUESTS' | 'ERROR'
>;

/** Failures of a token refresh that may pass. After any other one, only a new sign-in helps. */
const PASSING_TROUBLE: Partial<Record<AuthFailureReason, NoAnswer>> = {
  network: 'CONNECTION_ISSUE',
  service_unavailable: 'SERVICE_NOT_AVAILABLE',
  rate_limited: 'TOO_MANY_REQUESTS',
  // The launcher has no valid client id. A new sign-in wouldn't help, and the trouble may last for
  // weeks. So the code must be one after which `Refusals` pauses requests.
  not_configured: 'ERROR',
};

/**
 * Sends a request to the Minecraft services in the name of a Microsoft account. When its token
 * is refused, the account's tokens are refreshed and the request is sent once more.
 */
export async function requestAsAccount(
  accounts: Pick<AccountManager, 'getAccessToken' | 'refreshToken'>,
  accountId: string,
  request: AccountRequest,
): Promise<ServiceAnswer | NoAnswer> {
  const answer = await send(accounts.getAccessToken(accountId), request);
  if (typeof answer === 'string' || answer.status !== 401) return answer;
  try {
    await accounts.refreshToken(accountId);
  } catch (error) {
    log.warn(`Token refresh after 401 failed for ${accountId}:`, errorMessage(error));
    if (!(error instanceof AuthError)) return 'SERVICE_NOT_AVAILABLE';
    return PASSING_TROUBLE[error.reason] ?? 'SIGN_IN_NEEDED';
  }
  return send(accounts.getAccessToken(accountId), request);
}

/** Returns the code for a refusal. `ownCodes` holds the codes that differ between services. */
export function codeOfStatus(
  status: number,
  ownCodes: Partial<Record<number, ServiceResultCode>>,
): ServiceResultCode {
  if (status >= 500) return 'SERVICE_NOT_AVAILABLE';
  if (status === 429) return 'TOO_MANY_REQUESTS';
  if (status === 403) return 'FORBIDDEN';
  return ownCodes[status] ?? 'ERROR';
}

async function send(
  accessToken: string | null,
  { url, label, ...options }: AccountRequest,
): Promise<ServiceAnswer | NoAnswer> {
  if (!accessToken) return 'SIGN_IN_NEEDED';
  const headers = { Accept: 'application/json', ...bearer(accessToken), ...options.headers };
  try {
    return await requestService(url, { ...options, headers });
  } catch (error) {
    log.warn(`${label} network error:`, errorMessage(error));
    return 'CONNECTION_ISSUE';
  }
}
