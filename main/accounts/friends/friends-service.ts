import type {
  FriendMutation,
  FriendsAttributes,
  FriendsList,
  PresenceList,
  PresenceStatus,
} from '../../../bridge/records/friends.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { FRIENDS_CACHE_DIR } from '../../core/paths.ts';
import { getAccountManager, type AccountManager } from '../signin/account-manager.ts';
import {
  readAttributes,
  readBlocklist,
  readFriendsList,
  readPresenceList,
  requestFriends,
  type FriendsReply,
  type FriendsRequest,
} from './friends-api.ts';
import { FriendsCache } from './friends-cache.ts';
import { Refusals } from './refusals.ts';

const log = createLogger('Accounts/Friends');

const COOLDOWN_MS = 10_000;

/** A preference that the service leaves out counts as switched on. */
const DEFAULT_FRIENDS_ATTRIBUTES: FriendsAttributes = {
  friends: 'ENABLED',
  acceptInvites: 'ENABLED',
};

interface Refresh {
  /** Ask the service although an answer is at hand. */
  force?: boolean;
}

/**
 * Friends, presence and privacy of the active Microsoft account. While no such account is active,
 * every answer is "FORBIDDEN". To spare the service, answers are kept for a while, and requests at
 * the same time become one.
 */
export class FriendsService {
  readonly #accounts: AccountManager;
  readonly #cache: FriendsCache;
  readonly #clock: Clock;
  readonly #known = new Map<string, KnownFriends>();

  constructor({
    accounts,
    cache,
    clock = systemClock,
  }: {
    accounts: AccountManager;
    cache: FriendsCache;
    clock?: Clock;
  }) {
    this.#accounts = accounts;
    this.#cache = cache;
    this.#clock = clock;
    accounts.onUpdate((active) => this.#keepOnly(active?.id));
    accounts.onLogout((accountId) => {
      this.#known.delete(accountId);
      cache.remove(accountId);
    });
  }

  async getFriends({ force = false }: Refresh = {}): Promise<ServiceResult<FriendsList>> {
    const known = this.#active();
    if (!known) return { code: 'FORBIDDEN' };
    if (!force && this.#clock.now() < known.friendsCooldownUntil) return fromCache(known.friends);
    return known.friendsFlight(async () => {
      const result = await this.#fetchFriends(known);
      const wait = Math.max(COOLDOWN_MS, result.retryAfterMs ?? 0);
      known.friendsCooldownUntil = this.#clock.now() + wait;
      return result;
    });
  }

  /** Returns the list as it is after the change. */
  async mutateFriend(mutation: FriendMutation): Promise<ServiceResult<FriendsList>> {
    const known = this.#active();
    if (!known) return { code: 'FORBIDDEN' };
    const reply = await this.#request(known, { method: 'PUT', path: '/friends', body: mutation });
    if (reply.failure) return reply.failure;
    known.friends = readFriendsList(reply.body);
    known.friendsEtag = null;
    known.friendsCooldownUntil = this.#clock.now() + COOLDOWN_MS;
    this.#keep(known, null);
    return fresh(known.friends);
  }

  /** Tells the friends what the player does, and returns what they do. */
  async postPresence(status: PresenceStatus): Promise<ServiceResult<PresenceList>> {
    const known = this.#active();
    if (!known) return { code: 'FORBIDDEN' };
    return known.presenceFlight(async () => {
      const reply = await this.#request(known, {
        method: 'POST',
        path: '/presence',
        body: { status },
        etag: known.presenceEtag,
      });
      if (reply.failure) return reply.failure;
      if (reply.isUnchanged) return fromCache(known.presence, reply.retryAfterMs);
      known.presence = readPresenceList(reply.body);
      known.presenceEtag = reply.etag ?? known.presenceEtag;
      return fresh(known.presence, reply.retryAfterMs);
    });
  }

  /** Returns the ids of the blocked profiles. */
  async getBlocklist({ force = false }: Refresh = {}): Promise<ServiceResult<string[]>> {
    const known = this.#active();
    if (!known) return { code: 'FORBIDDEN' };
    if (!force && this.#clock.now() < known.blocklistCooldownUntil) {
      return fromCache(known.blocklist);
    }
    return known.blocklistFlight(async () => {
      const reply = await this.#request(known, { method: 'GET', path: '/privacy/blocklist' });
      if (!reply.failure) known.blocklist = readBlocklist(reply.body);
      known.blocklistCooldownUntil = this.#clock.now() + COOLDOWN_MS;
      return reply.failure ?? fresh(known.blocklist);
    });
  }

  async getPlayerAttributes({ force = false }: Refresh = {}): Promise<
    ServiceResult<FriendsAttributes>
  > {
    const known = this.#active();
    if (!known) return { code: 'FORBIDDEN' };
    if (!force && known.attributes) return fromCache(known.attributes);
    return this.#fetchAttributes(known);
  }

  async setFriendsPreferences(
    changes: Partial<FriendsAttributes>,
  ): Promise<ServiceResult<FriendsAttributes>> {
    const known = this.#active();
    if (!known) return { code: 'FORBIDDEN' };
    // Changes wait for each other: each request also sends the preference that it doesn't change.
    return known.attributesInTurn(() => this.#changeAttributes(known, changes));
  }

  getCachedFriends(): FriendsList | null {
    return this.#active()?.friends ?? null;
  }

  getCachedPresence(): ServiceResult<PresenceList> {
    const known = this.#active();
    return known ? fromCache(known.presence) : { code: 'FORBIDDEN' };
  }

  /** Forgets all other accounts. If one becomes active again, its cache file is read. */
  #keepOnly(accountId: string | undefined): void {
    for (const id of this.#known.keys()) if (id !== accountId) this.#known.delete(id);
  }

  #active(): KnownFriends | undefined {
    const accountId = this.#accounts.getActiveMicrosoftAccount()?.id;
    if (!accountId) return undefined;
    const known =
      this.#known.get(accountId) ?? new KnownFriends(accountId, this.#cache, this.#clock);
    this.#known.set(accountId, known);
    return known;
  }

  async #request(
    { accountId, refusals }: KnownFriends,
    request: FriendsRequest,
  ): Promise<FriendsReply> {
    const { method, path } = request;
    // Only requests that the launcher sends by itself pause after a refusal, not the player's own.
    const comesByItself = method === 'GET' || path === '/presence';
    const failure =
      comesByItself && refusals.standing(path, this.#accounts.getAccessToken(accountId));
    if (failure) return { failure };
    const reply = await requestFriends(this.#accounts, accountId, request);
    if (comesByItself) {
      refusals.note(path, this.#accounts.getAccessToken(accountId), reply.failure);
    }
    return reply;
  }

  async #fetchFriends(known: KnownFriends): Promise<ServiceResult<FriendsList>> {
    const before = known.friends;
    const reply = await this.#request(known, {
      method: 'GET',
      path: '/friends',
      etag: known.friendsEtag,
    });
    if (reply.failure) return reply.failure;
    // If the player changed the list meanwhile, this answer may be older and would undo the change.
    const isOvertaken = known.friends !== before;
    if (reply.isUnchanged || isOvertaken) return fromCache(known.friends, reply.retryAfterMs);
    known.friends = readFriendsList(reply.body);
    known.friendsEtag = reply.etag ?? known.friendsEtag;
    this.#keep(known, reply.etag);
    return fresh(known.friends, reply.retryAfterMs);
  }

  #fetchAttributes(known: KnownFriends): Promise<ServiceResult<FriendsAttributes>> {
    return known.attributesFlight(async () => {
      const reply = await this.#request(known, { method: 'GET', path: '/player/attributes' });
      if (reply.failure) return reply.failure;
      known.attributes = { ...DEFAULT_FRIENDS_ATTRIBUTES, ...readAttributes(reply.body) };
      return fresh(known.attributes);
    });
  }

  async #changeAttributes(
    known: KnownFriends,
    { friends, acceptInvites }: Partial<FriendsAttributes>,
  ): Promise<ServiceResult<FriendsAttributes>> {
    // The service takes both preferences only together. If one is missing here, its current value
    // is read first, because the player may have changed it in the game. If that fails, nothing is
    // sent: a default value could switch on what the player has switched off.
    if (!(friends && acceptInvites)) {
      const read = await this.#fetchAttributes(known);
      if (read.code !== 'SUCCESS') return read;
    }
    const held = known.attributes ?? DEFAULT_FRIENDS_ATTRIBUTES;
    const sent = {
      friends: friends ?? held.friends,
      acceptInvites: acceptInvites ?? held.acceptInvites,
    };
    const reply = await this.#request(known, {
      method: 'POST',
      path: '/player/attributes',
      body: { friendsPreferences: sent },
    });
    if (reply.failure) return reply.failure;
    known.attributes = { ...sent, ...answeredAttributes(reply.body) };
    return fresh(known.attributes);
  }

  #keep(known: KnownFriends, etag: string | null): void {
    // An answer that arrives after the account was removed must not bring its file back.
    if (this.#known.get(known.accountId) !== known || !known.friends) return;
    this.#cache.write(known.accountId, { etag, data: known.friends });
  }
}

/** What is known about the friends of one account. Times are milliseconds since the epoch. */
class KnownFriends {
  readonly accountId: string;

  friends: FriendsList | undefined;
  friendsEtag: string | null;
  friendsCooldownUntil = 0;
  presence: PresenceList | undefined;
  presenceEtag: string | null = null;
  blocklist: string[] = [];
  blocklistCooldownUntil = 0;
  attributes: FriendsAttributes | undefined;

  readonly friendsFlight = singleFlight<ServiceResult<FriendsList>>();
  readonly presenceFlight = singleFlight<ServiceResult<PresenceList>>();
  readonly blocklistFlight = singleFlight<ServiceResult<string[]>>();
  readonly attributesFlight = singleFlight<ServiceResult<FriendsAttributes>>();
  readonly attributesInTurn = createLimiter(1);
  readonly refusals: Refusals;

  constructor(accountId: string, cache: FriendsCache, clock: Clock) {
    this.accountId = accountId;
    this.refusals = new Refusals(clock);
    const cached = cache.read(accountId);
    this.friends = cached?.data;
    this.friendsEtag = cached?.etag ?? null;
  }
}

function fresh<T>(data: T, retryAfterMs?: number): ServiceResult<T> {
  return { code: 'SUCCESS', data, ...(retryAfterMs !== undefined && { retryAfterMs }) };
}

function fromCache<T>(data: T | undefined, retryAfterMs?: number): ServiceResult<T> {
  return {
    code: 'SUCCESS',
    ...(data !== undefined && { data }),
    notModified: true,
    ...(retryAfterMs !== undefined && { retryAfterMs }),
  };
}

/** Empty when the answer can't be read: the change was made all the same. */
function answeredAttributes(body: string): Partial<FriendsAttributes> {
  try {
    return readAttributes(body);
  } catch (error) {
    log.debug('The answer to changed attributes was not readable:', errorMessage(error));
    return {};
  }
}

export const getFriendsService = service(
  () =>
    new FriendsService({
      accounts: getAccountManager(),
      cache: new FriendsCache(FRIENDS_CACHE_DIR),
    }),
);
