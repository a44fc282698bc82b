/*
 * Connects the `API.auth` requests to the `AccountManager` it is given. Nearly all handlers pass
 * on the manager's result or failure as it is. Only the Microsoft sign-in turns a failure into a
 * normal answer: `loginFailure` takes the reason from an `AuthError`, and `unexpected` first wraps
 * any other error in one.
 */
import { API } from '../../../bridge/api.ts';
import type { LoginResult } from '../../../bridge/records/accounts.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { serve } from '../../core/bridge.ts';
import { areOfflineAccountsDisabled } from '../../core/settings.ts';
import type { AccountManager } from './account-manager.ts';
import { AuthError } from './auth-error.ts';

const log = createLogger('Accounts');

export function registerAuthRequests(accounts: AccountManager): void {
  serve(API.auth, {
    initialize() {
      // A repeated request skips this step and only reads the current state.
      if (!accounts.initialized) {
        log.debug('Initializing account manager');
        accounts.initialize();
      }
      const state = {
        accounts: accounts.getAccounts(),
        activeAccount: accounts.getActiveAccount(),
      };
      log.info(
        `Account manager initialized: ${state.accounts.length} account(s), active: ${state.activeAccount?.username ?? 'none'}`,
      );
      // The field is left out when there are no such names, so a receiver must treat a missing
      // `sealedNames` as none.
      const { sealedNames } = accounts;
      return sealedNames.length > 0 ? { ...state, sealedNames } : state;
    },

    async loginMicrosoft() {
      try {
        return { ok: true, account: await accounts.loginMicrosoft() };
      } catch (error) {
        return loginFailure(error);
      }
    },

    cancelMicrosoftLogin: () => accounts.cancelMicrosoftLogin(),

    loginOffline(name) {
      // Checked at each request, before the manager is asked. Unlike a failed Microsoft sign-in,
      // this rejects the request.
      if (areOfflineAccountsDisabled()) throw new Error('Offline accounts are unavailable');
      return accounts.loginOffline(name);
    },

    logout: (accountId) => accounts.logout(accountId),
    switchAccount: (accountId) => accounts.switchAccount(accountId),
    getAccounts: () => accounts.getAccounts(),
    getActiveAccount: () => accounts.getActiveAccount(),
    refreshToken: (accountId) => accounts.refreshToken(accountId),
    isTokenExpired: () => accounts.isTokenExpired(),
  });
}

function loginFailure(error: unknown): LoginResult {
  const { reason, code } = error instanceof AuthError ? error : unexpected(error);
  if (reason === 'unknown') log.error('Microsoft login failed', error);
  else log.warn(`Microsoft login failed (${reason}):`, errorMessage(error));
  // `xErr` goes out only with the reason "account". For example, an XSTS answer of 401 with a
  // numeric `XErr` arrives here as that reason and `code`.
  return { ok: false, reason, ...(reason === 'account' && code !== undefined && { xErr: code }) };
}

/** The services' failures are all `AuthError`s: only writing accounts.json gives a system's code. */
function unexpected(error: unknown): AuthError {
  // A full disk (ENOSPC) gives "not_saved", while a `TypeError` without a code gives "unknown" and
  // is logged as an error.
  return new AuthError(String(error), errorCode(error) ? 'not_saved' : 'unknown');
}
