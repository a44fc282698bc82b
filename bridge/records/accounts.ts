export type AccountType = 'microsoft' | 'offline';

/** The arms of the player model: "slim" ones are three pixels wide. */
export type SkinVariant = 'classic' | 'slim';

/** An account without its tokens. */
export interface AccountSummary {
  /** The launcher's own id, kept when the same player signs in again. */
  id: string;
  type: AccountType;
  username: string;
  /** Without dashes for Microsoft accounts, with dashes for offline ones. */
  uuid: string;
  /** Microsoft accounts only. */
  profile?: MinecraftProfile;
}

export interface MinecraftProfile {
  uuid: string;
  username: string;
  skin?: { url: string; variant: SkinVariant };
}

export interface AuthState {
  accounts: AccountSummary[];
  activeAccount: AccountSummary | null;
}

/** The answer to `auth.initialize`. */
export interface InitialAuthState extends AuthState {
  /** Players whose accounts can't be read without the system's keyring. */
  sealedNames?: string[];
}

export type AuthFailureReason =
  | 'unknown'
  | 'cancelled'
  | 'ports_unavailable'
  | 'timeout'
  | 'network'
  | 'rate_limited'
  | 'service_unavailable'
  | 'account'
  | 'no_game'
  /** The game is owned, but its player has chosen no name so far. */
  | 'no_name'
  /** This build has no client id for Microsoft's sign-in, or one that isn't known or approved. */
  | 'not_configured'
  /** The player is signed in, but accounts.json could not be written. */
  | 'not_saved'
  /** Likewise, since the system's keyring is needed to keep the sign-in and can't be used. */
  | 'no_keyring';

export type LoginResult =
  | { ok: true; account: AccountSummary }
  | {
      ok: false;
      reason: AuthFailureReason;
      /** Xbox Live's error number. Only set if `reason` is "account". */
      xErr?: number;
    };
