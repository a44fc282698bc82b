import type { AccountSummary } from '../../../bridge/records/accounts.ts';

/**
 * An account with its tokens. It never leaves the account manager and its store; everyone else
 * gets summaries. All times are milliseconds since the epoch.
 */
export interface Account extends AccountSummary {
  /** For the Minecraft services. */
  accessToken?: string;
  /** For the Microsoft identity platform. */
  refreshToken?: string;
  /** When the Minecraft access token expires. */
  expiresAt?: number;
  /** When the Microsoft access token expires. */
  msaExpiresAt?: number;
  /** The last sign-in or token refresh. */
  lastRefreshAt?: number;
}

export function summaryOf({ id, type, username, uuid, profile }: Account): AccountSummary {
  return { id, type, username, uuid, ...(profile && { profile: structuredClone(profile) }) };
}
