import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import type { CancelTimer, Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Accounts');

const PASS_INTERVAL_MS = 1_800_000;
/** Tokens that stay valid for longer than this aren't refreshed yet. */
const AHEAD_OF_EXPIRY_MS = 300_000;
const MAX_COUNTED_FAILURES = 10;
const MAX_FAILURE_STEP_MS = 300_000;

interface RefreshedAccounts {
  refreshToken(accountId: string): Promise<AccountSummary>;
  getTokenExpiry(accountId: string): number | undefined;
}

/** Keeps the tokens of the active Microsoft account fresh while the launcher runs. */
export class PeriodicRefresh {
  readonly #accounts: RefreshedAccounts;
  readonly #clock: Clock;
  readonly #failures = new Map<string, { attempts: number; lastRetryTime: number }>();
  #followed: string | undefined;
  #timers: CancelTimer[] = [];

  constructor(accounts: RefreshedAccounts, clock: Clock) {
    this.#accounts = accounts;
    this.#clock = clock;
  }

  /** Switches to this account and checks its tokens at once. Without an id, none are refreshed. */
  follow(accountId: string | undefined): void {
    if (accountId === this.#followed) return;
    this.stop();
    this.#followed = accountId;
    if (!accountId) return;
    const pass = (): void => this.#pass(accountId);
    this.#timers = [this.#clock.after(0, pass), this.#clock.every(PASS_INTERVAL_MS, pass)];
  }

  stop(): void {
    for (const cancel of this.#timers) cancel();
    this.#timers = [];
    this.#followed = undefined;
  }

  forget(accountId: string): void {
    this.#failures.delete(accountId);
  }

  #pass(accountId: string): void {
    const expiry = this.#accounts.getTokenExpiry(accountId);
    if (expiry !== undefined && this.#clock.now() < expiry - AHEAD_OF_EXPIRY_MS) return;
    this.#accounts
      .refreshToken(accountId)
      .then(({ username }) => {
        log.info(`Refreshed Microsoft token for ${username}`);
        this.forget(accountId);
      })
      .catch((error: unknown) => this.#countFailure(accountId, error));
  }

  /**
   * Failures are only counted to keep the log short: the next pass tries again anyway. An account
   * that is refused stays signed in, and the player sees the error when launching the game. A
   * sign-out here would make the next account in the list active unnoticed.
   */
  #countFailure(accountId: string, error: unknown): void {
    const { attempts, lastRetryTime } = this.#failures.get(accountId) ?? {
      attempts: 0,
      lastRetryTime: 0,
    };
    const now = this.#clock.now();
    const step = Math.min(2 ** attempts * 1000, MAX_FAILURE_STEP_MS);
    if (attempts >= MAX_COUNTED_FAILURES || now - lastRetryTime < step) return;
    this.#failures.set(accountId, { attempts: attempts + 1, lastRetryTime: now });
    log.warn(
      `Token refresh failed for account ${accountId}. Retry ${attempts + 1}/10 scheduled.`,
      errorMessage(error),
    );
  }
}
