import { createLogger } from '../../base/log.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';

const RETRIES = { timeoutMs: 10_000, maxAttempts: 3, baseDelayMs: 500, maxDelayMs: 6000 };

/** A failed request of a content platform. Pages read its kind from the first word of the message. */
class PlatformError extends Error {
  override name = 'PlatformError';
  /** The HTTP status, when an answer arrived. */
  readonly status: number | undefined;

  constructor(platform: string, cause: FetchError, ifForbidden?: string) {
    const { kind, status, message } = cause;
    // Status 410 means that the platform has retired this version of its API.
    const advice = { 403: ifForbidden, 410: 'update the launcher' }[status ?? 0];
    const text = advice ? `${message}, ${advice}` : message;
    super(`${kind}: ${platform} API error (${text})`, { cause });
    this.status = status;
  }
}

/** Sends one request, a POST when there is a body, and returns the JSON of its answer. */
export type PlatformRequest = <T>(path: string, body?: object) => Promise<T>;

interface Target {
  base: string;
  headers?: Record<string, string>;
  /** Advice for the player, which is added to the error message for status 403. */
  ifForbidden?: string;
}

export function platformRequest(
  platform: 'Modrinth' | 'CurseForge',
  target: () => Target,
): PlatformRequest {
  const log = createLogger(platform);
  return async <T>(path: string, body?: object): Promise<T> => {
    const { base, headers, ifForbidden } = target();
    try {
      return await fetchJson<T>(base + path, {
        ...RETRIES,
        cache: 'no-store',
        headers: {
          accept: 'application/json',
          ...(body && { 'content-type': 'application/json' }),
          ...headers,
        },
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
      });
    } catch (error) {
      if (!(error instanceof FetchError)) throw error;
      const { kind, status } = error;
      log.warn('Fetch failed', { path, kind, ...(status !== undefined && { status }) });
      throw new PlatformError(platform, error, ifForbidden);
    }
  };
}

/** Encodes an id as a part of a URL. The id may come from a pack that somebody else made. */
export function idPart(id: string): string {
  // A URL is shortened at "." and "..", so the request would go to another address.
  if (/^\.{0,2}$/.test(id)) throw new Error(`Invalid id: "${id}"`);
  return encodeURIComponent(id);
}

/** Returns null if the request fails with one of these statuses. Other errors are thrown. */
export async function nullIfMissing<T>(
  answer: Promise<T>,
  statuses: readonly number[] = [404],
): Promise<T | null> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof PlatformError && statuses.includes(error.status ?? 0)) return null;
    throw error;
  }
}

export function chunksOf<T>(values: readonly T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(values.length / size) }, (_, index) =>
    values.slice(index * size, (index + 1) * size),
  );
}
