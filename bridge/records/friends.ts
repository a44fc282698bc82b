/** Profile ids are in lower case, without dashes. */
export interface FriendEntry {
  profileId: string;
  name: string;
}

export interface FriendsList {
  friends: FriendEntry[];
  incomingRequests: FriendEntry[];
  outgoingRequests: FriendEntry[];
}

export type PresenceStatus =
  | 'OFFLINE'
  | 'ONLINE'
  | 'PLAYING_OFFLINE'
  | 'PLAYING_SERVER'
  | 'PLAYING_REALMS'
  | 'PLAYING_HOSTED_SERVER';

export interface PresenceEntry {
  profileId: string;
  status: PresenceStatus;
  /** With the status "PLAYING_SERVER", `value` is the server's address. */
  joinInfo?: { invited: boolean; value: string };
}

export interface PresenceList {
  presence: PresenceEntry[];
}

export type FriendsSwitch = 'ENABLED' | 'DISABLED';

export interface FriendsAttributes {
  friends: FriendsSwitch;
  acceptInvites: FriendsSwitch;
}

/** "ADD" sends or accepts a request. "REMOVE" refuses or withdraws one, or ends a friendship. */
export type FriendMutation = ({ name: string } | { profileId: string }) & {
  updateType: 'ADD' | 'REMOVE';
};
