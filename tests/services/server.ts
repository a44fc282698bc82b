import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import type { EndpointTable } from '../../main/core/endpoints.ts';
import type { Certificate } from './certificate.ts';

export interface StandInRequest {
  method: string;
  /** With its leading slash, decoded, without the query. */
  path: string;
  /** The parts of the path that the route names with a colon. */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  body: Buffer;
}

export interface StandInAnswer {
  status?: number;
  headers?: Record<string, string>;
  /** Bytes and texts go out as they are, anything else as JSON. */
  body?: unknown;
}

type Answerer = (request: StandInRequest) => StandInAnswer | Promise<StandInAnswer>;

/** What can go wrong with a service. */
export type Trouble =
  | StandInAnswer
  | { delayMs: number }
  /** Answers only once the promise is fulfilled. */
  | { until: Promise<void> }
  /** Takes the request and never answers. */
  | 'hang'
  /** Sends the headers and this many bytes of the body, then breaks the connection or stalls. */
  | { cutAfterBytes: number }
  | { stallAfterBytes: number };

/**
 * A remote service as the program sees it: real HTTP on loopback. Each service has a file here that
 * adds routes with small but complete data.
 */
export class StandIn {
  /** The port of a service by its name; with 0 the system chooses one. */
  static portFor: (name: string) => number = () => 0;

  readonly name: string;
  /** The addresses that the program must use to reach this service. */
  endpoints: Partial<EndpointTable> = {};
  /** Every request that arrived, oldest first. */
  readonly requests: StandInRequest[] = [];
  readonly #server: Server;
  readonly #scheme: 'http' | 'https';
  #port = 0;
  #isCutOff = false;
  #routes: { method: string; pattern: RegExp; answer: Answerer }[] = [];
  #troubles: { prefix: string; trouble: Trouble; left: number }[] = [];

  constructor(name: string, certificate?: Certificate) {
    this.name = name;
    this.#scheme = certificate ? 'https' : 'http';
    const answer = (request: IncomingMessage, response: ServerResponse): void => {
      this.#handle(request, response).catch((error: unknown) => {
        response.destroy();
        // A fault of the stand-in itself must not look like one of the program.
        console.error(`Stand-in ${this.name}: ${request.method} ${request.url}:`, error);
      });
    };
    this.#server = certificate ? createSecureServer(certificate, answer) : createServer(answer);
    this.#server.on('connection', (socket) => this.#isCutOff && socket.destroy());
  }

  async start(): Promise<this> {
    this.#server.listen(StandIn.portFor(this.name), '127.0.0.1');
    await once(this.#server, 'listening');
    this.#port = (this.#server.address() as AddressInfo).port;
    return this;
  }

  async stop(): Promise<void> {
    if (!this.#server.listening) return;
    const closed = once(this.#server, 'close');
    this.#server.close();
    this.#server.closeAllConnections();
    await closed;
  }

  /** Breaks all connections, as a lost network would. The port stays taken: nobody else gets it. */
  cutOff(): void {
    this.#isCutOff = true;
    this.#server.closeAllConnections();
  }

  resume(): void {
    this.#isCutOff = false;
  }

  /** Without a slash at its end. */
  get url(): string {
    return `${this.#scheme}://127.0.0.1:${this.#port}`;
  }

  /**
   * Answers GET requests with fixed content. `:name` in the path stands for one part and `*` at its
   * end for all the rest. A later route wins over an earlier one.
   */
  get(path: string, content: unknown): void {
    this.on('GET', path, () => ({ body: content }));
  }

  on(method: string, path: string, answer: Answerer): void {
    this.#routes.unshift({ method, pattern: toPattern(path), answer });
  }

  /** Makes the next `times` requests below the path meet this trouble. */
  trouble(prefix: string, trouble: Trouble, times = Infinity): void {
    this.#troubles.push({ prefix, trouble, left: times });
  }

  recover(): void {
    this.#troubles = [];
  }

  requestsTo(prefix: string): StandInRequest[] {
    return this.requests.filter((request) => request.path.startsWith(prefix));
  }

  async #handle(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(incoming.url ?? '/', this.url);
    const chunks: Buffer[] = [];
    for await (const chunk of incoming) chunks.push(chunk as Buffer);
    const request: StandInRequest = {
      method: incoming.method ?? 'GET',
      path: decodeURIComponent(url.pathname),
      params: {},
      query: url.searchParams,
      headers: incoming.headers,
      body: Buffer.concat(chunks),
    };
    this.requests.push(request);

    const trouble = this.#takeTrouble(request.path);
    const answer = async () => partOf(await this.#answer(request), incoming.headers.range);
    if (trouble === 'hang') return;
    if (trouble && 'delayMs' in trouble) await sleep(trouble.delayMs);
    else if (trouble && 'until' in trouble) await trouble.until;
    else if (trouble && 'cutAfterBytes' in trouble) {
      return sendPart(response, await answer(), trouble.cutAfterBytes, () => response.destroy());
    } else if (trouble && 'stallAfterBytes' in trouble) {
      return sendPart(response, await answer(), trouble.stallAfterBytes);
    } else if (trouble) return send(response, trouble);
    send(response, await answer());
  }

  #takeTrouble(path: string): Trouble | undefined {
    const found = this.#troubles.find(({ prefix, left }) => left > 0 && path.startsWith(prefix));
    if (found) found.left--;
    return found?.trouble;
  }

  async #answer(request: StandInRequest): Promise<StandInAnswer> {
    for (const { method, pattern, answer } of this.#routes) {
      const match = method === request.method && pattern.exec(request.path);
      if (match) return answer({ ...request, params: { ...match.groups } });
    }
    return { status: 404, body: `${this.name} has no ${request.method} ${request.path}` };
  }
}

function toPattern(path: string): RegExp {
  const source = path
    .replace(/[.+^$()[\]{}|\\]/g, '\\$&')
    .replace(/:(\w+)/g, '(?<$1>[^/]+)')
    .replace(/\*$/, '.*');
  return new RegExp(`^${source}$`);
}

function toBytes(body: unknown): { bytes: Buffer; type: string } {
  if (Buffer.isBuffer(body)) return { bytes: body, type: 'application/octet-stream' };
  if (typeof body === 'string') return { bytes: Buffer.from(body), type: 'text/plain' };
  if (body === undefined) return { bytes: Buffer.alloc(0), type: 'text/plain' };
  return { bytes: Buffer.from(JSON.stringify(body)), type: 'application/json' };
}

/** The part of an answer that a program asked for: one piece, or all that follows a place. */
function partOf(answer: StandInAnswer, range: string | undefined): StandInAnswer {
  const { status = 200, headers = {} } = answer;
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? [];
  if (status !== 200 || first === undefined) return answer;
  const { bytes, type } = toBytes(answer.body);
  const { length } = bytes;
  const start = Number(first);
  if (start >= length) return { status: 416, headers: { 'content-range': `bytes */${length}` } };
  const end = last ? Math.min(Number(last) + 1, length) : length;
  const contentRange = `bytes ${start}-${end - 1}/${length}`;
  return {
    status: 206,
    headers: { 'content-type': type, 'content-range': contentRange, ...headers },
    body: bytes.subarray(start, end),
  };
}

function send(response: ServerResponse, answer: StandInAnswer): void {
  const { status = 200, headers = {} } = answer;
  const { bytes, type } = toBytes(answer.body);
  const isEmpty = status === 204 || status === 304;
  response.writeHead(status, {
    ...(!isEmpty && { 'content-type': type, 'content-length': bytes.length }),
    ...headers,
  });
  response.end(isEmpty ? undefined : bytes);
}

function sendPart(
  response: ServerResponse,
  answer: StandInAnswer,
  length: number,
  then?: () => void,
): void {
  const { bytes, type } = toBytes(answer.body);
  response.writeHead(answer.status ?? 200, {
    'content-type': type,
    'content-length': bytes.length,
    ...answer.headers,
  });
  response.flushHeaders();
  if (length > 0) response.write(bytes.subarray(0, length), then);
  else then?.();
}
