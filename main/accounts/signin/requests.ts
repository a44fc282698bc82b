import { API } from '../../../bridge/api.ts';
import type { AccountSummary, LoginResult } from '../../../bridge/records/accounts.ts';
import { serve } from '../../core/bridge.ts';
import { createLogger } from '../../core/log.ts';
import { areOfflineAccountsDisabled } from '../../core/settings.ts';
import type { AccountManager } from './account-manager.ts';
import { AuthError } from './auth-error.ts';

const log = createLogger('Accounts');

/** `checkSkin` looks, in the background, whether the player who is active now has a new skin. */
export function registerAuthRequests(
  accounts: AccountManager,
  checkSkin: (account: AccountSummary) => void,
): void {
  const checkActiveSkin = (): void => {
    const active = accounts.getActiveAccount();
    if (active) checkSkin(active);
  };

  serve(API.auth, {
    initialize() {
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
      return state;
    },

    async loginMicrosoft() {
      try {
        const account = await accounts.loginMicrosoft();
        checkActiveSkin();
        return { ok: true, account };
      } catch (error) {
        return loginFailure(error);
      }
    },

    cancelMicrosoftLogin: () => accounts.cancelMicrosoftLogin(),

    loginOffline(name) {
      if (areOfflineAccountsDisabled()) throw new Error('Offline accounts are unavailable');
      const account = accounts.loginOffline(name);
      checkActiveSkin();
      return account;
    },

    logout(accountId) {
      accounts.logout(accountId);
      checkActiveSkin();
    },

    switchAccount(accountId) {
      const account = accounts.switchAccount(accountId);
      if (account) checkActiveSkin();
      return account;
    },

    getAccounts: () => accounts.getAccounts(),
    getActiveAccount: () => accounts.getActiveAccount(),
    refreshToken: (accountId) => accounts.refreshToken(accountId),
    isTokenExpired: () => accounts.isTokenExpired(),
  });
}

function loginFailure(error: unknown): LoginResult {
  const { reason, code } = error instanceof AuthError ? error : new AuthError(String(error));
  if (reason === 'unknown') log.error('Microsoft login failed', error);
  else log.warn(`Microsoft login failed (${reason})`);
  return { ok: false, reason, ...(reason === 'account' && code !== undefined && { xErr: code }) };
}
