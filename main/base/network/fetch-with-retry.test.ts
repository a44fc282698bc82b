import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { createServer as createTcpServer, type AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { logged } from '../../../tests/logged.ts';
import { StandIn, type Trouble } from '../../../tests/services/server.ts';
import { until } from '../../../tests/until.ts';
import { parseRetryAfter, toFetchError, toRendererError } from './fetch-error.ts';
import { fetchJson, fetchWithRetry } from './fetch-with-retry.ts';
import { NetResponse, plainFetch } from './net-fetch.ts';
import { backoffDelay } from './retry.ts';

/**
 * Caps the wait between attempts at about a millisecond, so that a test can go through all three
 * attempts quickly.
 */
const QUICK = { baseDelayMs: 1, maxDelayMs: 1 };
/** The page of a filter that was sent packed, in 90 KB, and can't be unpacked to its end. */
const BLOCKED: Trouble = {
  status: 403,
  headers: { 'content-encoding': 'gzip' },
  body: gzipSync(randomBytes(100_000)).subarray(0, 90_000),
};

let service: StandIn;

beforeEach(async () => {
  service = await new StandIn('documents').start();
  // What a request returns once its trouble is over; the title "A" shows that a later attempt got
  // through.
  service.get('/document', { title: 'A' });
});

// One test stops the service itself, so this may be the second stop.
afterEach(() => service.stop());

// The attempts show which kinds are sent again: a 404 ends after one, a 500 uses up the default of
// three. The filter's page checks that throwing away a body that can't be unpacked doesn't replace
// the 403 with an error of its own.
test.each<[string, Trouble, object]>([
  ['a missing page', { status: 404 }, { kind: 'http-4xx', status: 404, attempts: 1 }],
  ['a long page of a filter', BLOCKED, { kind: 'http-4xx', status: 403, attempts: 1 }],
  ['an unchanged page', { status: 304 }, { kind: 'unknown', status: 304, attempts: 1 }],
  ['a broken server', { status: 500 }, { kind: 'http-5xx', status: 500, attempts: 3 }],
  ['a server that gave up', { status: 408 }, { kind: 'timeout', attempts: 3 }],
  ['a connection that breaks', { cutAfterBytes: 3 }, { kind: 'offline', attempts: 3 }],
  ['a page instead of data', { body: '<html>' }, { kind: 'unknown', status: 200, attempts: 3 }],
])('%s gives the right kind of error', async (_name, trouble, expected) => {
  // Without a count the trouble stays, so repeated attempts run into it too.
  service.trouble('/document', trouble);
  await expect(fetchJson(`${service.url}/document`, QUICK)).rejects.toMatchObject(expected);
});

describe('a request that takes too long', () => {
  // Must equal the default of `timeoutMs` in `attemptOnce`, as these tests pass no limit of their
  // own.
  const LIMIT_MS = 10_000;
  // The limit is for a silent server: on a busy machine, any other one may be slow as well.
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
  afterEach(() => void vi.useRealTimers());

  test('is sent again if the server never answers', async () => {
    service.trouble('/document', 'hang', 1);
    const document = fetchJson(`${service.url}/document`, QUICK);
    // The clock may move on only when the request has arrived: by then the timer of the first
    // attempt is set, and the single "hang" is used up.
    await until(() => expect(service.requests).toHaveLength(1));
    vi.advanceTimersByTime(LIMIT_MS);
    expect(await document).toEqual({ title: 'A' });
    expect(service.requests).toHaveLength(2);
  });

  test('goes on if only the body takes its time', async () => {
    // `attemptOnce` clears its timer just before it reads the body, so a call of `text` proves
    // that the head arrived in time.
    const read = vi.spyOn(NetResponse.prototype, 'text');
    const rest = Promise.withResolvers<void>();
    const slow = createServer(async (_, response) => {
      response.write('{"title":');
      await rest.promise;
      response.end('"B"}');
    });
    await once(slow.listen(0, '127.0.0.1'), 'listening');
    const { port } = slow.address() as AddressInfo;
    // With a single attempt, a body that was cut off by the limit would fail the test instead of
    // being fetched again.
    const document = fetchJson(`http://127.0.0.1:${port}`, { maxAttempts: 1 });
    await until(() => expect(read).toHaveBeenCalled());
    // Would abort the request if the timer still ran. It stays below the 30 seconds that a body
    // may pause.
    vi.advanceTimersByTime(LIMIT_MS);
    rest.resolve();
    expect(await document).toEqual({ title: 'B' });
    slow.close();
    read.mockRestore();
  });
});

test('a document that breaks off is asked for again', async () => {
  // The body is read within the attempt, so a break there counts as a failed attempt like one
  // before the head.
  service.trouble('/document', { cutAfterBytes: 3 }, 1);
  expect(await fetchJson(`${service.url}/document`, QUICK)).toEqual({ title: 'A' });
});

test.each(['content-length: 9', 'transfer-encoding: chunked'])(
  'an answer that was to end with its connection is asked for again if it breaks off (%s)',
  async (header) => {
    const head = `HTTP/1.1 200 OK\r\nconnection: close\r\n${header}\r\n\r\n`;
    const server = createTcpServer((socket) => {
      // The same bytes break off in both framings: with a length of 9, four bytes of the body
      // arrive; in chunks, the "9" announces nine bytes and one follows.
      socket.once('data', () => socket.end(`${head}9\r\n{`));
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    // Closes the server even if the expectation below fails.
    onTestFinished(() => void server.close());
    const { port } = server.address() as AddressInfo;
    const document = fetchJson(`http://127.0.0.1:${port}`, QUICK);
    await expect(document).rejects.toMatchObject({ kind: 'offline', attempts: 3 });
  },
);

test('without a connection the error is of the kind "offline", also in the pages', async () => {
  await service.stop();
  const error = await fetchJson(`${service.url}/document`, QUICK).catch((e: unknown) => e);
  expect(error).toMatchObject({ kind: 'offline', attempts: 3 });
  // Pages get just the message, so the kind has to stand at its beginning.
  expect(toRendererError(error, 'Failed').message).toMatch(/^offline: /);
  expect(logged()).toMatch(/Giving up on .*, reason: 'connect ECONNREFUSED [\d.:]+' }\n/);
});

test('cancelling ends the wait between two attempts', async () => {
  service.trouble('/document', { status: 503, headers: { 'retry-after': '60' } });
  const caller = new AbortController();
  // `QUICK` would spoil this test: its limit of 1 ms would shorten the 60 seconds asked for to 2
  // ms, and the next attempt would start before the abort.
  const pending = fetchWithRetry(`${service.url}/document`, { signal: caller.signal });
  await until(() => expect(service.requests).toHaveLength(1));
  // Leaves time for the 503 to arrive, so that the abort falls into the wait and not into the
  // request.
  setTimeout(() => caller.abort(), 50);
  await expect(pending).rejects.toMatchObject({ kind: 'aborted', attempts: 1 });
  const again = fetchWithRetry(`${service.url}/document`, { signal: caller.signal });
  // The signal is aborted before the start, so no attempt is counted.
  await expect(again).rejects.toMatchObject({ kind: 'aborted', attempts: 0 });
});

// Zero bytes aren't a valid gzip stream, which has at least a header and a trailer, yet they must
// read as an empty text.
test.each([200, 304])('an empty answer %i that names an encoding can be read', async (status) => {
  service.on('GET', '/empty', () => ({
    status,
    headers: { 'content-encoding': 'gzip' },
    body: '',
  }));
  expect(await (await plainFetch(`${service.url}/empty`)).text()).toBe('');
});

test('follows redirects and unpacks what the server packed', async () => {
  service.on('GET', '/old', () => ({ status: 302, headers: { location: '/packed' } }));
  service.on('GET', '/packed', () => ({
    headers: { 'content-encoding': 'gzip' },
    body: gzipSync('{"title":"B"}'),
  }));
  expect(await fetchJson(`${service.url}/old`)).toEqual({ title: 'B' });
});

test('a document without an end is given up before it takes all memory', async () => {
  // Spaces pack to a tiny fraction of their 100 MB, so the limit has to count unpacked bytes. The
  // error is of the kind `unknown`, which isn't retried.
  const body = gzipSync(Buffer.alloc(100 * 1024 ** 2, ' '));
  service.on('GET', '/endless', () => ({ headers: { 'content-encoding': 'gzip' }, body }));
  await expect(fetchJson(`${service.url}/endless`, QUICK)).rejects.toMatchObject({
    message: expect.stringContaining('longer than'),
    attempts: 1,
  });
});

// A blank header must not become 0, as `Number('')` would have it: that would mean "at once"
// instead of "not told".
test.each([
  [undefined, undefined],
  [' ', undefined],
  ['soon', undefined],
  ['1.5', 1500],
  ['120', 120_000],
  ['Thu, 01 Jan 2026 00:00:30 GMT', 30_000],
  ['Thu, 01 Jan 2026 00:00:00 GMT', 0],
])('Retry-After %s', (header, ms) => {
  // The header that ends in 00:00:00 is read a year later, so its date has passed and gives 0. The
  // other date lies 30 seconds after the assumed time.
  const now = header?.endsWith('00:00:00 GMT') ? Date.UTC(2027, 0) : Date.UTC(2026, 0);
  expect(parseRetryAfter(header, now)).toBe(ms);
});

test('the wait between attempts grows up to a limit, and a server may ask for twice that', () => {
  const limits = { baseDelayMs: 400, maxDelayMs: 6000 };
  // The 120 seconds asked for are cut to twice `maxDelayMs`: 2 × 6000.
  expect(backoffDelay(1, limits, 120_000)).toBe(12_000);
  // A wait of 0 is an answer of the server and must not be taken for a missing one.
  expect(backoffDelay(1, limits, 0)).toBe(0);
  // The wait varies within bounds, so many draws are checked against them instead of one exact
  // value.
  for (let i = 0; i < 100; i++) {
    expect(backoffDelay(1, limits)).toBeLessThanOrEqual(400);
    expect(backoffDelay(1, limits)).toBeGreaterThanOrEqual(50);
    expect(backoffDelay(30, limits)).toBeLessThanOrEqual(6000);
  }
});

/** Node.js' error for a connection that a firewall has refused. */
const refused = Object.assign(new Error('connect EACCES 10.0.0.1:443'), {
  code: 'EACCES',
  syscall: 'connect',
});

// Where there is a code, the message doesn't count: the EACCES for a path with
// "net::ERR_TIMED_OUT" in it stays `unknown`. Without a code the message is searched, and
// "thepipeline" contains "epipe", which the word boundaries of `OFFLINE` keep from matching. A
// refused connection is known by its `syscall`, also inside an `AggregateError` or a cause.
test.each([
  [Object.assign(new Error('read'), { code: 'ECONNRESET' }), 'offline'],
  [refused, 'offline'],
  [Object.assign(new AggregateError([refused, refused]), { code: 'EACCES' }), 'offline'],
  [new Error('request failed', { cause: refused }), 'offline'],
  [new Error('request failed', { cause: { code: 'ENOTFOUND' } }), 'offline'],
  [new Error('net::ERR_NETWORK_CHANGED'), 'offline'],
  [new TypeError('Fetch failed'), 'offline'],
  [
    Object.assign(new Error("EACCES: '/net::ERR_TIMED_OUT/thepipeline'"), { code: 'EACCES' }),
    'unknown',
  ],
  [new Error('Nothing in /home/thepipeline'), 'unknown'],
  [new SyntaxError('Unterminated string in JSON'), 'unknown'],
  [Object.assign(new Error('late'), { code: 'UND_ERR_BODY_TIMEOUT' }), 'timeout'],
  [new Error('late', { cause: { code: 'UND_ERR_BODY_TIMEOUT' } }), 'timeout'],
  [new Error('certificate has expired'), 'unknown'],
  ['a text', 'unknown'],
])('the error "%s" is of the kind "%s"', (error, kind) => {
  expect(toFetchError(error).kind).toBe(kind);
});
