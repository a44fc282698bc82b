import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { defaultSettings } from '../../../bridge/default-settings.ts';
import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { until } from '../../../tests/until.ts';
import { appSettings } from '../../core/settings.ts';
import { discordAddresses, DiscordClient } from './discord-client.ts';
import { DiscordPresence } from './discord-presence.ts';

interface ShownActivity {
  details: string;
  state?: string;
  timestamps: { start: number };
  assets: Record<string, string>;
}

/** The Discord program, as far as the launcher knows it. */
class FakeDiscord {
  readonly activities: ShownActivity[] = [];
  readonly sockets = new Set<Socket>();
  readonly #server: Server = createServer((socket) => this.#serve(socket));

  static async start(address: string): Promise<FakeDiscord> {
    const discord = new FakeDiscord();
    await once(discord.#server.listen(address), 'listening');
    return discord;
  }

  async stop(): Promise<void> {
    for (const socket of this.sockets) socket.destroy();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  get last(): string {
    const { details, state = '' } = this.activities.at(-1) ?? { details: 'nothing' };
    return `${details} ${state}`.trim();
  }

  #serve(socket: Socket): void {
    this.sockets.add(socket);
    socket.on('close', () => this.sockets.delete(socket));
    socket.on('data', (data) => {
      for (let at = 0; at < data.length; at += 8 + data.readUInt32LE(at + 4)) {
        const json = data.toString('utf8', at + 8, at + 8 + data.readUInt32LE(at + 4));
        const content = JSON.parse(json) as {
          client_id?: string;
          args: { activity: ShownActivity };
        };
        if (data.readUInt32LE(at) === 1) this.activities.push(content.args.activity);
        else if (content.client_id === '42') this.#sendInPieces(socket, { evt: 'READY' });
        else socket.end();
      }
    });
  }

  #sendInPieces(socket: Socket, content: object): void {
    const json = JSON.stringify(content);
    const header = Buffer.alloc(8);
    header.writeUInt32LE(1);
    header.writeUInt32LE(json.length, 4);
    socket.write(header.subarray(0, 5));
    setTimeout(() => socket.write(Buffer.concat([header.subarray(5), Buffer.from(json)])), 5);
  }
}

const vanilla = { id: 'one', name: 'O', type: 'custom', gameType: 'vanilla' } as InstanceRecord;
const pack = { id: 'two', name: 'My Pack', type: 'modpack', gameType: 'fabric' } as InstanceRecord;
const offline = { type: 'offline', username: 'Alex', uuid: 'a' } as AccountSummary;
const microsoft = { type: 'microsoft', username: 'Steve', uuid: 'b' } as AccountSummary;

let folder: string;
let address: string;
let clock: ManualClock;
let discord: FakeDiscord;
let presence: DiscordPresence;

beforeEach(async () => {
  Object.assign(appSettings, defaultSettings('linux'));
  folder = mkdtempSync(path.join(tmpdir(), 'discord-'));
  [address = ''] = discordAddresses(undefined, { XDG_RUNTIME_DIR: folder });
  clock = new ManualClock();
  discord = await FakeDiscord.start(address);
  presence = open('42');
});
afterEach(async () => {
  presence.stop();
  await discord.stop();
  rmSync(folder, { recursive: true });
});

const open = (applicationId: string) =>
  new DiscordPresence({
    applicationId,
    gameVersionOf: async () => '1.21',
    login: (id) => DiscordClient.login(id, [path.join(folder, 'nobody'), address]),
    clock,
  });
const untilShown = (text: string) => until(() => expect(discord.last).toBe(text));

test('Discord follows the player from game to game', async () => {
  presence.start();
  await untilShown('In the launcher');
  clock.advance(5000);
  presence.setLaunchingPresence(vanilla);
  await untilShown('Launching Minecraft O\u200b');
  presence.setGamePresence(vanilla, microsoft);
  await untilShown('Playing Minecraft Vanilla 1.21');
  expect(discord.activities.at(-1)).toMatchObject({
    timestamps: { start: clock.now() / 1000 },
    assets: { small_image: expect.stringMatching(/\/helm\/b\/64\.png$/), small_text: 'Steve' },
  });
  presence.setGamePresence(pack, offline);
  await untilShown('Playing Minecraft My Pack');
  expect(discord.activities.at(-1)!.assets.small_image).toBe('trw-head-alex');
  presence.clearGamePresence('two');
  await untilShown('Playing Minecraft Vanilla 1.21');
  presence.clearGamePresence('one');
  await untilShown('In the launcher');
});

test('an instance’s own setting for Discord wins over the general one', async () => {
  presence.start();
  await untilShown('In the launcher');
  presence.setGamePresence({ ...vanilla, disableDiscordRpc: true }, offline);
  appSettings.disableDiscordRpc = true;
  presence.reload();
  await until(() => expect(discord.sockets.size).toBe(0));
  expect(discord.last).toBe('In the launcher');

  presence.setGamePresence({ ...pack, disableDiscordRpc: false }, offline);
  await untilShown('Playing Minecraft My Pack');
  presence.clearGamePresence('two');
  await until(() => expect(discord.sockets.size).toBe(0));
});

test('a Discord that starts later, or again, is found', async () => {
  await discord.stop();
  presence.start();
  await until(() => expect(clock.waits).toEqual([30_000]));
  discord = await FakeDiscord.start(address);
  clock.advance(30_000);
  await untilShown('In the launcher');
  for (const socket of discord.sockets) socket.destroy();
  await until(() => expect(clock.waits).toEqual([30_000]));
  presence.setLaunchingPresence(pack);
  await untilShown('Launching Minecraft My Pack');
  expect(clock.waits).toEqual([]);
});

test('without an application id nothing connects, and a refused one is tried again later', async () => {
  open('').start();
  expect(discord.sockets.size).toBe(0);
  open('43').start();
  await until(() => expect(clock.waits).toEqual([30_000]));
});
