import type { LookupAddress } from 'node:dns';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { until } from '../../../tests/until.ts';
import { SecureDns, type SecureDnsOptions } from './secure-dns.ts';

let service: StandIn;
let askedSystem: string[];
let dns: SecureDns;
let now: number;
let resolvers: string[];

/** Answers a question with one address, by way of a compressed name. */
function answerTo(question: Buffer): Buffer {
  // A question ends with two bytes of type and two of class, so the type begins four bytes before
  // the end. 28 asks for IPv6.
  const isIPv6 = question.readUInt16BE(question.length - 4) === 28;
  const data = isIPv6 ? Buffer.from('20010db8000000000000000000000001', 'hex') : [192, 0, 2, 7];
  const head = Buffer.from(question);
  head.writeUInt16BE(0x8180, 2);
  head.writeUInt16BE(1, 6);
  // 0xc00c points back to offset 12, where the name begins after the header. The record lives 60
  // seconds, and its data has 4 or 16 bytes.
  const record = [0xc0, 0x0c, 0, isIPv6 ? 28 : 1, 0, 1, 0, 0, 0, 60, 0, data.length];
  return Buffer.concat([head, Buffer.from(record), Buffer.from(data)]);
}

beforeEach(async () => {
  service = await new StandIn('resolver').start();
  service.on('POST', '/dns-query', ({ body }) => ({ body: answerTo(body) }));
  askedSystem = [];
  now = 0;
  const fallback = ((host: string, _options: unknown, callback: (...found: unknown[]) => void) => {
    askedSystem.push(host);
    callback(null, [{ address: '198.51.100.1', family: 4 }]);
  }) as unknown as SecureDnsOptions['fallback'];
  resolvers = ['http://127.0.0.1:1/dns-query', `${service.url}/dns-query`];
  dns = new SecureDns({ resolvers: () => resolvers, fallback, now: () => now });
});

afterEach(() => service.stop());

function lookUp(host: string, family = 0): Promise<string[]> {
  return new Promise((resolve, reject) => {
    dns.lookup(host, { all: true, family }, (error, found) => {
      if (error) reject(error);
      else resolve((found as LookupAddress[]).map(({ address }) => address));
    });
  });
}

test('the next resolver answers for one that does not, and its answer is kept for its time', async () => {
  const both = ['192.0.2.7', '2001:db8:0:0:0:0:0:1'];
  expect(await lookUp('example.org')).toEqual(both);
  expect(await lookUp('Example.org.', 4)).toEqual(['192.0.2.7']);
  // One request per address family serves both look-ups: lower case and the dropped final dot lead
  // to the same kept entry.
  expect(service.requests).toHaveLength(2);
  now = 61_000;
  expect(await lookUp('example.org')).toEqual(both);
  expect(service.requests).toHaveLength(4);
  expect(askedSystem).toEqual([]);
});

test('local host names are looked up by the system alone', async () => {
  const names = ['localhost', 'nas', 'printer.local', 'api.localhost', 'box.home.arpa'];
  for (const name of names) await lookUp(name);
  expect(askedSystem).toEqual(names);
  expect(service.requests).toEqual([]);
});

test('while no resolver answers, the system looks up host names', async () => {
  service.trouble('/dns-query', { status: 500 });
  expect(await lookUp('example.org')).toEqual(['198.51.100.1']);
  const asked = service.requests.length;
  service.recover();
  await lookUp('example.org');
  expect(service.requests).toHaveLength(asked);
  now = 61_000;
  expect(await lookUp('example.org')).toContain('192.0.2.7');
});

test('a resolver that is silently kept away holds up the first look-up alone', async () => {
  service.on('POST', '/silent', () => new Promise(() => {}));
  resolvers = [`${service.url}/silent`, `${service.url}/dns-query`];
  for (const host of ['one.example', 'two.example', 'three.example']) await lookUp(host);
  // Both are for one.example, one per address family. After their timeout `/dns-query` answers,
  // and from then on it is asked first.
  expect(service.requestsTo('/silent')).toHaveLength(2);
  expect(askedSystem).toEqual([]);
});

test('while all resolvers are blocked, no look-up waits for them, but they are tried again', async () => {
  service.trouble('/dns-query', 'hang');
  resolvers = [`${service.url}/dns-query`];
  await lookUp('one.example');
  // The player has come home to another network.
  service.recover();
  now = 61_000;
  // The pause is over, so the resolver is asked in the background, but the earlier timeout still
  // counts and the system answers at once.
  expect(await lookUp('one.example')).toEqual(['198.51.100.1']);
  await until(async () => expect(await lookUp('one.example')).toContain('192.0.2.7'));
});
