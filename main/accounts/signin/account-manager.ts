import { randomUUID } from 'node:crypto';
import { isFresh } from '../../../bridge/is-fresh.ts';
import type {
  AccountSummary,
  AuthFailureReason,
  MinecraftProfile,
} from '../../../bridge/records/accounts.ts';
import { systemClock, within, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { replaceableService } from '../../base/service.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { buildSettings } from '../../core/build-settings.ts';
import { ACCOUNTS_FILE } from '../../core/paths.ts';
import { offlinePlayerUuid } from '../../core/player-uuid.ts';
import { provideSignIns } from '../../core/registry.ts';
import { getTokenCipher } from '../../core/token-cipher.ts';
import { getPlatform } from '../../platform/current.ts';
import { AccountStore, type AccountList } from './account-store.ts';
import { summaryOf, type Account } from './account.ts';
import { AuthError } from './auth-error.ts';
import { MicrosoftAuth, type SignedIn } from './microsoft-auth.ts';
import { PeriodicRefresh } from './periodic-refresh.ts';

const log = createLogger('Accounts');

/** A token counts as expired this long before it really expires. */
const EXPIRY_MARGIN_MS = 60_000;
const RECENT_REFRESH_MS = 300_000;
/** A game can start with a token that lasts this much longer, if new ones are late. */
const LONG_ENOUGH_TO_PLAY_MS = 6 * 3_600_000;
const LATE_AFTER_MS = 3000;
const OFFLINE_NAME_LENGTH = { least: 3, most: 16 };
/** Failures of a refresh that say nothing against the old token: the player can still play. */
const PASSING_TROUBLE: readonly AuthFailureReason[] = [
  'network',
  'service_unavailable',
  'rate_limited',
  'not_configured',
];

type ActiveAccountListener = (account: AccountSummary | null) => void;

/** Holds all accounts with their tokens, and knows which one is active. */
export class AccountManager {
  readonly #store: AccountStore;
  readonly #auth: MicrosoftAuth;
  readonly #clock: Clock;
  readonly #periodicRefresh: PeriodicRefresh;
  readonly #updateListeners = new Set<ActiveAccountListener>();
  readonly #logoutListeners = new Set<(accountId: string) => void>();
  readonly #refreshOnce = singleFlight<AccountSummary>();
  /** Refresh tokens that Microsoft refused for good, and why. They must not be sent again. */
  readonly #endedSessions = new Map<string, AuthError>();
  #accounts: Account[] = [];
  #activeId: string | null = null;
  #initialized = false;

  constructor({
    store,
    auth,
    clock = systemClock,
  }: {
    store: AccountStore;
    auth: MicrosoftAuth;
    clock?: Clock;
  }) {
    this.#store = store;
    this.#auth = auth;
    this.#clock = clock;
    this.#periodicRefresh = new PeriodicRefresh(this, clock);
  }

  get initialized(): boolean {
    return this.#initialized;
  }

  /** Reads the accounts from their file; a second call reads them again. */
  initialize(): void {
    this.#initialized = true;
    log.info(`cipher state: ${this.#store.describeCipher()}`);
    const { accounts, activeAccountId } = this.#store.load();
    this.#accounts = accounts;
    this.#activeId = activeAccountId;
    this.#periodicRefresh.stop();
    this.#tellListeners();
  }

  /** Players whose accounts are stored and can't be read now. */
  get sealedNames(): string[] {
    return this.#store.sealedNames;
  }

  /** Calls the listener with the active account after the accounts are read or changed. */
  onUpdate(listener: ActiveAccountListener): () => void {
    this.#updateListeners.add(listener);
    return () => this.#updateListeners.delete(listener);
  }

  onLogout(listener: (accountId: string) => void): () => void {
    this.#logoutListeners.add(listener);
    return () => this.#logoutListeners.delete(listener);
  }

  /** If the sign-in fails, the `AuthError` tells why. */
  async loginMicrosoft(): Promise<AccountSummary> {
    const signedIn = await this.#auth.login();
    const { uuid, username } = signedIn.profile;
    const known = this.#accounts.find(
      (account) => account.type === 'microsoft' && account.uuid === uuid,
    );
    return this.#add(known, {
      id: known?.id ?? randomUUID(),
      type: 'microsoft',
      username,
      uuid,
      ...this.#tokenFields(signedIn),
    });
  }

  get isSigningIn(): boolean {
    return this.#auth.isSigningIn;
  }

  cancelMicrosoftLogin(): void {
    this.#auth.cancel();
  }

  loginOffline(name: string): AccountSummary {
    const trimmed = typeof name === 'string' ? name.trim() : '';
    if (trimmed.length < OFFLINE_NAME_LENGTH.least) {
      throw new AuthError('Username must be at least 3 characters');
    }
    const username = trimmed.slice(0, OFFLINE_NAME_LENGTH.most);
    const known = this.#accounts.find(
      (account) =>
        account.type === 'offline' && account.username.toLowerCase() === username.toLowerCase(),
    );
    return this.#add(known, {
      id: known?.id ?? randomUUID(),
      type: 'offline',
      username,
      uuid: offlinePlayerUuid(username),
    });
  }

  logout(accountId: string | null = this.#activeId): void {
    if (!accountId) return;
    const accounts = this.#accounts.filter((account) => account.id !== accountId);
    const activeAccountId =
      this.#activeId === accountId ? (accounts[0]?.id ?? null) : this.#activeId;
    const remaining = { accounts, activeAccountId };
    this.#store.saveWithoutFormer(remaining);
    this.#periodicRefresh.forget(accountId);
    callAll(this.#logoutListeners, accountId);
    this.#takeOver(remaining);
  }

  switchAccount(accountId: string): AccountSummary | null {
    const account = this.#find(accountId);
    if (!account) return null;
    this.#change({ accounts: this.#accounts, activeAccountId: accountId });
    return summaryOf(account);
  }

  /**
   * Gets new tokens for a Microsoft account. Calls at the same time share one refresh; without
   * `force`, tokens that were refreshed a moment ago are good enough.
   */
  async refreshToken(
    accountId: string,
    { force = false }: { force?: boolean } = {},
  ): Promise<AccountSummary> {
    const account = this.#find(accountId);
    if (!account) throw new AuthError('Account not found');
    const { type, refreshToken, lastRefreshAt } = account;
    if (type !== 'microsoft' || !refreshToken) {
      throw new AuthError('Cannot refresh non-Microsoft account');
    }
    const isRecent = isFresh(lastRefreshAt ?? 0, RECENT_REFRESH_MS, this.#clock.now());
    if (!force && isRecent && !this.isTokenExpired(accountId)) return summaryOf(account);

    return this.#refreshOnce(() => this.#performRefresh(accountId, refreshToken), accountId);
  }

  /**
   * Before a launch: makes sure, as far as it can, that the account's token will be accepted. New
   * tokens that are late arrive while the game runs.
   */
  async ensureValidToken(accountId: string): Promise<void> {
    const account = this.#find(accountId);
    if (account?.type !== 'microsoft') return;
    const { accessToken, username } = account;
    if (accessToken && !this.isTokenExpired(accountId)) {
      const owner = await this.#auth.validateToken(accessToken);
      if (typeof owner === 'object') this.#takeName(accountId, owner);
      if (owner !== 'invalid') return;
      log.warn(
        `Mojang rejected the session token for ${username} before it expired, re-authenticating`,
      );
      // If no new token comes now, the next launch must wait for one, too.
      account.expiresAt = 0;
    }
    const { expiresAt = 0 } = account;
    const canStart = accessToken && expiresAt - this.#clock.now() >= LONG_ENOUGH_TO_PLAY_MS;
    const renewal = this.#renewTokens(account);
    await (canStart ? within(LATE_AFTER_MS, renewal, this.#clock) : renewal);
  }

  getAccounts(): AccountSummary[] {
    return this.#accounts.map(summaryOf);
  }

  getActiveAccount(): AccountSummary | null {
    const account = this.#find(this.#activeId);
    return account ? summaryOf(account) : null;
  }

  /** Null while an offline account is active: it can't have friends or change its skin. */
  getActiveMicrosoftAccount(): AccountSummary | null {
    const account = this.getActiveAccount();
    return account?.type === 'microsoft' ? account : null;
  }

  /** Without an id, this means the active account, as in the next methods. */
  getAccessToken(accountId: string | null = this.#activeId): string | null {
    return this.#find(accountId)?.accessToken ?? null;
  }

  getRefreshToken(accountId: string | null = this.#activeId): string | null {
    return this.#find(accountId)?.refreshToken ?? null;
  }

  isTokenExpired(accountId: string | null = this.#activeId): boolean {
    const expiry = this.getTokenExpiry(accountId);
    return expiry === undefined || this.#clock.now() >= expiry - EXPIRY_MARGIN_MS;
  }

  /** When the first of the account's tokens expires, in milliseconds since the epoch. */
  getTokenExpiry(accountId: string | null = this.#activeId): number | undefined {
    const account = this.#find(accountId);
    const times = [account?.expiresAt, account?.msaExpiresAt].filter(
      (time) => typeof time === 'number',
    );
    return times.length > 0 ? Math.min(...times) : undefined;
  }

  #find(accountId: string | null): Account | undefined {
    return this.#accounts.find((account) => account.id === accountId);
  }

  /** Puts an account in the place of the known one, or at the end, and makes it active. */
  #add(known: Account | undefined, account: Account): AccountSummary {
    const accounts = known
      ? this.#accounts.map((each) => (each === known ? account : each))
      : [...this.#accounts, account];
    this.#change({ accounts, activeAccountId: account.id });
    return summaryOf(account);
  }

  /** Fails only if nobody can play with the token at hand. */
  async #renewTokens({ id, accessToken, username }: Account): Promise<void> {
    try {
      await this.refreshToken(id, { force: true });
    } catch (error) {
      // Logged here, since a launch that has gone on no longer hears of it.
      log.warn(`No new token for ${username}:`, errorMessage(error));
      const mayPass = error instanceof AuthError && PASSING_TROUBLE.includes(error.reason);
      // Even with the old token the game can be played alone, and often with others too.
      if (!mayPass || !accessToken) throw error;
    }
  }

  async #performRefresh(accountId: string, refreshToken: string): Promise<AccountSummary> {
    const ended = this.#endedSessions.get(refreshToken);
    if (ended) throw ended;
    // If the account has another token by now, the player has signed in anew: this refresh is outdated.
    let held = refreshToken;
    const overtaken = (): Account | undefined => {
      const account = this.#find(accountId);
      return account?.refreshToken === held ? undefined : account;
    };
    let signedIn: SignedIn;
    try {
      signedIn = await this.#auth.refresh(refreshToken, (rotated) => {
        if (overtaken()) return;
        this.#keepRefreshToken(accountId, rotated);
        held = rotated;
      });
    } catch (error) {
      if (error instanceof AuthError && error.isSessionOver) {
        this.#endedSessions.set(refreshToken, error);
      }
      const newer = overtaken();
      if (newer) return summaryOf(newer);
      throw error;
    }
    const account = this.#find(accountId);
    if (!account) throw new AuthError('Account not found');
    if (overtaken()) return summaryOf(account);

    const { username } = signedIn.profile;
    Object.assign(account, this.#tokenFields(signedIn), { username });
    try {
      this.#save();
    } catch (error) {
      // The token is good for this run all the same, and the next change of the accounts saves it too.
      log.error(
        `Failed to persist rotated refresh token for ${username}, account will require re-login on next restart`,
        errorMessage(error),
      );
    }
    this.#tellChange();
    return summaryOf(account);
  }

  /** Updates the account's name: the player may have changed it since the last refresh. */
  #takeName(accountId: string, profile: MinecraftProfile): void {
    const account = this.#find(accountId);
    const { username } = profile;
    if (!account || account.username === username) return;
    Object.assign(account, { username, profile });
    try {
      this.#save();
    } catch (error) {
      // The next launch finds out the new name again.
      log.warn(`Failed to save the new name of ${username}:`, errorMessage(error));
    }
    this.#tellChange();
  }

  /** Saves the new refresh token at once, because the rest of the refresh may still fail. */
  #keepRefreshToken(accountId: string, refreshToken: string): void {
    const account = this.#find(accountId);
    if (!account) return;
    account.refreshToken = refreshToken;
    try {
      this.#save();
    } catch (error) {
      // The save at the end of the refresh tries again.
      log.warn('Failed to save a new refresh token:', errorMessage(error));
    }
  }

  #tokenFields({ tokens, profile }: SignedIn): Partial<Account> {
    return { ...tokens, lastRefreshAt: this.#clock.now(), profile };
  }

  /** Saves first: if that fails, nothing changes. */
  #change(next: AccountList): void {
    this.#store.save(next);
    this.#takeOver(next);
  }

  #takeOver({ accounts, activeAccountId }: AccountList): void {
    this.#accounts = accounts;
    this.#activeId = activeAccountId;
    this.#tellChange();
  }

  #save(): void {
    this.#store.save({ accounts: this.#accounts, activeAccountId: this.#activeId });
  }

  #tellChange(): void {
    this.#tellListeners();
    broadcastToWindows('auth:state-changed', {
      accounts: this.getAccounts(),
      activeAccount: this.getActiveAccount(),
    });
  }

  #tellListeners(): void {
    this.#periodicRefresh.follow(this.getActiveMicrosoftAccount()?.id);
    callAll(this.#updateListeners, this.getActiveAccount());
  }
}

/** A listener that fails must not keep the others from hearing of a change. */
function callAll<T>(listeners: Iterable<(value: T) => void>, value: T): void {
  for (const listener of listeners) {
    try {
      listener(value);
    } catch (error) {
      log.debug('An account listener failed:', errorMessage(error));
    }
  }
}

/** Only tests register another one. */
export const [getAccountManager, registerAccountManager] = replaceableService(
  () =>
    new AccountManager({
      store: new AccountStore(ACCOUNTS_FILE, getTokenCipher()),
      auth: new MicrosoftAuth({
        clientId: buildSettings.microsoftClientId,
        openBrowser: (url) => getPlatform().shell.openExternal(url),
        onBrowserMissing: (address) => broadcastToWindows('auth:browser-missing', { address }),
      }),
    }),
);
provideSignIns(getAccountManager);
