import { pipeline, type Readable } from 'node:stream';
import { createGunzip } from 'node:zlib';
import type { Dispatcher } from 'undici';
import { tooLong } from './fetch-error.ts';
import { request } from './http-client.ts';
import { WayOut, type WayOutOptions } from './way-out.ts';

export interface RequestOptions {
  method?: string | undefined;
  headers?: Record<string, string> | undefined;
  body?: string | Uint8Array | URLSearchParams | FormData | undefined;
  /** `no-store` and `no-cache` ask every cache on the way for a fresh answer. */
  cache?: 'default' | 'no-store' | 'no-cache' | undefined;
  signal?: AbortSignal | undefined;
  /** Longest wait for the head of the answer, and between two pieces of its body. */
  headersTimeoutMs?: number | undefined;
  idleTimeoutMs?: number | undefined;
}

export interface NetworkOptions extends WayOutOptions {
  /** Returns the usual headers for requests to an address. A caller's own headers replace them. */
  headersFor?: (address: URL) => Record<string, string>;
  /**
   * Returns whether an address may be asked over http. Any other is asked over https, so that no
   * document or redirect can send a plain http request to a device in the player's own network.
   */
  mayAskInClear?: (address: URL) => boolean;
}

/** Asks for uncompressed content: its length can be checked, and a broken download continued. */
export const PLAIN_BODY = { 'accept-encoding': 'identity' } as const;

const FORM_TYPE = 'application/x-www-form-urlencoded;charset=UTF-8';

const MAX_REDIRECTS = 10;
/** Longer documents are refused: parsed JSON can take twenty times as much memory as its text. */
const MAX_BYTES_IN_MEMORY = 64 * 1024 ** 2;
/** Larger pieces than the runtime's own: they unpack a long document several times as fast. */
const UNPACKING = { chunkSize: 256 * 1024 } as const;
/** Removed when a redirect leads to another server, which must not learn who calls. */
const SECRET_HEADERS = ['authorization', 'cookie', 'x-api-key'];

let wayOut = new WayOut();
let headersFor: NonNullable<NetworkOptions['headersFor']> = () => ({});
let mayAskInClear: NonNullable<NetworkOptions['mayAskInClear']> = () => true;
let isOpen = false;

/** Lets requests through from now on. */
export function openNetwork(options: NetworkOptions = {}): void {
  wayOut = new WayOut(options);
  if (options.headersFor) headersFor = options.headersFor;
  if (options.mayAskInClear) mayAskInClear = options.mayAskInClear;
  isOpen = true;
}

/** Sends a request, without a second attempt. Fails with the HTTP client's own errors. */
export async function netFetch(
  address: string | URL,
  options: RequestOptions = {},
): Promise<NetResponse> {
  if (!isOpen) throw new Error('netFetch called before app is ready');
  return plainFetch(address, options);
}

/** Like `netFetch`, but also works before `openNetwork`. */
export async function plainFetch(
  address: string | URL,
  options: RequestOptions = {},
): Promise<NetResponse> {
  const { signal } = options;
  const packed = await packForm(options.body);
  let url = encrypted(new URL(address));
  let method = options.method ?? 'GET';
  let body = packed.body;
  let ownHeaders = requestHeaders(options, packed.type);
  for (let redirects = 0; ; redirects++) {
    const answer = await request(url, {
      dispatcher: await wayOut.getDispatcher(),
      method: method as Dispatcher.HttpMethod,
      headers: { ...headersFor(url), ...ownHeaders },
      ...(body !== undefined && { body }),
      ...(signal && { signal }),
      headersTimeout: options.headersTimeoutMs,
      bodyTimeout: options.idleTimeoutMs,
    }).catch(async (error: unknown) => {
      // Checks whether the proxy has changed, so that the caller's next attempt uses the new one.
      // After a time-out there may be a next attempt, after a cancellation there is none.
      if (signal?.reason?.name !== 'AbortError') await wayOut.lookAgain();
      throw error;
    });
    const next = redirects < MAX_REDIRECTS && redirectTarget(answer, url);
    if (!next) return new NetResponse(answer);
    await answer.body.dump();
    if (answer.statusCode === 303 || (answer.statusCode < 303 && method === 'POST')) {
      method = method === 'HEAD' ? method : 'GET';
      body = undefined;
      ownHeaders = without(ownHeaders, ['content-type']);
    }
    if (next.origin !== url.origin) ownHeaders = without(ownHeaders, SECRET_HEADERS);
    url = next;
  }
}

function redirectTarget({ statusCode, headers }: Dispatcher.ResponseData, from: URL): URL | null {
  if (![301, 302, 303, 307, 308].includes(statusCode) || !headers.location) return null;
  const target = URL.parse(String(headers.location), from.href);
  return target && encrypted(target);
}

function encrypted(address: URL): URL {
  const url = new URL(address);
  if (url.protocol === 'http:' && !mayAskInClear(url)) url.protocol = 'https:';
  return url;
}

function without(headers: Record<string, string>, names: string[]): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name)));
}

/**
 * Turns `URLSearchParams` and `FormData`, which the HTTP client doesn't know, into text or bytes.
 * `Response` is used only for `FormData`: its first use is slow, since it loads the whole `fetch`.
 */
async function packForm(
  body: RequestOptions['body'],
): Promise<{ body?: string | Uint8Array | undefined; type?: string | null }> {
  if (body instanceof URLSearchParams) return { body: String(body), type: FORM_TYPE };
  if (body === undefined || typeof body === 'string' || body instanceof Uint8Array) return { body };
  const packed = new Response(body);
  return { body: await packed.bytes(), type: packed.headers.get('content-type') };
}

function requestHeaders(
  { headers = {}, cache }: RequestOptions,
  bodyType: string | null | undefined,
): Record<string, string> {
  // Not Brotli: Macs with Intel's processors may have an old Node.js that can't unpack it safely.
  const all: Record<string, string> = { 'accept-encoding': 'gzip' };
  if (bodyType) all['content-type'] = bodyType;
  if (cache === 'no-store') all['cache-control'] = all.pragma = 'no-cache';
  if (cache === 'no-cache') all['cache-control'] = 'max-age=0';
  for (const [name, value] of Object.entries(headers)) all[name.toLowerCase()] = value;
  return all;
}

/** `get` takes the names in small letters. */
export type ResponseHeaders = Pick<Headers, 'get'>;

/** An answer whose body is still to be read, or to be given up with `discard`. */
export class NetResponse {
  readonly status: number;
  readonly statusText: string;
  readonly #raw: Dispatcher.ResponseData;
  #body: Readable | null | undefined;

  constructor(raw: Dispatcher.ResponseData) {
    this.#raw = raw;
    this.status = raw.statusCode;
    this.statusText = raw.statusText;
    if (![204, 205, 304].includes(raw.statusCode)) return;
    this.#body = null;
    void this.discard();
  }

  /** The unpacked content; null for a status that never has any. */
  get body(): Readable | null {
    // Only a reader gets a decoder: one that nobody reads would stop the transfer before its end.
    if (this.#body === undefined) this.#body = decoded(this.#raw);
    return this.#body;
  }

  get ok(): boolean {
    return this.status >= 200 && this.status < 300;
  }

  get headers(): ResponseHeaders {
    const { headers } = this.#raw;
    return { get: (name) => (name in headers ? [headers[name]].flat().join(', ') : null) };
  }

  async bytes(): Promise<Buffer> {
    const bytes = await this.bytesUpTo(MAX_BYTES_IN_MEMORY);
    if (!bytes) throw tooLong(MAX_BYTES_IN_MEMORY);
    return bytes;
  }

  /** Returns undefined if the body is longer than `maxBytes`, and then ends the transfer. */
  async bytesUpTo(maxBytes: number): Promise<Buffer | undefined> {
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of (this.body ?? []) as AsyncIterable<Buffer>) {
      size += chunk.length;
      if (size > maxBytes) return undefined;
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }

  async text(): Promise<string> {
    return new TextDecoder().decode(await this.bytes());
  }

  async json(): Promise<unknown> {
    return JSON.parse(await this.text());
  }

  /** Lets go of the body, so that the connection is free for the next request. */
  async discard(): Promise<void> {
    try {
      await this.#raw.body.dump();
    } catch {
      // Nobody wants this body: it doesn't matter how it ended.
    }
  }
}

function decoded({ headers, body }: Dispatcher.ResponseData): Readable {
  // Decoders fail on an empty body, for which some servers still name an encoding.
  const hasContent = headers['content-length'] !== '0';
  const decoder = hasContent && decoderFor(headers['content-encoding']);
  if (!decoder) return body;
  // No failure gets lost here: it also reaches whoever reads the decoder.
  return pipeline(body, decoder, () => {});
}

function decoderFor(encoding: string | string[] | undefined) {
  switch (String(encoding ?? '').toLowerCase()) {
    case 'gzip':
    case 'x-gzip':
      return createGunzip(UNPACKING);
    default:
      return undefined;
  }
}
