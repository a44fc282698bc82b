/*
 * Stores one JSON file per account id in a folder: the friends list, its tag and a schema version.
 * A file that can't be read or fails the check in `isCacheFile` counts as no cache, so `read`
 * returns undefined. A failed read or write is not thrown to the caller.
 */
import { readFileSync } from 'node:fs';
import type { FriendsList } from '../../../bridge/records/friends.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { removeFileSync } from '../../base/files/held-files.ts';
import { backupPath, writeJsonWithBackup } from '../../base/files/json-backup.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Accounts/Friends');

/**
 * `read` ignores files with another number, so a changed file format needs a new one here.
 */
const SCHEMA_VERSION = 1;

export interface CachedFriends {
  /** The service's tag for this state of the list. */
  etag: string | null;
  data: FriendsList;
}

/** Keeps the friends list of each account across runs. Errors are only logged. */
export class FriendsCache {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  read(accountId: string): CachedFriends | undefined {
    try {
      const file: unknown = JSON.parse(readFileSync(this.#path(accountId), 'utf8'));
      return isCacheFile(file) ? { etag: file.etag, data: file.data } : undefined;
    } catch (error) {
      // A missing file is normal for an account without a cached list, so it isn't logged.
      if (errorCode(error) !== 'ENOENT') {
        log.debug(`Ignoring unreadable friends cache for ${accountId}`, errorMessage(error));
      }
      return undefined;
    }
  }

  write(accountId: string, { etag, data }: CachedFriends): void {
    try {
      writeJsonWithBackup(this.#path(accountId), { schemaVersion: SCHEMA_VERSION, etag, data });
    } catch (error) {
      log.debug(`Failed to persist friends cache for ${accountId}`, errorMessage(error));
    }
  }

  remove(accountId: string): void {
    const file = this.#path(accountId);
    try {
      // The backup goes too, or the list would outlast the removal.
      for (const each of [file, backupPath(file)]) removeFileSync(each);
    } catch (error) {
      log.debug(`Failed to clear friends cache for ${accountId}`, errorMessage(error));
    }
  }

  #path(accountId: string): string {
    return safeJoinInside(this.#folder, `${accountId}.json`);
  }
}

/**
 * JSON `null` or a missing `data` fails this check instead of throwing.
 */
function isCacheFile(value: unknown): value is CachedFriends & { schemaVersion: number } {
  const { schemaVersion, data } = (value ?? {}) as { schemaVersion?: number; data?: FriendsList };
  return (
    schemaVersion === SCHEMA_VERSION &&
    [data?.friends, data?.incomingRequests, data?.outgoingRequests].every(Array.isArray)
  );
}
