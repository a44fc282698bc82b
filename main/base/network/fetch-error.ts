import { formatBytes } from '../../../bridge/format-bytes.ts';
import { errorCode, errorMessage } from '../errors.ts';

/**
 * - `offline`: no connection, or one that broke
 * - `timeout`: the attempt took too long, or nothing more arrived
 * - `rate-limited`: the server wants to be left alone for a while
 * - `aborted`: the caller cancelled
 */
export type FetchErrorKind =
  'offline' | 'timeout' | 'http-5xx' | 'rate-limited' | 'http-4xx' | 'aborted' | 'unknown';

const RETRIED: ReadonlySet<FetchErrorKind> = new Set([
  'offline',
  'timeout',
  'http-5xx',
  'rate-limited',
]);

export interface FetchErrorDetails {
  status?: number | undefined;
  attempts?: number | undefined;
  retryAfterMs?: number | undefined;
  /** What the HTTP client threw, or the server's own words for a refusal. */
  cause?: unknown;
}

/** The failure of a request, with what the caller needs to tell the player what is wrong. */
export class FetchError extends Error {
  override name = 'FetchError';
  readonly kind: FetchErrorKind;
  /** The HTTP status, when an answer arrived. */
  readonly status: number | undefined;
  readonly attempts: number;
  readonly retryAfterMs: number | undefined;

  constructor(kind: FetchErrorKind, message: string, details: FetchErrorDetails = {}) {
    super(message, details.cause === undefined ? undefined : { cause: details.cause });
    this.kind = kind;
    this.status = details.status;
    this.attempts = details.attempts ?? 1;
    this.retryAfterMs = details.retryAfterMs;
  }

  get isRetryable(): boolean {
    return RETRIED.has(this.kind);
  }

  afterAttempts(attempts: number): FetchError {
    const { kind, message, status, retryAfterMs, cause } = this;
    return new FetchError(kind, message, { status, attempts, retryAfterMs, cause });
  }
}

type MismatchSubject = 'Hash' | 'Size' | 'Type';

/** What arrived isn't the file that was asked for. */
export class MismatchError extends Error {
  override name = 'MismatchError';
  readonly subject: MismatchSubject;

  constructor(subject: MismatchSubject, expected: string | number, actual: string | number) {
    super(`${subject} mismatch: expected ${expected}, got ${actual}`);
    this.subject = subject;
  }
}

export function tooLong(maxBytes: number): FetchError {
  return new FetchError('unknown', `The answer is longer than ${formatBytes(maxBytes)}`);
}

export function abortedByCaller(attempts?: number, cause?: unknown): FetchError {
  return new FetchError('aborted', 'Request aborted by caller', { attempts, cause });
}

const OFFLINE_WORDS = [
  'ENOTFOUND',
  'ECONNREFUSED',
  'ETIMEDOUT',
  'EAI_AGAIN',
  'EAI_FAIL',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENETDOWN',
  'ECONNRESET',
  'ECONNABORTED',
  'EPIPE',
  'UND_ERR_SOCKET',
  'UND_ERR_CONNECT_TIMEOUT',
  // An answer that was to end with its connection broke off.
  'UND_ERR_RES_CONTENT_LENGTH_MISMATCH',
  'HTTPParserError',
  'net::ERR_NAME_NOT_RESOLVED',
  'net::ERR_INTERNET_DISCONNECTED',
  'net::ERR_NETWORK_CHANGED',
  'net::ERR_CONNECTION_TIMED_OUT',
  'net::ERR_CONNECTION_RESET',
  'net::ERR_CONNECTION_CLOSED',
  'net::ERR_CONNECTION_REFUSED',
  'net::ERR_TIMED_OUT',
  'net::ERR_SOCKET_NOT_CONNECTED',
  'net::ERR_ADDRESS_UNREACHABLE',
  'net::ERR_TEMPORARILY_THROTTLED',
  'net::ERR_EMPTY_RESPONSE',
];
const OFFLINE = new RegExp(`\\b(?:${OFFLINE_WORDS.join('|')})\\b`, 'i');

const CLIENT_TIMEOUTS = new Set(['UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT']);

/** Turns any error into a `FetchError`, of the kind `unknown` if it isn't a network error. */
export function toFetchError(
  error: unknown,
  { callerAborted = false, timedOut = false } = {},
): FetchError {
  if (callerAborted) return abortedByCaller(undefined, error);
  if (timedOut) return new FetchError('timeout', 'Request timed out', { cause: error });
  if (error instanceof FetchError) return error;
  return new FetchError(kindOf(error), errorMessage(error), { cause: error });
}

function kindOf(error: unknown): FetchErrorKind {
  if (!(error instanceof Error)) return 'unknown';
  if (error instanceof TypeError && /fetch failed/i.test(error.message)) return 'offline';
  if ([error, error.cause].some(isFailedConnection)) return 'offline';
  const codes = [errorCode(error), errorCode(error.cause)].filter((code) => code !== undefined);
  if (codes.some((code) => CLIENT_TIMEOUTS.has(code))) return 'timeout';
  // If there are codes, only they count: a path in the message may match `OFFLINE` by chance.
  const text = codes.length > 0 ? codes.join(' ') : `${error.name} ${error.message}`;
  return OFFLINE.test(text) ? 'offline' : 'unknown';
}

/** The code doesn't tell: firewalls may refuse a connection with one that is otherwise about files. */
function isFailedConnection(error: unknown): boolean {
  // If a host has several addresses, each has failed with an error of its own.
  const single = error instanceof AggregateError ? error.errors[0] : error;
  return single?.syscall === 'connect';
}

/** The error of an answer outside 200 to 299. */
export function httpStatusToFetchError(
  status: number,
  { retryAfterMs, cause }: Pick<FetchErrorDetails, 'retryAfterMs' | 'cause'> = {},
): FetchError {
  const kind = kindOfStatus(status);
  const mayReturn = kind === 'rate-limited' || kind === 'http-5xx';
  return new FetchError(kind, `HTTP ${status}`, {
    status,
    cause,
    ...(mayReturn && { retryAfterMs }),
  });
}

function kindOfStatus(status: number): FetchErrorKind {
  if (status === 429) return 'rate-limited';
  if (status === 408) return 'timeout';
  if (status >= 500 && status < 600) return 'http-5xx';
  return status >= 400 && status < 500 ? 'http-4xx' : 'unknown';
}

/** Milliseconds to wait according to a Retry-After header, which holds seconds or a date. */
export function parseRetryAfter(
  value: string | null | undefined,
  now: number = Date.now(),
): number | undefined {
  const text = value?.trim();
  if (!text) return undefined;
  const seconds = Number(text);
  if (Number.isFinite(seconds) && seconds >= 0) return Math.floor(seconds * 1000);
  const date = Date.parse(text);
  return Number.isNaN(date) ? undefined : Math.max(0, date - now);
}

/** For request handlers to throw: pages read the kind from the beginning of the message. */
export function toRendererError(error: unknown, fallback: string): Error {
  if (error instanceof FetchError) return new Error(`${error.kind}: ${error.message}`);
  return error instanceof Error ? error : new Error(fallback);
}
