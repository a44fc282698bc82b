/*
 * Tests address parsing, pinging and the saved server list. The ping tests talk to a real local
 * GameServer and compare both the returned status and the bytes that the server received. One test
 * also runs a small DNS server, whose answers are built byte by byte. The list tests write
 * servers.dat into a temporary directory that is made and removed around each test.
 */
import { createSocket } from 'node:dgram';
import { Resolver } from 'node:dns/promises';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { writeNbt, type NbtSample } from '../../../tests/nbt.ts';
import { GameServer } from '../../../tests/services/game-server.ts';
import { provideInstances, type Instances } from '../../core/registry.ts';
import { listInstanceServers } from './saved-servers.ts';
import { parseServerAddress } from './server-address.ts';
import { pingServer } from './server-ping.ts';

describe('an address', () => {
  // Without a port the default applies. "::1" splits into more than two parts at its colons, so
  // all of it is the host.
  test.each([
    [' play.example ', { host: 'play.example', port: 25565 }],
    ['play.example:7', { host: 'play.example', port: 7 }],
    ['[::1]:25570', { host: '::1', port: 25570 }],
    ['::1', { host: '::1', port: 25565 }],
  ])('%s is understood', (text, expected) => {
    expect(parseServerAddress(text)).toEqual(expected);
  });

  // "1e3" would be 1000 for Number(), but only one to five digits are accepted. 70000 has five
  // digits and fails at the range check instead.
  test.each([
    ['[::1', 'Invalid bracketed address: [::1'],
    ['host:0', 'Invalid port in server address: host:0'],
    ['host:70000', 'Invalid port in server address: host:70000'],
    ['host:1e3', 'Invalid port in server address: host:1e3'],
    [':25565', 'Invalid server address: :25565'],
  ])('%s is refused', (text, message) => {
    expect(() => parseServerAddress(text)).toThrow(message);
  });
});

describe('a server', () => {
  // Mixes good and bad values: a maximum that is no number, a player who is no object and an icon
  // that is no data URL.
  const status = {
    description: { text: 'Hi', extra: [{ text: '!' }] },
    players: { online: 3, max: 'many', sample: [{ id: 'a', name: 'Alex' }, 'odd'] },
    version: { name: '1.21', protocol: 767 },
    favicon: 'https://elsewhere.example/icon.png',
  };
  // What remains of the status above: the maximum becomes 0, and the odd player and the icon are
  // dropped.
  const known = {
    description: status.description,
    players: { online: 3, max: 0, sample: [{ id: 'a', name: 'Alex' }] },
    version: status.version,
  };

  test('tells its status and how long it took', async () => {
    await using server = await GameServer.start({ status });
    expect(await pingServer(server.address)).toEqual({ ...known, ping: expect.any(Number) });
    // The port is sent with its high byte first.
    const port = [server.port >> 8, server.port & 0xff];
    // 0x13 is 19, the length of the handshake: 1 byte for the id, 5 for the protocol -1, 1 for the
    // host's length, 9 for the host, 2 for the port and 1 for the next state. The status request
    // 1, 0 follows, which makes 22 bytes with the length itself.
    const question = [0x13, 0, 0xff, 0xff, 0xff, 0xff, 0x0f, 9, ...Buffer.from('127.0.0.1')];
    expect([...server.received[0]!.subarray(0, 22)]).toEqual([...question, ...port, 1, 1, 0]);
  });

  test('that echoes a wrong ping has no response time', async () => {
    // Eight zero bytes differ from the time that was sent, so the status is kept but has no ping.
    await using server = await GameServer.start({ status, pong: Buffer.alloc(8) });
    expect(await pingServer(server.address)).toEqual(known);
  });

  // The first answer separates its fields by zero bytes and tells the version. The others separate
  // them by "§", which may also occur in the description, so the last two parts are the player
  // counts.
  test.each([
    [
      ['§1', 74, '1.6.4', '§aOld but gold', 3, 20].join('\0'),
      { description: '§aOld but gold', version: { name: '1.6.4', protocol: 74 } },
    ],
    ['A Server§3§20', { description: 'A Server' }],
    ['§aA §lServer§3§20', { description: '§aA §lServer' }],
  ])('of an old version answers %j', async (legacy, expected) => {
    await using server = await GameServer.start({ legacy });
    const players = { online: 3, max: 20, sample: [] };
    expect(await pingServer(server.address)).toEqual({ ...expected, players });
    // The first entry comes from the modern ping, which is tried before the legacy one.
    const asked = server.received[1]!;
    // The length is 25 for this host: 2 bytes for each of its 9 characters, and 7 for the protocol
    // byte, the host's two-byte length and the four-byte port.
    expect(asked.subarray(27, 30)).toEqual(Buffer.from([0, 7 + 2 * '127.0.0.1'.length, 74]));
    expect(asked.readInt32BE(asked.length - 4)).toBe(server.port);
  });

  // The legacy ping fails for these servers too, so the error of the first attempt must come
  // through. The 40,000 characters exceed the longest status that is accepted.
  test.each([
    ['closes', {}, 'Connection closed'],
    ['falls silent', { status: {}, silent: true }, 'Ping timed out'],
    ['sends too much', { status: 'x'.repeat(40_000) }, 'Bad status length'],
  ])('that %s fails with the error of the modern ping', async (_what, answers, message) => {
    await using server = await GameServer.start(answers);
    // Short only for the silent server: on a busy machine, any other one may be slow as well.
    const limitMs = 'silent' in answers ? 300 : 20_000;
    await expect(pingServer(server.address, { limitMs })).rejects.toThrow(message);
    // Both attempts reached the server, each over its own connection.
    expect(server.received).toHaveLength(2);
  });

  test('is found by the DNS record of its name, and is sent that name', async () => {
    await using server = await GameServer.start({ status });
    const dns = createSocket('udp4');
    const asked: string[] = [];
    dns.on('message', (question, { port }) => {
      // The header of a DNS message has 12 bytes; the name follows and ends with a zero byte.
      asked.push(question.toString('latin1', 12, question.indexOf(0, 12)));
      // This record comes first in the answer but has the higher priority number, so the ping
      // succeeds only if the records are sorted.
      const unused = srvRecord({ priority: 5, weight: 0, port: 1 });
      const used = srvRecord({ priority: 0, weight: 1, port: server.port });
      // Repeats the id of the question, then says: a response without error, one question and two
      // answers.
      const head = Buffer.from([...question.subarray(0, 2), 0x81, 0x80, 0, 1, 0, 2, 0, 0, 0, 0]);
      // The 5 covers the name's closing zero byte and the two bytes each of type and class.
      const name = question.subarray(12, question.indexOf(0, 12) + 5);
      dns.send(Buffer.concat([head, name, unused, used]), port, '127.0.0.1');
    });
    try {
      await once(dns.bind(0, '127.0.0.1'), 'listening');
      const resolver = new Resolver();
      resolver.setServers([`127.0.0.1:${dns.address().port}`]);
      expect(await pingServer('play.example', { resolver })).toMatchObject(known);
      expect(asked).toEqual(['\x0a_minecraft\x04_tcp\x04play\x07example']);
      // The handshake holds the name that was asked for, 12 characters long, and the default port
      // 25565 as 63 dd, not the target and port from the record.
      expect(server.received[0]!.toString('latin1')).toContain('\x0cplay.example\x63\xdd\x01');

      // An address with another port than the default is used as it is, so no second DNS question
      // is asked.
      await expect(pingServer('localhost:1', { resolver })).rejects.toThrow('ECONNREFUSED');
      expect(asked).toHaveLength(1);
    } finally {
      dns.close();
    }
  });
});

/** Answers the question's own name with a service on "localhost". */
function srvRecord(service: { priority: number; weight: number; port: number }): Buffer {
  // c0 0c points back to the name at byte 12 of the message. Type 33 is SRV, class 1 is the
  // internet, and 60 is the lifetime in seconds. The data has 17 bytes: 6 for the three numbers
  // written below and 11 for the encoded "localhost".
  const record = Buffer.from([0xc0, 12, 0, 33, 0, 1, 0, 0, 0, 60, 0, 17, 0, 0, 0, 0, 0, 0]);
  record.writeUInt16BE(service.priority, 12);
  record.writeUInt16BE(service.weight, 14);
  record.writeUInt16BE(service.port, 16);
  return Buffer.concat([record, Buffer.from('\x09localhost\0', 'latin1')]);
}

describe('the saved servers', () => {
  let directory: string;
  beforeEach(() => {
    directory = mkdtempSync(path.join(tmpdir(), 'servers-'));
    provideInstances(
      () =>
        ({
          getInstance: (id) => (id === 'one' ? { id, directory } : null),
        }) as Partial<Instances> as Instances,
    );
  });
  afterEach(() => rmSync(directory, { recursive: true }));

  test('are listed without the hidden ones', async () => {
    const servers: NbtSample[] = [
      { ip: 'hidden.example', hidden: true },
      { name: 'Home 🏠', ip: ' home.example ', icon: 'cG5n', acceptTextures: false },
      { name: 'Nowhere', ip: ' ' },
      { ip: 'bare.example' },
    ];
    writeFileSync(path.join(directory, 'servers.dat'), writeNbt({ servers }));
    // The indexes 1 and 3 are positions in the file's list: the hidden server and the one with a
    // blank address still count.
    expect(await listInstanceServers('one')).toEqual([
      {
        index: 1,
        name: 'Home 🏠',
        address: 'home.example',
        iconDataUrl: 'data:image/png;base64,cG5n',
        acceptTextures: false,
      },
      { index: 3, name: 'bare.example', address: 'bare.example' },
    ]);
  });

  test('are none where there is no list, or a damaged one', async () => {
    // Three causes give the same result: an unknown instance, a directory without the file and a
    // file that can't be read.
    expect(await listInstanceServers('other')).toEqual([]);
    expect(await listInstanceServers('one')).toEqual([]);
    writeFileSync(path.join(directory, 'servers.dat'), 'damaged');
    expect(await listInstanceServers('one')).toEqual([]);
  });
});
