/*
 * Turns the active account into one the game can start with. The token of a Microsoft account is
 * renewed first, and only then are the account and its token read from the manager, so the result
 * holds what the renewal left behind. A missing account or a failed renewal ends the launch with
 * ACCOUNT_NOT_FOUND.
 */
import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { GameRunnerError } from './launch-error.ts';

const log = createLogger('Game/Launch');

export interface LaunchAccount extends AccountSummary {
  /** Absent for an offline account. */
  accessToken?: string | undefined;
}

/** Returns the active account. Renews its access token first if needed. */
export async function prepareAccount(): Promise<LaunchAccount> {
  const accounts = getAccountManager();
  const active = accounts.getActiveAccount();
  if (!active) {
    throw new GameRunnerError('ACCOUNT_NOT_FOUND', 'No active account found. Please log in first.');
  }
  log.info(`Using account: ${active.username}`);
  // Accounts of other types skip the renewal, so they need no connection here.
  if (active.type === 'microsoft') {
    try {
      await accounts.ensureValidToken(active.id);
    } catch (error) {
      log.error('Failed to refresh the session:', errorMessage(error));
      throw signInAgain();
    }
  }
  // The player may have signed out meanwhile.
  const account = accounts.getAccounts().find(({ id }) => id === active.id);
  if (!account) throw signInAgain();
  // The manager's null for a missing token becomes undefined, as the type wants.
  return { ...account, accessToken: accounts.getAccessToken(account.id) ?? undefined };
}

function signInAgain(): GameRunnerError {
  return new GameRunnerError('ACCOUNT_NOT_FOUND', 'Authentication failed. Please log in again.');
}
