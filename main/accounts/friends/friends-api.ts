import type {
  FriendEntry,
  FriendsAttributes,
  FriendsList,
  PresenceEntry,
  PresenceList,
} from '../../../bridge/records/friends.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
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
  /** The tag of the answer that the caller already has: the service then sends only a newer one. */
  etag?: string | null;
}

export type FriendsReply =
  | { failure: ServiceResult<never> }
  | {
      failure?: undefined;
      /** If true, the answer that the caller already has is still right, and `body` is empty. */
      isUnchanged: boolean;
      body: string;
      etag: string | null;
      retryAfterMs: number | undefined;
    };

/** Sends one request to the friends services. Anything but a usable answer is a failure. */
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

/*
 * The format of these services' answers may still change, so the functions below leave out entries
 * that they can't understand.
 */

export function readFriendsList(body: string): FriendsList {
  const { friends, incomingRequests, outgoingRequests } = parseObject(body);
  return {
    friends: readFriends(friends),
    incomingRequests: readFriends(incomingRequests),
    outgoingRequests: readFriends(outgoingRequests),
  };
}

/** The answer is the list itself, or an object that holds it as `presence`. */
export function readPresenceList(body: string): PresenceList {
  const answer: unknown = JSON.parse(body);
  const entries = readEntries(isJsonObject(answer) ? answer.presence : answer);
  return { presence: entries.filter(isPresence) };
}

export function readBlocklist(body: string): string[] {
  const { blockedProfiles } = parseObject(body);
  const ids: unknown[] = Array.isArray(blockedProfiles) ? blockedProfiles : [];
  return ids.filter((id) => typeof id === 'string').map(normalizeUuid);
}

/** Returns only the preferences that the answer holds. */
export function readAttributes(body: string): Partial<FriendsAttributes> {
  const { friendsPreferences } = parseObject(body);
  const { friends, acceptInvites } = (friendsPreferences ?? {}) as Partial<FriendsAttributes>;
  return { ...(friends && { friends }), ...(acceptInvites && { acceptInvites }) };
}

function parseObject(body: string): Record<string, unknown> {
  const answer: unknown = JSON.parse(body);
  return isJsonObject(answer) ? answer : {};
}

function readFriends(list: unknown): FriendEntry[] {
  return readEntries(list).map((entry) => ({
    ...entry,
    name: typeof entry.name === 'string' ? entry.name : entry.profileId,
  }));
}

type Entry = { profileId: string } & Record<string, unknown>;

function isPresence(entry: Entry): entry is Entry & PresenceEntry {
  return typeof entry.status === 'string';
}

/** A player is named in the entry itself, or in a profile within it. */
function readEntries(list: unknown): Entry[] {
  const entries: unknown[] = Array.isArray(list) ? list : [];
  return entries.filter(isJsonObject).flatMap(({ profile, ...entry }) => {
    const { id, name } = (profile ?? {}) as { id?: unknown; name?: unknown };
    const profileId = entry.profileId ?? id;
    if (typeof profileId !== 'string') return [];
    return [{ ...(name !== undefined && { name }), ...entry, profileId: normalizeUuid(profileId) }];
  });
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
