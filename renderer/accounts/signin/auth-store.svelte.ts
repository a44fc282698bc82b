import type { AccountSummary, AuthState } from '../../../bridge/records/accounts.ts';
import { api } from '../../shell/api.ts';

/** The accounts, as the back end reports them. */
class AuthStore {
  #isInitialized = $state(false);
  #isAddingAccount = $state(false);
  #state = $state.raw<AuthState>({ accounts: [], activeAccount: null });
  #isFollowing = false;

  get isInitialized(): boolean {
    return this.#isInitialized;
  }

  /** The login screen is shown to add a further account. */
  get isAddingAccount(): boolean {
    return this.#isAddingAccount;
  }

  get accounts(): readonly AccountSummary[] {
    return this.#state.accounts;
  }

  get activeAccount(): AccountSummary | null {
    return this.#state.activeAccount;
  }

  async initialize(): Promise<void> {
    if (!this.#isFollowing) api.auth.onStateChange((state) => (this.#state = state));
    this.#isFollowing = true;
    try {
      this.#state = await api.auth.initialize();
    } catch (error) {
      console.error('The accounts are unknown:', error);
    }
    this.#isInitialized = true;
  }

  startAddingAccount(): void {
    this.#isAddingAccount = true;
  }

  cancelAddingAccount(): void {
    this.#isAddingAccount = false;
  }

  /** The active account when none is named. */
  async logout(accountId?: string): Promise<void> {
    await api.auth.logout(accountId);
  }

  async switchAccount(accountId: string): Promise<AccountSummary | null> {
    return api.auth.switchAccount(accountId);
  }
}

export const authStore = new AuthStore();
