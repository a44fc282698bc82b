/*
 * Puts the running program through lost connections, a full disk, a kill and a missing drive, and
 * checks that the player is told and can go on. The tests share one program, one player and one
 * home folder, in which the games lie on a "drive" that is just a folder. Around each test,
 * `belongings` is read before and after: whatever was there must still be there unchanged.
 * Troubles are made by `services`, by a marker file or by renaming the drive, and are undone after
 * each test even if it failed.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import type { AppSettings } from '../../bridge/records/settings.ts';
import { writeLevelDat } from '../nbt.ts';
import { startServices, type Services } from '../services/all.ts';
import type { Trouble } from '../services/server.ts';
import { Player } from './player.ts';
import { Program, waitFor } from './program.ts';

let services: Services;
let program: Program;
let player: Player;
let home: string;

const inHome = (...names: string[]) => path.join(home, ...names);
/** The player keeps the games on a drive of their own. */
const inData = (...names: string[]) => inHome('drive/games', ...names);

beforeAll(async () => {
  services = await startServices();
  home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  // The data folder and the `boot.json` that points to it must exist before the program starts,
  // because it is to use them from its first start on.
  mkdirSync(inData(), { recursive: true });
  writeFileSync(inHome('boot.json'), JSON.stringify({ dataDir: inData() }));
  program = await startProgram();
  player = await Player.signedIn(program, 'bad-luck');
  await program.api((api) => api.settings.set({ minimizeOnLaunch: false }));
  await program.addInstance('Old harbour');
  mkdirSync(inData('instances/old-harbour/saves/Harbour/region'), { recursive: true });
  const world = writeLevelDat({ LevelName: 'Harbour', LastPlayed: 1_700_000_000_000n });
  // The world is written by hand, as no game is really played here. It gives `belongings`
  // something that would be missed.
  writeFileSync(inData('instances/old-harbour/saves/Harbour/level.dat'), world);
  writeFileSync(inData('instances/old-harbour/saves/Harbour/region/r.0.0.mca'), 'years of work');
  writeFileSync(inData('instances/old-harbour/options.txt'), 'fov:1');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

function startProgram(): Promise<Program> {
  // Node loads this module before the program's own code. The environment variable names the
  // marker file: the disk counts as full while that file exists.
  const fullDisk = pathToFileURL(path.join(import.meta.dirname, 'full-disk.ts'));
  const env = { TARNWICK_FULL_DISK: inHome('full'), NODE_OPTIONS: `--import=${fullDisk}` };
  return Program.start(services, { home, env });
}

/** Like a power cut, except that running games go on. */
async function kill(): Promise<void> {
  // This signal can't be caught, so the program gets no chance to save or tidy up. Waiting for its
  // end keeps two launchers from running on the same home folder.
  program.process.kill('SIGKILL');
  await program.ended;
}

async function startAgain(): Promise<void> {
  program = await startProgram();
  // The player object is replaced as well, since the old one belongs to the window of the ended
  // process.
  player = await player.goesOnWith(program);
  player.explainFailure(program);
}

const setDiskFull = () => writeFileSync(inHome('full'), '');
const makeRoom = () => rmSync(inHome('full'));
/**
 * Renaming makes the data folder's path disappear at once. `accounts.json`, `settings.json` and
 * `boot.json` lie outside the drive and stay readable.
 */
const unplug = () => renameSync(inHome('drive'), inHome('unplugged'));
const plugIn = () => renameSync(inHome('unplugged'), inHome('drive'));

const read = <T>(file: string) => JSON.parse(readFileSync(file, 'utf8')) as T;

/** All that the player would miss. Whatever happens, it may only grow. */
function belongings() {
  const saves = inData('instances/old-harbour/saves');
  const worlds = readdirSync(saves, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name));
  // The files of the saves are found by listing the folder, so a lost one is simply absent from
  // the result. These two are named outright: if one is gone, reading it throws.
  const files = [...worlds, inData('instances/old-harbour/options.txt'), inHome('accounts.json')];
  const { instances } = read<{ instances: InstanceRecord[] }>(inData('instances.json'));
  const settings = read<Partial<AppSettings>>(inHome('settings.json'));
  // The launcher's own notes.
  delete settings.lastNotifiedRelease;
  // These change whenever a new version is noticed, which has nothing to do with the test.
  delete settings.lastNotifiedSnapshot;
  // Files are keyed by path and instances by id, not kept in lists: an added one then doesn't
  // shift the others in the comparison.
  return {
    files: Object.fromEntries(files.map((file) => [file, readFileSync(file, 'latin1')])),
    instances: Object.fromEntries(
      instances.map(({ id, name, versionId, directory }) => [id, { name, versionId, directory }]),
    ),
    settings,
  };
}

let before: ReturnType<typeof belongings>;
beforeEach(() => {
  // Taken anew for each test, so instances that earlier tests created are guarded from then on
  // too.
  before = belongings();
  player.explainFailure(program);
});
afterEach(() => {
  // After a failed test, its trouble would otherwise go on in the next one.
  services.mojang.recover();
  services.resume();
  rmSync(inHome('full'), { force: true });
  // The drive has to be back before `belongings` reads from it.
  if (existsSync(inHome('unplugged'))) plugIn();
  // Extra keys on the left are allowed, so a test may add an instance. A key of `before` that is
  // missing or has another value fails.
  expect(belongings()).toMatchObject(before);
});

async function create(name: string, version: string): Promise<void> {
  await player.press('New instance');
  await player.fill('Instance Name', name);
  await player.press('Minecraft Version: Select Minecraft version');
  await player.press(version);
  await player.press('Create Instance');
  await player.seeNoDialog();
}

/** A card shows its buttons only under the pointer. */
async function pressOnCard(instance: string, button: string): Promise<void> {
  // Picks the card whose direct child carries the instance's name as its label, so the button of
  // another card can't be hit.
  const card = `.card:has(> [aria-label="${instance}"])`;
  await player.page.locator(card).hover();
  await player.page.locator(`${card} ::-p-text(${button})`).click();
}

/** Starts an installation, and waits until it is stuck at the version's largest file. */
async function untilStuck(version: string, trouble: Trouble, install: () => Promise<void>) {
  const file = `/v1/objects/${version}/client.jar`;
  // The trouble is set before the installation starts, or the file could already be through.
  services.mojang.trouble(file, trouble);
  await install();
  // `waitFor` goes on asking while it gets undefined, hence the `|| undefined` in place of false.
  // One request for the file shows that the download has reached it.
  await waitFor(file, async () => services.mojang.requestsTo(file).length > 0 || undefined);
}

const seeInstalled = (version: string) =>
  waitFor(
    `${version} to be installed`,
    async () => existsSync(inData('versions', version, `${version}.jar`)) || undefined,
  );

test('an installation can be repeated after the connection was lost', async () => {
  await player.press('Library');
  await untilStuck('1.20.1', 'hang', () => create('Stormy night', '1.20.1'));
  services.cutOff();
  await player.see('Stormy night: Could not reach the server. Check your internet connection');
  await player.take('line-installation');
  // Both troubles have to end before the retry: `recover` lifts the one on the file, `resume` the
  // cut connection.
  services.mojang.recover();
  services.resume();
  await player.press('Retry');
  await seeInstalled('1.20.1');
});

test('a search can be repeated after the connection was lost', async () => {
  await player.press('Content Hub');
  await player.see('Lantern Road');
  services.cutOff();
  await player.press('Mod');
  await player.see('Check your internet connection and try again.');
  await player.take('line-browsing');
  // The results of the earlier search must not stay below the message as if they were an answer to
  // the new one.
  expect(await player.page.$('::-p-text(Lantern Road)')).toBeNull();
  services.resume();
  await player.press('Try Again');
  await player.see('Lanterns Everywhere');
});

test('an installation that fails on a full disk says so, and can be repeated', async () => {
  let goOn = () => {};
  // Hands the promise's resolve function out, so that the test decides when the server sends the
  // rest of the file.
  const until = new Promise<void>((resolve) => (goOn = resolve));
  await player.press('Library');
  await untilStuck('1.12.2', { until }, () => create('Full moon', '1.12.2'));
  // The disk fills up while the download is held, so the failure comes in the middle of the
  // installation and not at its start.
  setDiskFull();
  goOn();
  await player.see(
    'Full moon: Could not write files to disk. Make sure you have enough free space',
  );
  await player.take('disk-installation');
  makeRoom();
  await player.press('Retry');
  await seeInstalled('1.12.2');
});

test('a setting that can’t be saved on a full disk says so', async () => {
  // Pressed twice in this test, the switch ends where it began. The comparison of the settings
  // afterwards relies on that.
  const press = () => player.page.locator('[role="switch"] ::-p-text(Minimize to Tray)').click();
  await player.press('Settings');
  await player.see('Choose your preferred language');
  setDiskFull();

  await press();
  await player.see('Make some room, and they are saved by themselves.');

  await player.take('disk-setting');
  // Room is made before the second press, so that this change can be saved.
  makeRoom();
  await press();
  await player.page.keyboard.press('Escape');
  await player.seeNoDialog();
});

test('a world that can’t be copied to a full disk says so', async () => {
  await player.press('Library');
  await player.press('Old harbour');
  await player.press('Worlds');
  await player.page.locator('li ::-p-text(Harbour)').click({ button: 'right' });
  await player.press('Copy to instance...');
  // The disk is filled only now, just before the copy is started by choosing an instance.
  setDiskFull();
  await player.page.locator('[role="dialog"] li button').click();
  await player.see('Could not write files to disk. Make sure you have enough free space');
  await player.take('disk-world');
  makeRoom();
  await player.pressInDialog('Close');
  await player.seeNoDialog();
  await player.press('Library');
});

test('an installation can be repeated after the launcher was killed', async () => {
  await untilStuck('23w51b', 'hang', () => pressOnCard('Latest Snapshot', 'Install'));
  await kill();
  // Otherwise the repeated installation would hang at the same file.
  services.mojang.recover();
  await startAgain();
  await player.press('Library');
  await player.see('Needs install');
  await player.take('killed-installation');
  await pressOnCard('Latest Snapshot', 'Install');
  await seeInstalled('23w51b');
});

test('a game goes on when the launcher is killed, and can be stopped by the next one', async () => {
  await pressOnCard('Old harbour', 'Play Now');
  // The next launcher learns of the game from this note. A kill before it is written would leave
  // nothing to find.
  await waitFor(
    'the note of the game',
    async () =>
      readFileSync(inHome('running-games.json'), 'utf8').includes('old-harbour') || undefined,
  );
  await kill();
  await startAgain();
  await player.press('Library');
  await player.see('Running');
  await player.take('killed-game');
  // The game outlived its launcher, so its console is opened from the new process, which didn't
  // start it.
  await pressOnCard('Old harbour', 'Console');
  await player.see('The launcher was started anew while the game ran.');
  await player.take('killed-console');
  await player.press('Stop');
  await player.see('Stopped');
  await player.page.keyboard.press('Escape');
  await player.seeNoDialog();
});

test('the launcher asks for the missing drive with its data, also at the start', async () => {
  unplug();
  await pressOnCard('Old harbour', 'Play Now');
  await player.see('Reconnect the drive');
  await player.take('drive-work');
  // A folder in its place would look as if all was lost.
  expect(existsSync(inHome('drive'))).toBe(false);
  plugIn();
  await player.press('Try Again');
  await player.see('Running');
  await player.take('drive-back');

  // A regular end this time: the second half is about a start without the drive, not about a
  // crash.
  expect(await program.quit()).toBe(0);
  unplug();
  await startAgain();
  await player.see('Reconnect the drive');
  await player.take('drive-start');
  expect(existsSync(inHome('drive'))).toBe(false);
  plugIn();
  await player.press('Try Again');
  await player.press('Library');
  await player.see('Old harbour');
});

test('an installation makes no other library when the drive with the data goes missing', async () => {
  let goOn = () => {};
  const until = new Promise<void>((resolve) => (goOn = resolve));
  // The instance is created through the bridge, not the page, and the download is held at the
  // largest file while the drive is still there.
  await untilStuck('b1.7.3', { until }, () =>
    program.api(async (api) => {
      const { versions } = await api.versions.getVanilla();
      const versionEntry = versions.find(({ id }) => id === 'b1.7.3')!;
      await api.instances.create({ name: 'Low tide', versionEntry });
    }),
  );
  unplug();
  goOn();
  // The path is the same as before, but the drive is now elsewhere. The jar therefore lands in a
  // new folder that the installation has made in the drive's place.
  await seeInstalled('b1.7.3');
  await player.see('Reconnect the drive');
  await player.press('Try Again');
  // A folder at the right path isn't enough: the launcher must still ask for the drive, and must
  // not begin an empty list of instances there.
  await player.see('Reconnect the drive');
  expect(existsSync(inData('instances.json'))).toBe(false);
  // The new folder has to go first, because a folder can't be renamed onto one that has files in
  // it.
  rmSync(inHome('drive'), { recursive: true });
  plugIn();
  await player.press('Try Again');
  await player.see('Low tide');
});
