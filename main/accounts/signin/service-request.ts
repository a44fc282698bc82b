import { parseRetryAfter } from '../../base/network/fetch-error.ts';
import {
  plainFetch,
  type RequestOptions,
  type ResponseHeaders,
} from '../../base/network/net-fetch.ts';

/** Without this limit, a service that never answers would hold up every launch. */
export const REQUEST_TIMEOUT_MS = 30_000;

export interface ServiceAnswer {
  status: number;
  statusText: string;
  headers: ResponseHeaders;
  retryAfterMs: number | undefined;
  body: string;
}

/**
 * One request to the sign-in and account services, with its whole answer. Fails only when no
 * complete answer arrives in time; what a status means is the caller's matter.
 */
export async function requestService(
  url: string,
  options: RequestOptions,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<ServiceAnswer> {
  const response = await plainFetch(url, { ...options, signal: AbortSignal.timeout(timeoutMs) });
  const { status, statusText, headers } = response;
  return {
    status,
    statusText,
    headers,
    retryAfterMs: parseRetryAfter(headers.get('retry-after')),
    body: await response.text(),
  };
}

export function isSuccess({ status }: { status: number }): boolean {
  return status >= 200 && status < 300;
}

/**
 * Whether somebody else has answered: the filter of a school or firm, or a public network that wants
 * its own sign-in first. The services themselves speak JSON or say nothing, also when they refuse.
 */
export function isForeign({ body }: ServiceAnswer): boolean {
  return body.trim() !== '' && parseJson(body) === undefined;
}

/** Undefined for a text that isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
