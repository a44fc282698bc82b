/*
 * Translates any error from an installation into an InstallFailure: a reason, whether a retry may
 * help, and a text. classifyInstallError goes from the specific to the vague: first the error
 * classes defined here, then cancellation, network and version errors, then a known cause, and
 * last system codes and whatever toFetchError makes of the rest. The tables hold the reason and
 * retry hint for each kind, while the text comes from the error itself.
 */
import type { InstallFailure } from '../../../bridge/records/downloads.ts';
import type { VersionManagerErrorCode } from '../../../bridge/records/instances.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import {
  FetchError,
  MismatchError,
  toFetchError,
  type FetchErrorKind,
} from '../../base/network/fetch-error.ts';
import { VersionManagerError } from '../version-manager-error.ts';

/** A modpack has files that only the player can fetch. */
export class ManualDownloadRequiredError extends Error {
  override name = 'ManualDownloadRequiredError';
  readonly code = 'MANUAL_DOWNLOAD_REQUIRED';
  /** Names of files or projects. */
  readonly mods: string[];
  /** Where to find them: see `InstallFailure`. */
  readonly pages: string[] | undefined;

  constructor(mods: string[], pages?: string[]) {
    super(`Required files must be added manually from CurseForge: ${mods.join(', ')}`);
    this.mods = mods;
    this.pages = pages;
  }
}

export class DuplicateContentSourceError extends Error {
  override name = 'DuplicateContentSourceError';
  readonly code = 'DUPLICATE_CONTENT_SOURCE';

  constructor() {
    super('This content is already installed from another source');
  }
}

/** An error that brings its own reason: `classifyInstallError` returns that unchanged. */
export class InstallError extends Error {
  override name = 'InstallError';
  readonly failure: InstallFailure;

  constructor(message: string, failure: InstallFailure) {
    super(message);
    this.failure = failure;
  }
}

type Classification = Pick<InstallFailure, 'reason' | 'retryable'>;

/**
 * Retrying is ruled out where the same answer is likely to come again (4xx) or the request was
 * stopped on purpose.
 */
const BY_FETCH_KIND: Record<FetchErrorKind, Classification> = {
  timeout: { reason: 'timeout', retryable: true },
  offline: { reason: 'offline', retryable: true },
  'rate-limited': { reason: 'rate_limited', retryable: true },
  'http-5xx': { reason: 'http', retryable: true },
  'http-4xx': { reason: 'http', retryable: false },
  aborted: { reason: 'cancelled', retryable: false },
  unknown: { reason: 'unknown', retryable: true },
};
/**
 * For these kinds the status becomes a field of its own; for others it could appear only in the
 * detail.
 */
const WITH_STATUS: ReadonlySet<FetchErrorKind> = new Set(['rate-limited', 'http-5xx', 'http-4xx']);

/**
 * Consulted only when no FetchError is the cause. A code without an entry becomes "unknown" and
 * retryable.
 */
const BY_VERSION_ERROR: Partial<Record<VersionManagerErrorCode, Classification>> = {
  IO_ERROR: { reason: 'io', retryable: false },
  NATIVE_EXTRACTION_FAILED: { reason: 'io', retryable: true },
  MANIFEST_FETCH_FAILED: { reason: 'offline', retryable: true },
  VERSION_JSON_FETCH_FAILED: { reason: 'offline', retryable: true },
  VERSION_NOT_FOUND: { reason: 'unknown', retryable: false },
  CIRCULAR_DEPENDENCY: { reason: 'unknown', retryable: false },
};

const IO_ERRORS = /^(?:ENOSPC|EDQUOT|EACCES|EPERM|EROFS|ENOENT|EEXIST|EISDIR|EMFILE|EAGAIN|EBUSY)$/;
/**
 * These may clear up by themselves, such as a busy file; a full disk (ENOSPC) won't, so it isn't
 * retryable. Every code here must also be in IO_ERRORS, or it is never looked up.
 */
const PASSING_IO_ERRORS = /^(?:EMFILE|EAGAIN|EBUSY)$/;

/**
 * The status is appended to the message: "HTTP 503" with status 503 gives the detail "HTTP 503
 * (HTTP 503)".
 */
function classifyFetchError({ kind, message, status }: FetchError): InstallFailure {
  return {
    ...BY_FETCH_KIND[kind],
    ...(WITH_STATUS.has(kind) && status !== undefined && { status }),
    detail: status === undefined ? message : `${message} (HTTP ${status})`,
  };
}

/** Tells why an installation failed, and whether another attempt may help. */
export function classifyInstallError(error: unknown): InstallFailure {
  if (error instanceof InstallError) return error.failure;
  const detail = errorMessage(error);
  if (error instanceof ManualDownloadRequiredError) {
    const { mods, pages } = error;
    return { reason: 'manual_download', retryable: false, detail: mods.join(', '), pages };
  }
  if (error instanceof DuplicateContentSourceError) {
    return { reason: 'duplicate_source', retryable: false, detail };
  }
  // Recognised by its text, whatever the class, and before the checks below, so a FetchError with
  // these words also counts as cancelled.
  if (/installation cancelled/i.test(detail)) {
    return { reason: 'cancelled', retryable: false, detail };
  }
  if (error instanceof FetchError) return classifyFetchError(error);
  if (error instanceof MismatchError && error.subject === 'Hash') {
    return { reason: 'hash_mismatch', retryable: true, detail };
  }

  const cause = error instanceof Error ? error.cause : undefined;
  if (error instanceof VersionManagerError) {
    if (cause instanceof FetchError) {
      // The network cause knows more than the version code, so it sets reason and status. "No
      // version" caused by a 404 gives "http", not retryable, with the detail "No version: HTTP
      // 404".
      return { ...classifyFetchError(cause), detail: `${detail}: ${cause.message}` };
    }
    return { ...(BY_VERSION_ERROR[error.code] ?? { reason: 'unknown', retryable: true }), detail };
  }
  if ([FetchError, MismatchError, VersionManagerError].some((kind) => cause instanceof kind)) {
    // The cause is classified as if it had been thrown itself, then the wrapper's text replaces
    // its detail.
    return { ...classifyInstallError(cause), detail };
  }

  // Some errors arrive here only as a text. A system error's text begins with its code.
  const codeInText = /^E[A-Z]+(?=: )/.exec(detail)?.[0];
  // Each candidate is tested in turn, so an unrelated code on the error doesn't hide a disk code
  // on its cause. "ENOSPC: no space left" yields ENOSPC from the text alone.
  const code = [errorCode(error), errorCode(cause), codeInText].find(
    (code) => code && IO_ERRORS.test(code),
  );
  const request = toFetchError(error);
  // Firewalls may refuse a connection with one of the disk's codes.
  if (code && request.kind !== 'offline') {
    return { reason: 'io', retryable: PASSING_IO_ERRORS.test(code), detail };
  }
  // Reached without a disk code, or when the connection was refused. An unrecognised error ends up
  // as "unknown" and retryable.
  return classifyFetchError(request);
}
