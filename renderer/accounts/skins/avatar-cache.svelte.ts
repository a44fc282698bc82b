import type { AccountSummary } from '../../../bridge/records/accounts.ts';

/** Pictures of the heads of players. */
class AvatarCache {
  /** The picture's data address, or nothing while it loads. */
  ensure(_account: Pick<AccountSummary, 'uuid' | 'type'>): string | undefined {
    return undefined;
  }
}

export const avatarCache = new AvatarCache();
