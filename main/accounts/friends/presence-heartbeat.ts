/*
 * Posts the player's online status to the friends service on a timer. The timer runs while a
 * Microsoft account is active and the friends list is on; account updates and outside callers have
 * this checked again through refreshFromState. A tick posts only if no wait is in force, if the
 * last post is a minute old or the heartbeat is marked dirty, and if no running game reports the
 * presence itself. The times and the dirty mark belong to one account id and start afresh when
 * that id changes.
 */
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { systemClock, type CancelTimer, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { getGames, getInstances } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import { getAccountManager, type AccountManager } from '../signin/account-manager.ts';
import { getFriendsService, type FriendsService } from './friends-service.ts';

const log = createLogger('Accounts/Presence');

/**
 * Shorter than the interval between posts, so that a dirty mark or the end of a game takes effect
 * within ten seconds instead of a minute.
 */
const PRESENCE_TICK_MS = 10_000;
const PRESENCE_POST_INTERVAL_MS = 60_000;
/** From this version on the game tells the friends itself what the player does. */
const PRESENCE_GATE_VERSION = '26.2';
/**
 * Counts only for snapshots of the gate version itself: 26.2-snapshot-7 reports the presence,
 * 26.2-snapshot-6 doesn't.
 */
const PRESENCE_GATE_SNAPSHOT = 7;

export interface PresenceHeartbeatOptions {
  accounts: Pick<AccountManager, 'getActiveMicrosoftAccount' | 'onUpdate'>;
  friends: Pick<FriendsService, 'postPresence'>;
  isFriendsListDisabled: () => boolean;
  runningVersions: () => Promise<string[]>;
  clock?: Clock;
}

/** Keeps the player shown as online to friends while the launcher runs. */
export class PresenceHeartbeat {
  readonly #options: PresenceHeartbeatOptions;
  readonly #clock: Clock;
  #stopTimer: CancelTimer | undefined;
  /**
   * The account that the times and the dirty mark belong to. A tick compares it after its awaits
   * to notice a switch.
   */
  #accountId: string | undefined;
  /** Milliseconds since the epoch, like the next field. */
  #lastPostAt = 0;
  /**
   * Zero means that no wait is in force. A dirty mark doesn't shorten this wait.
   */
  #nextAllowedPostAt = 0;
  /** Whether the next tick may post even if the last post was a moment ago. */
  #dirty = true;

  constructor(options: PresenceHeartbeatOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    options.accounts.onUpdate(() => this.refreshFromState());
  }

  /** Starts or stops the heartbeat, depending on the active account and the friends setting. */
  refreshFromState(): void {
    const accountId = this.#wantedAccountId();
    if (!accountId) return this.stop();
    // Updates also arrive while the account stays the same. Resetting then would drop a wait that
    // the service has asked for.
    if (accountId !== this.#accountId) {
      this.#accountId = accountId;
      this.#lastPostAt = 0;
      this.#nextAllowedPostAt = 0;
      this.#dirty = true;
    }
    this.#start();
  }

  /** Lets the next tick post, even if the last post was a moment ago. */
  markDirty(): void {
    this.#dirty = true;
  }

  stop(): void {
    if (!this.#stopTimer) return;
    log.debug('Stopping presence heartbeat');
    this.#stopTimer();
    this.#stopTimer = undefined;
    // While the heartbeat stays stopped, a tick that still awaits an answer finds another id here
    // and leaves the reset fields alone.
    this.#accountId = undefined;
    this.#lastPostAt = 0;
    this.#nextAllowedPostAt = 0;
    this.#dirty = true;
  }

  /**
   * One such game is enough. If the versions can't be read, the answer is false, so the launcher
   * goes on posting.
   */
  async anyRunningGameHandlesPresence(): Promise<boolean> {
    try {
      return (await this.#options.runningVersions()).some(gameHandlesPresence);
    } catch (error) {
      log.debug('Could not ask which games run:', errorMessage(error));
      return false;
    }
  }

  #wantedAccountId(): string | undefined {
    const { accounts, isFriendsListDisabled } = this.#options;
    return isFriendsListDisabled() ? undefined : accounts.getActiveMicrosoftAccount()?.id;
  }

  #start(): void {
    if (this.#stopTimer) return;
    log.debug('Starting presence heartbeat');
    const tick = (): void => {
      // Nobody awaits a tick, so its failure ends here. The times and the dirty mark are unchanged
      // then, and the next tick tries again.
      this.#tick().catch((error: unknown) =>
        log.debug('The presence answer was not readable:', errorMessage(error)),
      );
    };
    this.#stopTimer = this.#clock.every(PRESENCE_TICK_MS, tick);
    // Reports the player at once instead of after ten seconds. The timer must be stored by now,
    // because a tick that finds no account calls stop, which does nothing without one.
    tick();
  }

  async #tick(): Promise<void> {
    if (!this.#wantedAccountId()) return this.stop();
    const now = this.#clock.now();
    if (now < this.#nextAllowedPostAt) return;
    // After a post at 60 seconds, the ticks from 70 to 110 return here and the one at 120 goes on.
    // With a dirty mark, the one at 70 does.
    if (!this.#dirty && now - this.#lastPostAt < PRESENCE_POST_INTERVAL_MS) return;
    const accountId = this.#accountId;
    // Nothing is noted on this path, so a post that was due stays due and follows at the first
    // tick after the game has ended.
    if (await this.anyRunningGameHandlesPresence()) return;
    if (this.#accountId !== accountId) return;

    const { code, retryAfterMs } = await this.#options.friends.postPresence('ONLINE');
    // The answer says nothing about an account that became active meanwhile.
    if (this.#accountId !== accountId) return;
    if (code === 'SUCCESS') {
      this.#lastPostAt = this.#clock.now();
      this.#dirty = false;
      // With a retryAfterMs of 120000 the next post waits two minutes, even if the heartbeat is
      // marked dirty after 60 seconds.
      this.#nextAllowedPostAt = retryAfterMs ? this.#lastPostAt + retryAfterMs : 0;
    } else if (code !== 'CONNECTION_ISSUE') {
      // Other failures hold back dirty posts too, for a minute if the service names no time. A
      // connection issue sets no wait, so the next tick may try again.
      this.#nextAllowedPostAt = this.#clock.now() + (retryAfterMs ?? PRESENCE_POST_INTERVAL_MS);
    }
  }
}

export function gameHandlesPresence(version: string): boolean {
  const text = version.trim();
  if (!/^\d/.test(text)) return false;
  const [core = '', ...qualifier] = text.split('-');
  // Only the part before the first hyphen is compared. The qualifier matters just when that part
  // equals the gate version.
  const order = compareVersionStrings(core, PRESENCE_GATE_VERSION);
  if (order !== 0) return order > 0;
  const [, kind, number] = /^([a-z]+)-?(\d*)/i.exec(qualifier.join('-')) ?? [];
  // For 26.2 the kind is undefined and for 26.2-pre-1 it is "pre", so both count as new enough. A
  // snapshot without a number becomes 0 and doesn't.
  return kind?.toLowerCase() !== 'snapshot' || Number(number) >= PRESENCE_GATE_SNAPSHOT;
}

export const getPresenceHeartbeat = service(
  () =>
    new PresenceHeartbeat({
      accounts: getAccountManager(),
      friends: getFriendsService(),
      // Read at every call, so a changed setting counts from the next tick on.
      isFriendsListDisabled: () => appSettings.disableFriendsList,
      runningVersions: async () => {
        const running = getGames().getRunningInstances();
        const versions = await Promise.all(running.map((id) => getInstances().getGameVersion(id)));
        return versions.filter((version) => version !== null);
      },
    }),
);
