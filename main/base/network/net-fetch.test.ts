import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect, createServer as createTcpServer, type AddressInfo, type Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { brotliCompressSync } from 'node:zlib';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { until } from '../../../tests/until.ts';
import { fetchJson } from './fetch-with-retry.ts';
import { netFetch, openNetwork, plainFetch } from './net-fetch.ts';
import type { ProxySettings } from './proxy-settings.ts';

let service: StandIn;
let other: StandIn;

beforeEach(async () => {
  [service, other] = await Promise.all([new StandIn('one').start(), new StandIn('other').start()]);
  for (const each of [service, other]) each.get('/document', { title: each.name });
});
afterEach(() => Promise.all([service.stop(), other.stop()]));

test('a redirect to another host gets no token, cookie or key', async () => {
  const secrets = { Authorization: 'Bearer a', Cookie: 'b', 'X-Api-Key': 'c' };
  // Looks at the last request, which after a redirect is the one to the new address.
  const sent = (to: StandIn) => {
    const { authorization, cookie, 'x-api-key': key, accept } = to.requests.at(-1)!.headers;
    return [authorization, cookie, key, accept];
  };
  service.on('GET', '/away', () => ({
    status: 302,
    headers: { location: `${other.url}/document` },
  }));
  service.on('GET', '/near', () => ({ status: 302, headers: { location: '/document' } }));
  // `Accept` holds no secret and must survive both redirects: dropping all headers would be wrong
  // too.
  const headers = { ...secrets, Accept: 'd' };
  expect(await (await plainFetch(`${service.url}/near`, { headers })).json()).toBeTruthy();
  expect(sent(service)).toEqual(['Bearer a', 'b', 'c', 'd']);
  expect(await (await plainFetch(`${service.url}/away`, { headers })).json()).toBeTruthy();
  expect(sent(other)).toEqual([undefined, undefined, undefined, 'd']);
});

test('Brotli is neither asked for nor unpacked', async () => {
  const body = brotliCompressSync('{}');
  service.on('GET', '/packed', () => ({ headers: { 'content-encoding': 'br' }, body }));
  // The bytes come back as they were sent, still packed.
  expect(await (await plainFetch(`${service.url}/packed`)).bytes()).toEqual(body);
  expect(service.requests.at(-1)!.headers['accept-encoding']).toBe('gzip');
});

/** A proxy that leads to the first service, whatever it is asked for. */
async function startProxy(): Promise<{ address: string; asked: string[]; stop(): Promise<void> }> {
  const asked: string[] = [];
  const sockets: Socket[] = [];
  const proxy = createServer().listen(0, '127.0.0.1');
  // Node.js hands over the bare socket of a CONNECT request here, with the wanted host and port as
  // `url`.
  proxy.on('connect', ({ url }, socket: Socket) => {
    asked.push(url!);
    const target = connect(Number(new URL(service.url).port), '127.0.0.1', () => {
      // Tells the client that the tunnel is open. It has to go out before the first byte of the
      // service.
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      socket.pipe(target).pipe(socket);
    });
    sockets.push(socket, target);
  });
  await once(proxy, 'listening');
  const stop = async (): Promise<void> => {
    // The server emits "close" only after all its connections have ended, so an open tunnel would
    // keep `stop` waiting.
    for (const socket of sockets) socket.destroy();
    proxy.close();
    await once(proxy, 'close');
  };
  return { address: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`, asked, stop };
}

test('requests go through the proxy, but not those to this machine', async () => {
  const proxy = await startProxy();
  openNetwork({ findProxy: async () => ({ httpProxy: proxy.address, noProxy: '127.0.0.1' }) });

  expect(await fetchJson('http://mods.example/document')).toEqual({ title: 'one' });
  expect(await fetchJson(`${other.url}/document`)).toEqual({ title: 'other' });
  // Even a plain http address is asked for through a tunnel, and the second request has left no
  // trace here.
  expect(proxy.asked).toEqual(['mods.example:80']);

  await proxy.stop();
  await expect(fetchJson('http://mods.example/document', { maxAttempts: 1 })).rejects.toMatchObject(
    { kind: 'offline' },
  );
});

test('after failed requests, a proxy that was switched on or off is noticed with one look-up', async () => {
  const proxy = await startProxy();
  const findProxy = vi.fn<() => Promise<ProxySettings | undefined>>(async () => undefined);
  openNetwork({ findProxy });
  // The pause between two look-ups is measured with this clock. While it stands still, the waits
  // between attempts can't use up the five seconds.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  const answer = Promise.withResolvers<void>();
  // Holds back one answer, to see that a request under way outlives the change of proxy.
  service.trouble('/document', { until: answer.promise }, 1);
  const underWay = fetchJson(`${service.url}/document`);
  // This request must have left without a proxy before the settings change.
  await until(() => expect(service.requests).toHaveLength(1));

  findProxy.mockResolvedValue({ httpProxy: proxy.address, noProxy: '' });
  const nowhere = 'http://127.0.0.1:9/document';
  // Nothing is expected to listen at this port, so the first attempts fail. The second ones
  // succeed because the proxy, set by then, leads them to the first service.
  await Promise.all(Array.from({ length: 20 }, () => fetchJson(nowhere, { maxAttempts: 2 })));
  // One look-up came before the change; the 20 failures share the other.
  expect(findProxy).toHaveBeenCalledTimes(2);
  answer.resolve();
  expect(await underWay).toEqual({ title: 'one' });

  await proxy.stop();
  findProxy.mockResolvedValue(undefined);
  // The system was asked for its proxy less than five seconds ago, and isn't asked again yet.
  await expect(fetchJson(`${other.url}/document`)).rejects.toMatchObject({ kind: 'offline' });
  // Exactly five seconds after the last look-up, the next failure may ask the system again.
  clock.mockReturnValue(5000);
  expect(await fetchJson(`${other.url}/document`)).toEqual({ title: 'other' });
  expect(findProxy).toHaveBeenCalledTimes(3);
  clock.mockRestore();
});

test('a request that waited in vain is sent again through the proxy that is set by now', async () => {
  const proxy = await startProxy();
  const found = { httpProxy: proxy.address, noProxy: '' };
  const findProxy = vi.fn<() => Promise<ProxySettings | undefined>>(() => sleep(200, found));
  // The first look-up finds no proxy; later ones find it after 200 ms. The next attempt is due
  // after about 1 ms, so it has to wait for the look-up to go the new way.
  openNetwork({ findProxy: findProxy.mockResolvedValueOnce(undefined) });
  // Hangs on each request, so an answer can come through the proxy alone.
  other.trouble('/document', 'hang');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const asked = fetchJson(`${other.url}/document`, { maxAttempts: 2, baseDelayMs: 1 });
  await until(() => expect(other.requests).toHaveLength(1));
  // Reaches the default limit of an attempt, which then fails as `timeout` and is retried.
  vi.advanceTimersByTime(10_000);
  expect(await asked).toEqual({ title: 'one' });
  await proxy.stop();
});

test('who cancels a request does not wait until a proxy is looked for', async () => {
  const findProxy = vi.fn<() => Promise<undefined>>(async () => undefined);
  openNetwork({ findProxy });
  service.trouble('/document', 'hang');
  const cancelling = new AbortController();
  const asked = fetchJson(`${service.url}/document`, { signal: cancelling.signal });
  await until(() => expect(service.requests).toHaveLength(1));
  cancelling.abort();
  await expect(asked).rejects.toMatchObject({ kind: 'aborted' });
  // The one look-up belongs to the start; a cancelled request, unlike a failed one, causes no
  // second.
  expect(findProxy).toHaveBeenCalledTimes(1);
});

test('a proxy that makes no sense is left out', async () => {
  // This address can't be parsed as a URL, and the request must still go out directly.
  openNetwork({ findProxy: async () => ({ httpProxy: 'ftp://[', noProxy: '' }) });
  expect((await netFetch(`${service.url}/document`)).status).toBe(200);
});

test('only permitted services are asked without encryption, also after a redirect', async () => {
  openNetwork({ mayAskInClear: ({ origin }) => origin === service.url });
  service.on('GET', '/away', () => ({
    status: 302,
    headers: { location: `${other.url}/document` },
  }));
  expect((await netFetch(`${service.url}/document`)).status).toBe(200);
  // The second address starts at the permitted service, so the check has to be made again for the
  // target of the redirect.
  for (const address of [`${other.url}/document`, `${service.url}/away`]) {
    await expect(netFetch(address)).rejects.toThrow();
  }
  // A refusal after the answer would be too late: nothing may have reached the other service.
  expect(other.requests).toEqual([]);
});

test('the first message of an encrypted connection fits into one packet', async () => {
  const first = Promise.withResolvers<Buffer>();
  const server = createTcpServer((socket) => {
    socket.once('data', (message: Buffer) => {
      // In TLS the client speaks first, so this is its whole opening message if it came in one
      // piece. Closing the socket then makes the request fail, as expected below.
      first.resolve(message);
      socket.destroy();
    });
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await expect(plainFetch(`https://127.0.0.1:${port}/`)).rejects.toThrow();
  // The key share of X25519MLKEM768 alone takes 1216 bytes, so the test fails if the curves set in
  // `http-client.ts` no longer apply and that key is offered again.
  expect((await first.promise).length).toBeLessThan(1200);
  server.close();
});
