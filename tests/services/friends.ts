/*
 * Keeps a social record for each player in memory and answers Minecraft's friends, presence,
 * blocklist and attributes requests from it. The routes are registered on the given Microsoft
 * services, which also supply the player. All of them work on the same records, so one player's
 * change shows in the next answer to another. A friend request is stored only with its sender; the
 * receiver's incoming list is worked out by searching all players.
 */
import { hashOf } from './archives.ts';
import type { MicrosoftServices, Player } from './microsoft.ts';
import type { StandInAnswer, StandInRequest } from './server.ts';

interface Social {
  /**
   * Friendship is mutual: `befriend` and a removal change both players' sets, and code that edits
   * a set directly has to do the same.
   */
  friends: Set<Player>;
  /** Players who were sent a friend request and haven't answered it. */
  asked: Set<Player>;
  blocked: Set<Player>;
  presence: { status: string; joinInfo?: { invited: boolean; value: string } };
  preferences: { friends: string; acceptInvites: string };
}

/** The friends, presence and privacy services of Minecraft, shared by all players. */
export class FriendsSociety {
  readonly #services: MicrosoftServices;
  readonly #socials = new Map<Player, Social>();

  constructor(services: MicrosoftServices) {
    this.#services = services;
    services.onMinecraft('GET', '/friends', (player, request) =>
      withEtag(request, this.#listOf(player)),
    );
    services.onMinecraft('PUT', '/friends', (player, request) => this.#change(player, request));
    // Stores the caller's status, then answers with the presence of each friend. The old presence
    // is replaced whole, so a `joinInfo` set earlier is dropped.
    services.onMinecraft('POST', '/presence', (player, request) => {
      const { status } = JSON.parse(request.body.toString());
      this.of(player).presence = { status };
      const presence = [...this.of(player).friends].map((friend) => ({
        profileId: dashed(friend),
        ...this.of(friend).presence,
      }));
      return withEtag(request, { presence });
    });
    services.onMinecraft('GET', '/privacy/blocklist', (player) => ({
      body: { blockedProfiles: [...this.of(player).blocked].map(dashed) },
    }));
    services.onMinecraft('GET', '/player/attributes', (player) => ({
      body: { friendsPreferences: this.of(player).preferences },
    }));
    // Replaces the preferences without merging, so one that the body leaves out is lost.
    services.onMinecraft('POST', '/player/attributes', (player, { body }) => {
      const { friendsPreferences } = JSON.parse(body.toString());
      this.of(player).preferences = friendsPreferences;
      return { body: { friendsPreferences } };
    });
  }

  /** Returns a player's friends and settings. Change them to change what the services answer. */
  of(player: Player): Social {
    // A record is made on first use and stored, so later calls return the same object and changes
    // to it last. The key is the `Player` object itself, not its id.
    const social = this.#socials.get(player) ?? {
      friends: new Set(),
      asked: new Set(),
      blocked: new Set(),
      presence: { status: 'OFFLINE' },
      preferences: { friends: 'ENABLED', acceptInvites: 'ENABLED' },
    };
    this.#socials.set(player, social);
    return social;
  }

  befriend(one: Player, other: Player): void {
    this.of(one).friends.add(other);
    this.of(other).friends.add(one);
  }

  #listOf(player: Player): object {
    const { friends, asked } = this.of(player);
    const askers = this.#services.players.filter((other) => this.of(other).asked.has(player));
    const entries = (players: Iterable<Player>): object[] =>
      [...players].map((other) => ({ profileId: dashed(other), name: other.name }));
    return {
      friends: entries(friends),
      incomingRequests: entries(askers),
      outgoingRequests: entries(asked),
    };
  }

  #change(player: Player, { body }: StandInRequest): StandInAnswer {
    const { name, profileId, updateType } = JSON.parse(body.toString());
    const other = this.#services.players.find(
      (each) => each.name === name || each.uuid === profileId,
    );
    if (!other) return refusal(400, 'UNKNOWN_PROFILE');
    if (other === player) return refusal(403, 'CANNOT_ADD_SELF');
    const [mine, theirs] = [this.of(player), this.of(other)];
    // One update type covers ending a friendship, withdrawing a request and declining one, since
    // both directions are cleared. Deleting an absent entry does nothing.
    if (updateType === 'REMOVE') {
      for (const set of [mine.friends, mine.asked]) set.delete(other);
      for (const set of [theirs.friends, theirs.asked]) set.delete(player);
    } else if (mine.friends.has(other)) {
      return refusal(403, 'ALREADY_FRIENDS');
    } else if (theirs.asked.delete(player)) {
      // `delete` returned true, so the other player had already asked, and that request is now
      // used up. If A asks B and B then adds A, they become friends. This is tested before the
      // preferences, so a pending request can be accepted even if its sender has since disabled
      // friends.
      this.befriend(player, other);
    } else if (theirs.preferences.friends === 'DISABLED') {
      return refusal(403, 'INVITE_REJECTED');
    } else {
      mine.asked.add(other);
    }
    return { body: this.#listOf(player) };
  }
}

function withEtag({ headers }: StandInRequest, body: object): StandInAnswer {
  // The tag depends only on the JSON text, so an unchanged answer gets the same tag and a client
  // that sends it back receives 304 without a body.
  const etag = `"${hashOf(JSON.stringify(body))}"`;
  return headers['if-none-match'] === etag
    ? { status: 304, headers: { etag } }
    : { headers: { etag }, body };
}

function refusal(status: number, reason: string): StandInAnswer {
  return { status, body: { path: '/friends', details: { status: reason } } };
}

/** Returns the player's id with dashes and in capitals, as only the friends services write it. */
function dashed({ uuid }: Player): string {
  // Expects 32 characters: `0123456789abcdef0123456789abcdef` becomes
  // `01234567-89AB-CDEF-0123-456789ABCDEF`. An id of another length gets capitals but no dashes.
  return uuid.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5').toUpperCase();
}
