import type {
  FriendEntry,
  FriendsAttributes,
  FriendsList,
  PresenceEntry,
  PresenceList,
} from '../../../bridge/records/friends.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { createLogger } from '../../base/log.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { normalizeUuid } from '../../core/player-uuid.ts';
import type { AccountManager } from '../signin/account-manager.ts';
import { codeOfStatus, requestAsAccount } from '../signin/minecraft-services.ts';
import type { ServiceAnswer } from '../signin/service-request.ts';

const log = createLogger('Accounts/Friends');

export interface FriendsRequest {
  method: 'GET' | 'POST' | 'PUT';
  path: '/friends' | '/presence' | '/privacy/blocklist' | '/player/attributes';
  body?: object;
  /** The state of the answer that is at hand; the service answers only a newer one. */
  etag?: string | null;
}

export type FriendsReply =
  | { failure: ServiceResult<never> }
  | {
      failure?: undefined;
      /** What is at hand is still right; there is no body. */
      isUnchanged: boolean;
      body: string;
      etag: string | null;
      retryAfterMs: number | undefined;
    };

/** Sends one request to the friends services; everything but an answer to use is a failure. */
export async function requestFriends(
  accounts: AccountManager,
  accountId: string,
  { method, path, body, etag }: FriendsRequest,
): Promise<FriendsReply> {
  const answer = await requestAsAccount(accounts, accountId, {
    label: `${method} ${path}`,
    url: endpointTable.MINECRAFT_SERVICES_BASE + path,
    method,
    headers: {
      ...(body && { 'Content-Type': 'application/json' }),
      ...(etag && { 'If-None-Match': etag }),
    },
    ...(body && { body: JSON.stringify(body) }),
  });
  if (typeof answer === 'string') return { failure: { code: answer } };
  const isUnchanged = answer.status === 304 && Boolean(etag);
  if (answer.status !== 200 && !isUnchanged) return { failure: refusal(answer) };
  const { headers, retryAfterMs } = answer;
  return { isUnchanged, body: answer.body, etag: headers.get('etag'), retryAfterMs };
}

export function readFriendsList(body: string): FriendsList {
  const answer = JSON.parse(body) as Partial<FriendsList> | null;
  return {
    friends: normalized<FriendEntry>(answer?.friends),
    incomingRequests: normalized<FriendEntry>(answer?.incomingRequests),
    outgoingRequests: normalized<FriendEntry>(answer?.outgoingRequests),
  };
}

export function readPresenceList(body: string): PresenceList {
  const answer = JSON.parse(body) as Partial<PresenceList> | null;
  return { presence: normalized<PresenceEntry>(answer?.presence) };
}

export function readBlocklist(body: string): string[] {
  const answer = JSON.parse(body) as { blockedProfiles?: string[] } | null;
  return (answer?.blockedProfiles ?? []).map(normalizeUuid);
}

/** Only the fields that the service named. */
export function readAttributes(body: string): Partial<FriendsAttributes> {
  const answer = JSON.parse(body) as { friendsPreferences?: Partial<FriendsAttributes> } | null;
  const { friends, acceptInvites } = answer?.friendsPreferences ?? {};
  return { ...(friends && { friends }), ...(acceptInvites && { acceptInvites }) };
}

function normalized<T extends { profileId: string }>(entries: T[] = []): T[] {
  return entries.map((entry) => ({ ...entry, profileId: normalizeUuid(entry.profileId) }));
}

function refusal({ status, retryAfterMs, body }: ServiceAnswer): ServiceResult<never> {
  const detailsStatus = status === 400 || status === 403 ? readDetailsStatus(body) : undefined;
  log.debug(`Friends API ${status}${detailsStatus ? ` (${detailsStatus})` : ''}`);
  return {
    code: codeOfStatus(status, { 400: 'UNKNOWN_PROFILE' }),
    ...(retryAfterMs !== undefined && { retryAfterMs }),
    ...(detailsStatus && { detailsStatus }),
  };
}

function readDetailsStatus(body: string): string | undefined {
  try {
    const answer = JSON.parse(body) as { details?: { status?: unknown } } | null;
    const status = answer?.details?.status;
    return typeof status === 'string' ? status : undefined;
  } catch {
    return undefined;
  }
}
