import { isFresh } from '../../../bridge/is-fresh.ts';
import type { FriendEntry, FriendMutation, FriendsList } from '../../../bridge/records/friends.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { featureToggleStore } from '../../base/features/feature-toggle-store.svelte.ts';
import { networkStatusStore } from '../../base/network/network-status-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { answerOf } from '../service-answer.ts';
import { authStore } from '../signin/auth-store.svelte.ts';
import { announce } from './announce.ts';
import { friendBlocklistStore } from './friend-blocklist-store.svelte.ts';
import { friendMutationError } from './friend-mutation-error.ts';
import { friendPrivacyStore } from './friend-privacy-store.svelte.ts';
import { presenceStore } from './presence-store.svelte.ts';

const FRIENDS_TICK_MS = 1000;
const FRIENDS_POLL_OPEN_MS = 60_000;
const FRIENDS_POLL_CLOSED_MS = 300_000;
/** Short, since no event tells when the service can be reached again. */
const FRIENDS_POLL_UNREACHED_MS = 15_000;
const FRIENDS_MANUAL_REFRESH_MS = 5000;

export type FriendsState =
  | 'loading'
  | 'success'
  /** The player takes no part in the friends list. */
  | 'disabled'
  | 'sign_in_needed'
  | 'temporary_unavailable'
  | 'connection_issue'
  | 'generic_error';

const EMPTY: FriendsList = { friends: [], incomingRequests: [], outgoingRequests: [] };

/** The polling for one account while it is active. Answers that arrive after that are dropped. */
interface Run {
  accountId: string;
  /** Milliseconds since the epoch; 0 makes the next tick fetch. */
  lastFetchAt: number;
  /** How long the service asked to wait after that fetch. */
  retryAfterMs?: number | undefined;
  isFetching: boolean;
  /** The first list has come: from now on, the player is told of changes. */
  hasSnapshot: boolean;
  end: () => void;
}

/**
 * The friends and friend requests of the active Microsoft account. Fetches them by itself, more
 * often while a friends panel is open, and tells the player what has changed.
 */
export class FriendsStore {
  #list = $state.raw(EMPTY);
  #state = $state<FriendsState>('loading');
  #run: Run | undefined;
  /** Friends panels on screen. */
  #openCount = 0;
  #lastManualRefreshAt = 0;
  #subscriptions: (() => void)[] = [];
  /** The players for whom a change is on its way to the service. */
  readonly #mutating = new Set<string>();

  /** These three lists leave out whom the player blocked. */
  readonly visibleFriends = $derived(withoutBlocked(this.#list.friends));
  readonly visibleIncoming = $derived(withoutBlocked(this.#list.incomingRequests));
  readonly visibleOutgoing = $derived(withoutBlocked(this.#list.outgoingRequests));

  get state(): FriendsState {
    return this.#state;
  }

  /** False for offline accounts, and while the launcher's settings disable the friends list. */
  get isAvailable(): boolean {
    return this.#accountId !== undefined;
  }

  init(): void {
    if (this.#subscriptions.length > 0) return;
    const follow = () => this.#followAccount();
    this.#subscriptions = [
      authStore.onChange(follow),
      featureToggleStore.onChange(follow),
      networkStatusStore.onReconnect(() => void this.#tick({ force: true })),
    ];
    follow();
  }

  cleanup(): void {
    this.#stop();
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#subscriptions = [];
  }

  /** A friends panel came on screen. */
  open(): void {
    if (++this.#openCount > 1) return;
    this.#tellPanelOpen(true);
    if (this.#run) this.#run.lastFetchAt = 0;
    void this.#tick();
  }

  close(): void {
    this.#openCount = Math.max(0, this.#openCount - 1);
    if (this.#openCount === 0) this.#tellPanelOpen(false);
  }

  /** Asks the service anew, unless the last refresh was only seconds ago. */
  async refresh(): Promise<void> {
    if (isFresh(this.#lastManualRefreshAt, FRIENDS_MANUAL_REFRESH_MS)) return;
    this.#lastManualRefreshAt = Date.now();
    if (this.#run) this.#run.lastFetchAt = 0;
    await this.#tick({ force: true });
  }

  /** Like the four methods below, returns whether the service agreed. If not, an alert says why. */
  async add(name: string): Promise<boolean> {
    const trimmed = name.trim();
    return trimmed !== '' && this.#mutate({ name: trimmed, updateType: 'ADD' });
  }

  accept(profileId: string): Promise<boolean> {
    return this.#mutate({ profileId, updateType: 'ADD' });
  }

  decline(profileId: string): Promise<boolean> {
    return this.#mutate({ profileId, updateType: 'REMOVE' });
  }

  revoke(profileId: string): Promise<boolean> {
    return this.#mutate({ profileId, updateType: 'REMOVE' });
  }

  remove(profileId: string): Promise<boolean> {
    return this.#mutate({ profileId, updateType: 'REMOVE' });
  }

  readonly nameOf = (profileId: string): string | undefined => {
    const { friends, incomingRequests, outgoingRequests } = this.#list;
    return [...friends, ...incomingRequests, ...outgoingRequests].find(
      (entry) => entry.profileId === profileId,
    )?.name;
  };

  get #accountId(): string | undefined {
    const account = authStore.activeAccount;
    if (featureToggleStore.disableFriendsList || account?.type !== 'microsoft') return undefined;
    return account.id;
  }

  get #interval(): number {
    if (this.#openCount === 0) return FRIENDS_POLL_CLOSED_MS;
    const isUnreached = this.#state === 'connection_issue';
    return isUnreached ? FRIENDS_POLL_UNREACHED_MS : FRIENDS_POLL_OPEN_MS;
  }

  #followAccount(): void {
    const accountId = this.#accountId;
    if (accountId === this.#run?.accountId) return;
    this.#stop();
    if (accountId !== undefined) this.#start(accountId);
  }

  #start(accountId: string): void {
    const unsubscribe = api.friends.onUpdated((list) => this.#applyPushed(list));
    const ticker = setInterval(() => void this.#tick(), FRIENDS_TICK_MS);
    const end = () => {
      unsubscribe();
      clearInterval(ticker);
    };
    this.#run = { accountId, lastFetchAt: 0, isFetching: false, hasSnapshot: false, end };
    void this.#paintCached(this.#run);
    // `#tick` waits for this answer: it says whether the player has a friends list at all.
    void friendPrivacyStore.load();
    void friendBlocklistStore.refresh();
  }

  #stop(): void {
    this.#run?.end();
    this.#run = undefined;
    this.#list = EMPTY;
    this.#state = 'loading';
    presenceStore.reset();
    friendBlocklistStore.reset();
    friendPrivacyStore.reset();
  }

  /** Shows the last known list until the service answers. */
  async #paintCached(run: Run): Promise<void> {
    let list: FriendsList | null;
    try {
      list = await api.friends.cached();
    } catch (error) {
      console.warn('The friends of last time are unknown:', error);
      return;
    }
    if (!list || this.#run !== run || run.hasSnapshot || this.#state === 'disabled') return;
    this.#list = { ...EMPTY, ...list };
    if (Object.values(this.#list).some((entries) => entries.length > 0)) this.#state = 'success';
  }

  async #tick({ force = false } = {}): Promise<void> {
    const run = this.#run;
    if (!run || run.isFetching || !friendPrivacyStore.loaded || friendPrivacyStore.busy) return;
    if (!friendPrivacyStore.participate) {
      this.#list = EMPTY;
      this.#state = 'disabled';
      run.hasSnapshot = false;
      // When the player takes part in the friends list again, the next tick fetches it.
      run.lastFetchAt = 0;
      return;
    }
    if (!force && isFresh(run.lastFetchAt, run.retryAfterMs ?? this.#interval)) return;
    run.isFetching = true;
    if (!friendPrivacyStore.isKnown) void friendPrivacyStore.load();
    void friendBlocklistStore.refresh({ force });
    const result = await answerOf(api.friends.list(force ? { force } : undefined));
    if (this.#run === run) {
      run.lastFetchAt = Date.now();
      run.retryAfterMs = undefined;
      this.#applyResult(run, result);
      if (result.code === 'SUCCESS') await presenceStore.refresh(this.nameOf);
    }
    run.isFetching = false;
  }

  #applyResult(
    run: Run,
    { code, data, notModified, retryAfterMs }: ServiceResult<FriendsList>,
  ): void {
    switch (code) {
      case 'SUCCESS':
        if (data) this.#applyList(run, data);
        // `notModified` means that `data` is the cached list. If none is cached, the state stays.
        if (data || !notModified) this.#state = 'success';
        break;
      case 'TOO_MANY_REQUESTS':
      case 'SERVICE_NOT_AVAILABLE':
      case 'FORBIDDEN':
        this.#state = 'temporary_unavailable';
        if (retryAfterMs) run.retryAfterMs = retryAfterMs;
        break;
      case 'SIGN_IN_NEEDED':
        this.#state = 'sign_in_needed';
        break;
      case 'CONNECTION_ISSUE':
        this.#state = 'connection_issue';
        break;
      default:
        this.#state = 'generic_error';
    }
  }

  #applyPushed(list: FriendsList): void {
    if (!this.#run) return;
    this.#applyList(this.#run, list);
    this.#state = 'success';
  }

  #applyList(run: Run, list: FriendsList): void {
    const before = this.#list;
    this.#list = { ...EMPTY, ...list };
    if (run.hasSnapshot) announceChanges(before, this.#list);
    run.hasSnapshot = true;
  }

  async #mutate(mutation: FriendMutation): Promise<boolean> {
    const run = this.#run;
    const who = 'name' in mutation ? mutation.name : mutation.profileId;
    // The second press of a double click would only be refused.
    if (this.#mutating.has(who)) return false;
    this.#mutating.add(who);
    const result = await answerOf(api.friends.mutate(mutation));
    this.#mutating.delete(who);
    if (result.code === 'SUCCESS') {
      if (run && this.#run === run) {
        if (result.data) this.#applyPushed(result.data);
        // Fetches again soon, to learn what a new friend is doing.
        run.lastFetchAt = 0;
      }
      return true;
    }
    showAlert({
      type: 'error',
      title: m.common_error(),
      message: friendMutationError(result),
      ...(result.code === 'SIGN_IN_NEEDED' && {
        action: { label: m.login_sign_in_again(), onClick: () => authStore.startAddingAccount() },
      }),
    });
    return false;
  }

  /** When a friends panel opens or closes, the back end sends the player's presence again. */
  #tellPanelOpen(isOpen: boolean): void {
    api.friends.setPanelOpen(isOpen).catch((error: unknown) => {
      console.warn('The back end does not know that friends are on screen:', error);
    });
  }
}

function withoutBlocked(entries: readonly FriendEntry[]): readonly FriendEntry[] {
  return entries.filter(({ profileId }) => !friendBlocklistStore.isBlocked(profileId));
}

/** Announces new and accepted friend requests, but not what the player did themselves. */
function announceChanges(before: FriendsList, after: FriendsList): void {
  const ids = (entries: readonly FriendEntry[]) => new Set(entries.map((entry) => entry.profileId));
  const friendsBefore = ids(before.friends);
  const incomingBefore = ids(before.incomingRequests);
  const outgoingBefore = ids(before.outgoingRequests);
  const friends = ids(after.friends);
  for (const { profileId, name } of after.incomingRequests) {
    if (incomingBefore.has(profileId) || friends.has(profileId)) continue;
    announce('user-plus', profileId, m.toast_new_request({ name }));
  }
  for (const { profileId, name } of after.friends) {
    if (friendsBefore.has(profileId) || !outgoingBefore.has(profileId)) continue;
    announce('check', profileId, m.toast_request_accepted({ name }));
  }
}

export const friendsStore = new FriendsStore();
