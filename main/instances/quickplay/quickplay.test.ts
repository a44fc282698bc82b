import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { TINY_PICTURE, TINY_PICTURE_URL } from '../../../tests/tiny-picture.ts';
import { readWorldIcon } from '../../content/worlds/world-icon.ts';
import { registerInstanceManager, type InstanceManager } from '../records/instance-manager.ts';
import { isGone, QuickplayManager } from './quickplay-manager.ts';

let folder: string;
let clock: ManualClock;
/**
 * The callbacks in `open` read this and `goneWorlds` when they are called, so a test may assign
 * new arrays after it has opened the manager.
 */
let playing: string[];
let goneWorlds: string[];

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'quickplay-'));
  clock = new ManualClock();
  playing = [];
  goneWorlds = [];
});
afterEach(() => rmSync(folder, { recursive: true }));

const file = () => path.join(folder, 'quick_play.json');
const runsDir = () => path.join(folder, 'runs');

/**
 * Opening twice in one test acts as a restart: the second manager knows only what the first one
 * wrote to the same file.
 */
function open(): QuickplayManager {
  const manager = new QuickplayManager({
    file: file(),
    runsDir: runsDir(),
    isPlaying: (id) => playing.includes(id),
    isGone: async (_instanceId, world = '') => goneWorlds.includes(world),
    clock,
  });
  manager.initialize();
  return manager;
}

const ids = (manager: QuickplayManager) => manager.getInstances('me').map(({ id }) => id);

/**
 * The clock moves first, so no two entries have the same time and "newest first" has only one
 * right answer.
 */
function play(manager: QuickplayManager, id: string, configId = 'one'): void {
  clock.advance(1);
  manager.addOrUpdateInstance('me', { id, type: 'singleplayer', configId });
}

describe('the list', () => {
  test('keeps eight, the pinned ones first, and survives a restart', () => {
    const manager = open();
    const told: string[][] = [];
    manager.onUpdate((_account, entries) => told.push(entries.map(({ id }) => id)));
    // Nine worlds are played in all, one more than fit. `c` is the oldest that isn't pinned, so it
    // drops out, while the older `a` and `b` stay.
    for (const id of ['a', 'b', 'c']) play(manager, id);
    for (const id of ['a', 'b']) manager.setPinned('me', { id, type: 'singleplayer' }, true);
    // Once more: behind the other.
    manager.setPinned('me', { id: 'a', type: 'singleplayer' }, false);
    // Pinning again gives `a` a new place at the end of the pinned ones, so `b` comes first from
    // here on.
    manager.setPinned('me', { id: 'a', type: 'singleplayer' }, true);
    for (const id of ['d', 'e', 'f', 'g', 'h', 'My World 1.20']) play(manager, id);

    const expected = ['b', 'a', 'My World 1.20', 'h', 'g', 'f', 'e', 'd'];
    expect(ids(manager)).toEqual(expected);
    expect(told.at(-1)).toEqual(expected);
    const again = open();
    expect(again.getInstances('me')).toEqual(manager.getInstances('me'));
    // The first entry is `b`. It was pinned second and keeps its number 2 although `a` has been
    // unpinned and pinned since; numbers aren't dealt out anew.
    expect(again.getInstances('me')[0]!.pinnedIndex).toBe(2);
    expect(again.getInstances('somebody else')).toEqual([]);
  });

  test('tells the same world in two instances apart', () => {
    const manager = open();
    // The third play meets the entry of the first, with the same id and instance, and updates it.
    // That leaves two entries, not three.
    for (const configId of ['one', 'two', 'one']) play(manager, 'world', configId);
    expect(ids(manager)).toEqual(['world', 'world']);
    // The type differs from the entry's on purpose: the entry of instance `two` must go all the
    // same, and the one of instance `one` must stay.
    manager.removeInstance('me', { id: 'world', type: 'realms', configId: 'two' });
    const left = manager.getInstances('me').map((entry) => entry.javaInstance?.configId);
    expect(left).toEqual(['one']);
  });

  test('has one entry for a friend’s world in the local network, whatever its address now is', () => {
    const manager = open();
    const join = (id: string, name = 'Alex - City', configId = 'one') =>
      manager.addOrUpdateInstance('me', { id, name, type: 'multiplayer', configId });
    // A world opened to the local network gets another port each time, and its host may get
    // another address. The name and the instance are what tell that it is the same one.
    join('192.168.0.7:51234');
    manager.setPinned('me', { id: '192.168.0.7:51234', type: 'multiplayer' }, true);
    join('192.168.0.9:30000');
    // The entry has taken over the new address and kept its pin. A second entry would have left
    // the pin on an address that no longer answers.
    expect(manager.getInstances('me')).toMatchObject([{ id: '192.168.0.9:30000', pinned: true }]);
    // Each of these four differs in one point that must prevent merging: another world name,
    // another instance, the port 25566, and an address just outside the private range, which
    // begins at 172.16. With the first entry that makes five.
    join('192.168.0.9:40000', 'Alex - Island');
    join('192.168.0.9:40001', 'Alex - City', 'two');
    join('192.168.0.9:25566');
    join('172.15.0.9:40000');
    expect(ids(manager)).toHaveLength(5);
  });

  test('takes changes of an entry; an empty icon removes the old one', () => {
    const manager = open();
    play(manager, 'world');
    const entry = { id: 'world', type: 'singleplayer' } as const;
    manager.updateInstance('me', entry, { name: 'Home', customizedIcon: 'data:' });
    // The name isn't among these changes, so it must survive them. The empty icon has to remove
    // the property itself, not store an empty string.
    manager.updateInstance('me', entry, { customizedIcon: '', letterGlyphVisible: true });
    const [changed] = manager.getInstances('me');
    expect(changed).toMatchObject({ name: 'Home', letterGlyphVisible: true });
    expect(changed).not.toHaveProperty('customizedIcon');
  });

  test('forgets worlds that are gone', async () => {
    const manager = open();
    for (const id of ['kept', 'gone']) play(manager, id);
    // A server with the same id as the missing world. It must stay, since only a singleplayer id
    // names a world that can be gone.
    manager.addOrUpdateInstance('me', { id: 'gone', type: 'multiplayer', configId: 'two' });
    goneWorlds = ['gone'];
    await manager.forgetGone('me');
    const left = manager.getInstances('me').map(({ id, type }) => `${id} ${type}`);
    expect(left.toSorted()).toEqual(['gone multiplayer', 'kept singleplayer']);
  });

  test('guesses the type of old entries only', () => {
    const entry = { name: '', epochLastPlayedTimeMs: 1, source: 'Java' };
    const game = { gamemode: 'survival', type: 'singleplayer' };
    // None of these has a type of its own. The first two are guessed from the id, where a dot
    // suggests an address. The third id has a dot too, but the type noted in its `game` goes
    // before any guess.
    const entries = [
      { ...entry, id: 'mc.example' },
      { ...entry, id: 'World' },
      { ...entry, id: 'World 1.20', javaInstance: { configId: null, game } },
    ];
    writeFileSync(file(), JSON.stringify({ version: 2, quickPlayData: { me: entries } }));
    const types = open()
      .getInstances('me')
      .map(({ type }) => type);
    expect(types).toEqual(['multiplayer', 'singleplayer', 'singleplayer']);
  });

  // Broken JSON, another version of the format, and an entry without its fields.
  test.each(['{', '{"version":1,"quickPlayData":{}}', '{"version":2,"quickPlayData":{"me":[{}]}}'])(
    'starts empty from %s',
    (text) => {
      writeFileSync(file(), text);
      const manager = open();
      expect(ids(manager)).toEqual([]);
      // An unusable file must not block saving either: what is played next replaces it and is
      // there after a restart.
      play(manager, 'world');
      expect(ids(open())).toEqual(['world']);
    },
  );
});

describe('runs of games', () => {
  // Without `result` the game has noted nothing, and only the marker exists. The clock stands
  // still, so several runs in one test get file names that count up from the same millisecond.
  async function run(manager: QuickplayManager, instanceId: string, result?: string) {
    const { quickPlayPath } = await manager.generatePerRunQuickplayFiles(instanceId, 'me');
    if (result !== undefined) writeFileSync(quickPlayPath, result);
  }

  test('add the first world or server that they entered to the list, once they have ended', async () => {
    const manager = open();
    const server = { type: 'MULTIPLAYER', id: 'mc.example', name: 'Example', gamemode: 'creative' };
    // Only the first element counts; `later` must not reach the list.
    await run(manager, 'one', JSON.stringify([server, { id: 'later' }]));
    // Five runs, numbered 0 to 4 from the start time. Run 1 has a result without a world: it adds
    // nothing, but its files are deleted. Run 2 has no result and its game is over, so its marker
    // goes too.
    await run(manager, 'one', '[]');
    await run(manager, 'ended');
    await run(manager, 'two');
    await run(manager, 'two', 'half of a fi');
    playing = ['two'];
    await manager.processCompletedQuickplayRuns('me');

    expect(manager.getInstances('me')).toMatchObject([
      {
        id: 'mc.example',
        name: 'Example',
        type: 'multiplayer',
        javaInstance: { configId: 'one', game: { gamemode: 'creative' } },
      },
    ]);
    const start = clock.now();
    // Run 3 has noted nothing yet and its game still runs, so the marker waits. Run 4 has a result
    // that can't be parsed; the error is logged before anything is deleted, so both files remain.
    const left = [`${start + 3}.mcqpl`, `${start + 4}.json`, `${start + 4}.mcqpl`];
    expect((await readdir(runsDir())).sort()).toEqual(left);
  });

  test('count for the account that has played, even if another is active by the end', async () => {
    const manager = open();
    await run(manager, 'one', JSON.stringify([{ type: 'SINGLEPLAYER', id: 'World' }]));
    // The account given here is only the active one. The marker names `me`, and that decides whose
    // list gets the world.
    await manager.processCompletedQuickplayRuns('somebody else');
    expect(ids(manager)).toEqual(['World']);
    expect(manager.getInstances('somebody else')).toEqual([]);
  });

  test('keep the name of a server that only the launcher knows', async () => {
    const manager = open();
    const known = { address: 'mc.example', name: 'Example' };
    // The marker of both runs names the same known server. The second game went to another
    // address, so there the name that the game noted must win.
    for (const id of ['mc.example', 'other.example']) {
      const files = await manager.generatePerRunQuickplayFiles('one', 'me', known);
      const server = { type: 'MULTIPLAYER', id, name: 'Minecraft Server' };
      writeFileSync(files.quickPlayPath, JSON.stringify([server]));
    }
    await manager.processCompletedQuickplayRuns('me');
    const names = manager.getInstances('me').map(({ id, name }) => [id, name]);
    expect(Object.fromEntries(names)).toEqual({
      'mc.example': 'Example',
      'other.example': 'Minecraft Server',
    });
  });

  test('are forgotten with everything else', async () => {
    const manager = open();
    const told: string[] = [];
    await run(manager, 'one');
    play(manager, 'world');
    // Listens only from here on, so the one message comes from the clearing and not from `play`.
    manager.onUpdate((account, entries) => told.push(`${account}: ${entries.length}`));
    await manager.clearAllData();
    expect(told).toEqual(['me: 0']);
    expect([file(), runsDir()].filter((each) => existsSync(each))).toEqual([]);
    // The folder of runs is gone now; processing must end quietly instead of failing.
    await manager.processCompletedQuickplayRuns('me');
  });
});

/**
 * Offers `getInstances` and nothing else. A field given as `undefined` still replaces its default,
 * which is how a case below gets an instance that was never played.
 */
function registerInstances(...records: Partial<InstanceRecord>[]): void {
  const instances = records.map(
    (fields) => ({ id: 'one', lastPlayed: '2026-01-01', ...fields }) as InstanceRecord,
  );
  registerInstanceManager(
    () => ({ getInstances: () => instances }) as Partial<InstanceManager> as InstanceManager,
  );
}

// The second column is the one path that is created in the instance's folder, the third adds to
// its record. A missing `saves` proves a deletion only for an instance without a `lastPlayed`.
test.each([
  ['is there', 'saves/World', {}, false],
  ['was deleted', 'saves/Other', {}, true],
  ['lies on a drive that is away', 'mods', {}, false],
  ['was emptied with its instance', '', { lastPlayed: undefined }, true],
  ['is fetched before each game', 'saves/Other', { preLaunchCommand: 'fetch' }, false],
])('a world that %s counts as gone: $3', async (_, present, settings, expected) => {
  const directory = path.join(folder, 'one');
  mkdirSync(path.join(directory, present), { recursive: true });
  registerInstances({ directory, ...settings });
  expect(await isGone('one', 'World')).toBe(expected);
});

test('a world that is a link is not gone while the drive that it leads to is away', async () => {
  const directory = path.join(folder, 'one');
  mkdirSync(path.join(directory, 'saves'), { recursive: true });
  // The target is never created. A check that follows the link would find nothing and call the
  // world deleted, so the link itself has to count.
  symlinkSync(path.join(folder, 'away'), path.join(directory, 'saves/World'), 'junction');
  registerInstances({ directory });
  expect(await isGone('one', 'World')).toBe(false);
});

test('a deleted instance counts as gone, but not while the list of instances isn’t loaded', async () => {
  // An empty list looks the same as one that isn't loaded yet. Treating it as proof would wipe the
  // entries of every instance.
  registerInstances();
  expect(await isGone('two')).toBe(false);
  registerInstances({});
  expect([await isGone('one'), await isGone('two')]).toEqual([false, true]);
});

test('the picture of a world comes from its instance only', async () => {
  const instance = { directory: path.join(folder, 'one') } as InstanceRecord;
  mkdirSync(path.join(folder, 'one/saves/World'), { recursive: true });
  mkdirSync(path.join(folder, 'two'));
  for (const icon of ['one/saves/World/icon.png', 'two/icon.png']) {
    writeFileSync(path.join(folder, icon), TINY_PICTURE);
  }
  expect(await readWorldIcon(instance, 'World')).toBe(TINY_PICTURE_URL);
  // From `one/saves` this path leads to `two`, where a valid picture lies. Null shows that the
  // folder name can't lead out of the instance.
  expect(await readWorldIcon(instance, '../../two')).toBeNull();
  expect(await readWorldIcon(instance, 'None')).toBeNull();
  // The same path gave a picture above, so the answer must follow the file as it is now. Two
  // million zero bytes are no picture.
  writeFileSync(path.join(folder, 'one/saves/World/icon.png'), new Uint8Array(2_000_000));
  expect(await readWorldIcon(instance, 'World')).toBeNull();
});
