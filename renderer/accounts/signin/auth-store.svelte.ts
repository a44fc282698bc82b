import type {
  AccountSummary,
  AccountType,
  AuthState,
  LoginResult,
} from '../../../bridge/records/accounts.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { LONG_TOAST_DURATION_MS, toastFailure } from '../../base/toasts/toast-store.svelte.ts';
import { trackEvent } from '../../base/track-event.ts';
import { m } from '../../messages/messages.ts';
import { normalizeLoginResult, requestErrorMessage } from './login-error-texts.ts';

/**
 * The accounts, as the back end last reported them. It reports each change with an event, before it
 * answers the request that made the change. Requests never fail for their caller: `error` says what
 * went wrong.
 */
export class AuthStore {
  #isInitialized = $state(false);
  #isLoading = $state(false);
  #isAddingAccount = $state(false);
  #error = $state<string | null>(null);
  #signInAddress = $state<string>();
  #state = $state.raw<AuthState>({ accounts: [], activeAccount: null });
  /** The number of the last request. Earlier requests that end late change nothing on screen. */
  #lastRequest = 0;
  #subscriptions: (() => void)[] = [];
  readonly #listeners = new Set<() => void>();

  /** True also if the accounts could not be read. */
  get isInitialized(): boolean {
    return this.#isInitialized;
  }

  /** The back end works on a request of this store. */
  get isLoading(): boolean {
    return this.#isLoading;
  }

  /** The login screen is shown over the program to add a further account. */
  get isAddingAccount(): boolean {
    return this.#isAddingAccount;
  }

  /** The last failure, in words for the user. */
  get error(): string | null {
    return this.#error;
  }

  /** The address to open by hand if no browser opened by itself. */
  get signInAddress(): string | undefined {
    return this.#signInAddress;
  }

  get accounts(): readonly AccountSummary[] {
    return this.#state.accounts;
  }

  /** The account that the user plays with. */
  get activeAccount(): AccountSummary | null {
    return this.#state.activeAccount;
  }

  async initialize(): Promise<void> {
    // Subscribes first, so that no change just after the answer is missed.
    if (this.#subscriptions.length === 0) this.#subscribe();
    const state = await this.#request(() => api.auth.initialize(), 'Failed to initialize');
    this.#isInitialized = true;
    this.#takeOver(state ?? this.#state);
    if (state?.sealedNames) this.#tellSealed(state.sealedNames.join(', '));
  }

  /** Returns once the user has finished in the browser: undefined if that failed or was cancelled. */
  async loginMicrosoft(): Promise<AccountSummary | undefined> {
    const request = this.#begin();
    const result = await api.auth.loginMicrosoft().catch((error: unknown): LoginResult => {
      console.error('The Microsoft login was not answered:', error);
      return { ok: false, reason: 'unknown' };
    });
    if (!this.#end(request)) return undefined;
    const { account, error = null } = normalizeLoginResult(result);
    this.#error = error;
    if (account) this.#loggedIn('microsoft');
    return account;
  }

  /** Ends the login at once: a late answer to it is ignored. */
  async cancelMicrosoftLogin(): Promise<void> {
    this.#end(this.#begin());
    await api.auth.cancelMicrosoftLogin().catch((error: unknown) => {
      console.warn('The Microsoft login waits on until its time is up:', error);
    });
  }

  async loginOffline(username: string): Promise<AccountSummary | undefined> {
    const account = await this.#request(
      () => api.auth.loginOffline(username),
      'Offline login failed',
    );
    if (account) this.#loggedIn('offline');
    return account;
  }

  startAddingAccount(): void {
    this.#isAddingAccount = true;
    this.#error = null;
  }

  cancelAddingAccount(): void {
    this.#isAddingAccount = false;
    this.#error = null;
  }

  /** Without an id, this means the active account. */
  async logout(accountId?: string): Promise<void> {
    await this.#change(() => api.auth.logout(accountId), 'Logout failed');
  }

  async switchAccount(accountId: string): Promise<AccountSummary | undefined> {
    const account = await this.#change(
      () => api.auth.switchAccount(accountId),
      'Failed to switch account',
    );
    return account ?? undefined;
  }

  clearError(): void {
    this.#error = null;
  }

  /** Calls back when accounts load or change. Returns the function that stops listening. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  cleanup(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#subscriptions = [];
  }

  #subscribe(): void {
    this.#subscriptions = [
      api.auth.onStateChange((state) => this.#takeOver(state)),
      api.auth.onBrowserMissing(({ address }) => {
        if (this.#isLoading) this.#signInAddress = address;
      }),
    ];
  }

  /** Like `#request`, but also says who plays on after a failure: no screen shows `error` here. */
  async #change<Answer>(
    ask: () => Promise<Answer>,
    fallbackText: string,
  ): Promise<Answer | undefined> {
    const answer = await this.#request(ask, fallbackText);
    if (this.#error && this.activeAccount) {
      showAlert({
        type: 'error',
        title: m.profile_still_signed_in({ name: this.activeAccount.username }),
        message: this.#error,
      });
    }
    return answer;
  }

  async #request<Answer>(
    ask: () => Promise<Answer>,
    fallbackText: string,
  ): Promise<Answer | undefined> {
    const request = this.#begin();
    try {
      const answer = await ask();
      return this.#end(request) ? answer : undefined;
    } catch (error) {
      console.error(`${fallbackText}:`, error);
      if (this.#end(request)) this.#error = requestErrorMessage(error) || fallbackText;
      return undefined;
    }
  }

  #begin(): number {
    this.#isLoading = true;
    this.#error = null;
    this.#signInAddress = undefined;
    return ++this.#lastRequest;
  }

  /** Returns whether the request is still the one that the user waits for. */
  #end(request: number): boolean {
    if (request !== this.#lastRequest) return false;
    this.#isLoading = false;
    return true;
  }

  #tellSealed(names: string): void {
    const text = m.login_error_keyring();
    // While an account is active, the login screen isn't open to show `error`.
    if (this.activeAccount) {
      toastFailure(names, text, LONG_TOAST_DURATION_MS);
    } else {
      this.#error = `${names}: ${text}`;
    }
  }

  #loggedIn(method: AccountType): void {
    this.#isAddingAccount = false;
    trackEvent('login', { method });
  }

  #takeOver(state: AuthState): void {
    this.#state = state;
    for (const listener of this.#listeners) listener();
  }
}

export const authStore = new AuthStore();
