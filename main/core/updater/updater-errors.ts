import type { UpdaterErrorKind } from '../../../bridge/records/updater.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { FetchError, MismatchError, type FetchErrorKind } from '../../base/network/fetch-error.ts';
import { isConnectionProblem, ManifestHttpError } from './release-manifest.ts';

/** Like a missing connection, these pass by themselves: the next check may succeed. */
const PASSING: readonly FetchErrorKind[] = ['http-5xx', 'rate-limited', 'aborted'];

/** The disk is full, or refuses to be written. */
const DISK_CODES = new Set(['ENOSPC', 'EDQUOT', 'EROFS', 'EACCES', 'EPERM']);

/** Returns a failure's kind, which decides what the player is told and whether to download anew. */
export function classifyUpdaterError(error: unknown): UpdaterErrorKind {
  // Must come first: firewalls may refuse a connection with one of the disk's codes.
  if (isConnectionProblem(error)) return 'network';
  const cause = error instanceof Error ? error.cause : undefined;
  if ([error, cause].some((each) => DISK_CODES.has(errorCode(each) ?? ''))) return 'disk';
  if (error instanceof ManifestHttpError) {
    return error.status >= 500 || error.status === 429 ? 'network' : 'unknown';
  }
  if (error instanceof FetchError) return PASSING.includes(error.kind) ? 'network' : 'unknown';
  if (error instanceof MismatchError) return 'verification';
  const isDamaged = /sha512|signature|checksum|verif|integrity/i.test(errorMessage(error));
  return isDamaged ? 'verification' : 'unknown';
}
