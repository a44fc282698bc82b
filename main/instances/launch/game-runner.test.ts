/*
 * Tests how games are launched, watched, stopped and taken over, through the API that a page uses
 * and with real child processes. `beforeEach` wipes the data folder, writes one installed instance
 * named `one` with a tiny Java, and builds a new platform, page and runner on top. A test then
 * says with `plan` what the game does and with `update` how the instance is set, launches, and
 * waits for the collected state changes or for files left in the instance's folder. The cases
 * share these module variables and one data folder, so they must run one after another.
 * `afterEach` stops the games and waits for locks, so that the next wipe doesn't hit folders in
 * use.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { Resolver } from 'node:dns/promises';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { defaultSettings } from '../../../bridge/default-settings.ts';
import type { Api } from '../../../bridge/api.ts';
import type { GameStateChanged, LaunchAfterInstall } from '../../../bridge/records/game.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstancePatch, InstanceRecord } from '../../../bridge/records/instances.ts';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { whileFilesAreHeld } from '../../../tests/held-files.ts';
import { logged } from '../../../tests/logged.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { writeLevelDat, writeNbt } from '../../../tests/nbt.ts';
import { openPage } from '../../../tests/page.ts';
import { jar } from '../../../tests/services/archives.ts';
import { javaHome } from '../../../tests/services/java-runtimes.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { until } from '../../../tests/until.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { getRunningImports } from '../../content/imports/running-imports.ts';
import { markedWhile } from '../../core/broken-off-copy.ts';
import { runDataDirStartup } from '../../core/data-dir/startup.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import {
  ACCOUNTS_FILE,
  ASSETS_DIR,
  DATA_DIR,
  INSTANCES_DIR,
  INSTANCES_FILE,
  LIBRARIES_DIR,
  RUNNING_GAMES_FILE,
  VERSIONS_DIR,
} from '../../core/paths.ts';
import { THREAT_DATA } from '../../content/malware/threat-data.ts';
import { isAnyInstanceLocked, withWorldsLock } from '../../core/instance-lock.ts';
import { setQuitting } from '../../core/quitting.ts';
import { restart } from '../../core/restart.ts';
import { appSettings } from '../../core/settings.ts';
import { setMainWindow } from '../../core/windows/main-window.ts';
import { TrayManager } from '../../core/windows/tray.ts';
import type { JavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { markVersionManaged } from '../../gamefiles/versions/version-folders.ts';
import type { PlatformWindow } from '../../platform/platform.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { getDiscordPresence } from '../discord/discord-presence.ts';
import { getInstallationManager } from '../install/installation-manager.ts';
import {
  createInstanceManager,
  getInstanceManager,
  registerInstanceManager,
} from '../records/instance-manager.ts';
import { autoLaunchInstance } from './auto-launch.ts';
import { GameRunner, registerGameRunner } from './game-runner.ts';
import { registerGameRequests } from './requests.ts';

// Tests start shells and processes and sleep for real, which can outlast Vitest's default limits
// on a busy machine. `afterEach` needs the longer time too, since it waits for commands that run
// after a game.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 });

/**
 * Lies inside the data folder, so a test may delete it or take away its right to run: the next
 * `beforeEach` writes it anew.
 */
const java = path.join(DATA_DIR, 'java/bin/java');
/**
 * Commands around the game run in this folder, which is why tests look here for files that a
 * command has named without a path.
 */
const gameDir = path.join(INSTANCES_DIR, 'one');

/**
 * The order of the game arguments matters. Tests read a value as the argument that follows its
 * flag, and the quick play file as the very last argument, so a new pair belongs before `--note`.
 * The `${...}` parts are plain text here, which the launcher fills in.
 */
const version: VersionJson = {
  id: 'tiny',
  type: 'release',
  mainClass: 'net.minecraft.client.main.Main',
  arguments: {
    game: [
      '--username',
      '${auth_player_name}',
      '--accessToken',
      '${auth_access_token}',
      '--world',
      '${quickPlaySingleplayer}',
      '--note',
      '${quickPlayPath}',
    ],
    jvm: ['-cp', '${classpath}'],
  },
  libraries: [],
  assets: 'tiny',
  assetIndex: { id: 'tiny', url: '', sha1: '', size: 0 },
  javaVersion: { component: 'java-runtime-gamma', majorVersion: 17 },
};

let platform: RecordingPlatform;
let api: Api;
let changes: GameStateChanged[];
/**
 * A test that plays a restart of the launcher puts its new runner here, so that `afterEach` stops
 * the games which that runner knows.
 */
let runner: GameRunner;

/**
 * Lets a test see that Java is not updated while a game runs, but once after it.
 */
let javaUpdates: JavaRuntimeManager['installUpdates'];
/**
 * Has just the methods that a test passes, plus `installUpdates`, which a runner calls after a
 * game. The cast hides the gap from the type checker, so a call of another method throws.
 */
const javaWith = (parts: Partial<JavaRuntimeManager>) =>
  ({ installUpdates: async () => {}, ...parts }) as JavaRuntimeManager;

// Files are written before the managers start, since these read them. The listener for state
// changes comes last, so `changes` holds nothing from the setup.
beforeEach(async () => {
  // `force` lets this pass when there is no folder yet.
  rmSync(DATA_DIR, { recursive: true, force: true });
  for (const [name, content] of Object.entries(javaHome('17'))) {
    write(path.join(DATA_DIR, 'java', name), content as string);
  }
  // `writeFileSync` creates files without the right to be executed, and the system would refuse to
  // start the game.
  chmodSync(java, 0o755);
  write(path.join(VERSIONS_DIR, 'tiny/tiny.json'), JSON.stringify(version));
  write(path.join(VERSIONS_DIR, 'tiny/tiny.jar'), 'jar');
  write(path.join(ASSETS_DIR, 'indexes/tiny.json'), '{"objects":{}}');
  write(path.join(gameDir, 'options.txt'), '');
  // `javaPath` spares the launches a Java runtime of the launcher's own. The test of a slow
  // runtime installation has to clear it first.
  const instance: InstanceRecord = {
    id: 'one',
    name: 'One',
    type: 'custom',
    versionId: 'tiny',
    gameType: 'vanilla',
    minecraftVersion: 'tiny',
    directory: gameDir,
    createdAt: new Date(0).toISOString(),
    playTime: 0,
    javaPath: java,
    compatibilityMode: true,
  };
  write(INSTANCES_FILE, JSON.stringify({ instances: [instance] }));
  // Changes the shared object in place, because other modules have imported that very object. The
  // platform is fixed, so the defaults don't depend on the machine that runs the tests.
  Object.assign(appSettings, defaultSettings('linux'), { preferDedicatedGpu: false });

  platform = new RecordingPlatform();
  api = openPage(platform);
  // Tests about the tray and about unseen crashes count on a window that is visible at the start.
  platform.windows.list()[0]!.show();
  registerInstanceManager(createInstanceManager);
  // The instance has a Java of its own.
  javaUpdates = vi.fn(async () => {});
  runner = new GameRunner({ java: javaWith({ installUpdates: javaUpdates }) });
  registerGameRunner(() => runner);
  await getInstanceManager().initialize();
  getAccountManager().loginOffline('Tester');
  registerGameRequests();
  changes = [];
  api.game.onStateChange((change) => changes.push(change));
});
// `stopAll` returns before the processes have ended, hence the wait for the count. The locks are
// checked after that, as a command may begin only once its game is over.
afterEach(async () => {
  runner.stopAll();
  await until(() => expect(runner.getRunningCount()).toBe(0));
  // A command after the game still writes into its folder.
  await until(() => expect(isAnyInstanceLocked()).toBe(false));
});

function write(file: string, content: string | Buffer): void {
  // Creates the folders above the file, so a test can name a path of any depth. An existing file
  // is replaced, which is how tests swap the version's description.
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/** What the game does, in the words of the tiny Java. */
function plan(game: object): void {
  // Replaces the whole earlier plan: a field left out now doesn't carry over from the game before.
  // Write it before the launch that it is meant for.
  write(path.join(gameDir, 'tiny-game.json'), JSON.stringify(game));
}

function update(patch: InstancePatch): void {
  getInstanceManager().updateInstance('one', patch);
}

/**
 * Covers the whole test, oldest first. `untilState('stopped')` is therefore met at once if an
 * earlier game of the same test has stopped already.
 */
const states = () => changes.map(({ state }) => state);
/** A busy machine takes its time to start a process. */
const untilState = (state: string) => until(() => expect(states()).toContain(state));
/**
 * Throws as long as the game hasn't written its file, so callers that don't know whether it has
 * begun pass this to `until`, which tries again.
 */
const startedWith = (): string[] =>
  (JSON.parse(readFileSync(path.join(gameDir, 'tiny-game-run.json'), 'utf8')) as { args: string[] })
    .args;
/**
 * Each running game has its folder for native libraries in here. An empty list tells that the
 * launcher has finished clearing up after the game.
 */
const binFolders = () => readdirSync(path.join(gameDir, 'bin'));

/** Writes what an earlier launcher has noted of a game that has ended since. */
function noteLeftGame(pid: number | undefined): void {
  // Holds just enough to pass `isNote`, such as an account that is an empty object. The text in
  // `processStart` matches no real process, so whatever has this id now is not the game. The odd
  // directory marks the note for `isNoted`, and shows that commands run in the instance's present
  // folder rather than the noted one.
  const note = {
    instance: { ...getInstanceManager().getInstance('one')!, directory: '/moved/since' },
    account: {},
    startTime: 0,
    pid,
    processStart: 'before the power cut',
    nativesDir: path.join(gameDir, 'bin/old'),
  };
  // `GameNotes.load` reads the list from the key `games`. An undefined process id vanishes in the
  // JSON, and the note is then ignored.
  write(RUNNING_GAMES_FILE, JSON.stringify({ games: [note] }));
}
/**
 * Games launched within a test are noted with the real folder, so they don't count here.
 */
const isNoted = () => readFileSync(RUNNING_GAMES_FILE, 'utf8').includes('/moved/since');

test('a game runs from the launch to its end', async () => {
  const noted = JSON.stringify([{ type: 'singleplayer', id: 'World', name: 'World' }]);
  plan({ lines: ['Hello', 'World'], stayMs: 50 });
  // Single quotes keep the shell from removing the double quotes of the JSON, so the file can be
  // compared with the text as it is.
  update({ postExitCommand: `echo '${noted}' > ended.json` });
  // The answer comes once the game has started and not when it ends, which leaves time to ask
  // about the running game.
  expect(await api.game.launch('one')).toEqual({ success: true });
  expect(await api.game.isRunning('one')).toBe(true);
  expect(await api.game.getSession('one')).toHaveProperty('startTime');
  expect(javaUpdates).not.toHaveBeenCalled();
  await untilState('stopped');

  // Compares the exact list, so a state that is told twice or out of order fails as well.
  expect(states()).toEqual(['scanning', 'preparing', 'launching', 'running', 'stopped']);
  expect(await api.game.getSession('one')).toEqual({
    state: 'stopped',
    exitCode: 0,
    lines: ['Hello', 'World'],
  });
  const args = startedWith();
  expect(args[args.indexOf('--username') + 1]).toBe('Tester');
  // The last argument is the file in which the game notes what is played.
  expect(path.dirname(args.at(-1)!)).toBe(path.join(DATA_DIR, 'quickplay/java'));
  expect(getInstanceManager().getInstance('one')).toMatchObject({ sessionCount: 1 });
  await until(() => expect(binFolders()).toEqual([]));
  // Read without a wait of its own: the command must have ended by the time the folder for native
  // libraries is gone.
  expect(readFileSync(path.join(gameDir, 'ended.json'), 'utf8').trim()).toBe(noted);
  await until(() => expect(javaUpdates).toHaveBeenCalledOnce());
});

test('the access token reaches the game, but neither its console nor the launcher’s log and notes', async () => {
  const token = vi.spyOn(getAccountManager(), 'getAccessToken').mockReturnValue('very-secret');
  // Also runs when an expectation fails, so later tests don't launch with this token.
  onTestFinished(() => token.mockRestore());
  // Stays long enough for the log and the notes to be read while the game runs. `afterEach` ends
  // it.
  plan({ lines: ['Signed in with very-secret'], stayMs: 60_000 });
  expect(await api.game.launch('one')).toEqual({ success: true });
  const printed = ['Signed in with <REDACTED_TOKEN>'];
  await until(async () => expect(await api.game.getLog('one')).toEqual(printed));
  // The arguments that the game receives hold the real token. Only what the launcher shows, logs
  // or saves has it replaced or left out.
  expect(startedWith()).toContain('very-secret');
  expect(logged()).toContain('--accessToken <REDACTED_TOKEN>');
  expect(logged()).not.toContain('very-secret');
  const notes = readFileSync(RUNNING_GAMES_FILE, 'utf8');
  // Finding the player's name first proves that the account was noted at all. Otherwise the next
  // check would also pass for notes without any account.
  expect(notes).toContain('Tester');
  expect(notes).not.toContain('very-secret');
});

// `ip` is the one server that the player has saved. The launch goes to mc.example, so
// other.example leaves it unsaved and its name is noted, while mc.example itself makes the note
// superfluous.
test.each([
  ['is noted if it is not saved yet', 'other.example', { address: 'mc.example', name: 'Example' }],
  ['is not noted if the player has saved the server', 'mc.example', undefined],
])('the name of a server %s', async (_, ip, server) => {
  write(path.join(gameDir, 'servers.dat'), writeNbt({ servers: [{ name: 'Mine', ip }] }));
  plan({ stayMs: 60_000 });
  const target = { type: 'multiplayer', identifier: 'mc.example', name: 'Example' } as const;
  expect(await api.game.launchQuickplay('one', target)).toEqual({ success: true });
  const runs = path.join(DATA_DIR, 'quickplay/java');
  // The data folder was wiped before the test, so the one file in here belongs to this launch.
  const [marker] = readdirSync(runs);
  expect(JSON.parse(readFileSync(path.join(runs, marker!), 'utf8')).server).toEqual(server);
});

test('a game starts right into a world also when the setting for quick play is off', async () => {
  // Turns off the note of what is played, as the last line of the test shows, but not the jump
  // into a world that the player has chosen.
  appSettings.disableQuickplay = true;
  const target = { type: 'singleplayer', identifier: 'World', name: 'World' } as const;
  expect(await api.game.launchQuickplay('one', target)).toEqual({ success: true });
  const args = await until(startedWith);
  expect(args[args.indexOf('--world') + 1]).toBe('World');
  expect(existsSync(path.join(DATA_DIR, 'quickplay/java'))).toBe(false);
});

// Each row gives the instance's Minecraft version, the version that owns the jar, and the expected
// arguments. In the second row the instance's version is no known number, and the launcher goes by
// the jar's 1.16.5 instead.
test.each([
  ['1.16.5', 'tiny', ['--server', 'play.example', '--port', '7']],
  ['My own', '1.16.5', ['--server', 'play.example', '--port', '7']],
  // From here on the game looks it up.
  ['1.17', 'tiny', ['--server', 'mc.example']],
])('%s gets the server address that it needs', async (minecraftVersion, jar, expected) => {
  write(path.join(VERSIONS_DIR, 'tiny/tiny.json'), JSON.stringify({ ...version, jar }));
  // The client jar is looked for under the name in `jar`. Without this file the launch would be
  // refused before any arguments are built.
  write(path.join(VERSIONS_DIR, jar, `${jar}.jar`), 'jar');
  // The DNS service record leads from mc.example to play.example on port 7. Versions before 1.17
  // get that result as `--server play.example --port 7`, and 1.17 gets the name mc.example
  // unchanged.
  const record = { name: 'play.example', port: 7, priority: 0, weight: 0 };
  // Replaced on the prototype, so it also applies to a resolver that the launcher creates itself,
  // and no test asks a real name server.
  vi.spyOn(Resolver.prototype, 'resolveSrv').mockResolvedValue([record]);
  update({ minecraftVersion });
  const target = { type: 'multiplayer', identifier: 'mc.example', name: 'Example' } as const;
  expect(await api.game.launchQuickplay('one', target)).toEqual({ success: true });
  const args = await until(startedWith);
  // Takes everything from `--server` to the end, so a superfluous `--port` after it would fail the
  // test.
  expect(args.slice(args.indexOf('--server'))).toEqual(expected);
});

describe('a launch into a world', () => {
  const level = (DataVersion: number) => writeLevelDat({ DataVersion });
  // One above 3465, the number that counts as the same version as 1.20.1. So 1.20.1 must not open
  // this world directly.
  const newer = { 'level.dat': level(3466) };

  // After the title come the instance's version, the files in the world's folder and the expected
  // value of `--world`. An empty value means that the game begins with its menu. For example, 3466
  // under 1.20.1 gives an empty value, but under 1.20.4 it gives `World`.
  test.each<[string, string, Record<string, string | Buffer>, string]>([
    ['of a newer version begins with the menu, where the game warns', '1.20.1', newer, ''],
    ['of the same version goes there', '1.20.1', { 'level.dat': level(3465) }, 'World'],
    ['of a newer version goes there, if the game itself warns', '1.20.4', newer, 'World'],
    [
      'that is damaged begins with the menu, if its backup is of a newer version',
      '1.20.1',
      { 'level.dat': 'damaged', 'level.dat_old': level(3466) },
      '',
    ],
    ['that nobody can read begins with the menu', '1.20.1', { 'level.dat': 'damaged' }, ''],
    ['that is gone leaves it to the game to say so', '1.20.1', {}, 'World'],
  ])('%s', async (_, minecraftVersion, files, world) => {
    // Without files, not even the world's folder is created, which is the case of the world that
    // is gone.
    for (const [name, content] of Object.entries(files)) {
      write(path.join(gameDir, 'saves/World', name), content);
    }
    update({ minecraftVersion });
    const target = { type: 'singleplayer', identifier: 'World', name: 'World' } as const;
    expect(await api.game.launchQuickplay('one', target)).toEqual({ success: true });
    const args = await until(startedWith);
    expect(args[args.indexOf('--world') + 1]).toBe(world);
    // What the player enters from the menu is noted all the same.
    expect(path.dirname(args.at(-1)!)).toBe(path.join(DATA_DIR, 'quickplay/java'));
  });
});

// With a hint, the game names its report in the output. Without one, the launcher has to find the
// new file in the folder itself.
test.each(['crash-reports/crash-1.txt', undefined])(
  'a crash comes with its reasons and its report (the game names the file: %s)',
  async (crashHint) => {
    const reports: string[] = [];
    api.game.onCrashDetected(({ content }) => reports.push(content));
    plan({
      files: { 'crash-reports/crash-1.txt': 'What happened to Tester' },
      errors: [
        'java.lang.OutOfMemoryError: Java heap space',
        `#@!@# Game crashed! #@!@# ${crashHint ?? ''}`,
      ],
      exitCode: 1,
    });
    // On a busy machine, the game could crash before the launcher looks for reports.
    update({ wrapperCommand: 'while [ ! -e watched ]; do sleep 0.05; done; %command%' });
    // Returns while the wrapper still loops, so the game has not begun yet. The file written next
    // lets it go.
    await api.game.launch('one');
    write(path.join(gameDir, 'watched'), '');
    await untilState('crashed');
    // Demands exactly one report, with the player's name replaced before it reaches the page.
    expect(reports).toEqual(['What happened to <REDACTED_USERNAME>']);
    const findings = [{ id: 'out_of_memory', actions: [] }];
    // Spreading `undefined` adds nothing, so in the second run the change must come without a
    // `crashHint`.
    expect(changes.at(-1)).toEqual({
      instanceId: 'one',
      state: 'crashed',
      exitCode: 1,
      ...(crashHint && { crashHint }),
      findings,
    });
    // The session keeps the findings, for a page that opens after the crash was told.
    expect((await api.game.getSession('one')).findings).toEqual(findings);
  },
);

test('Discord hears of a game until it has ended, and of a launch that fails or is stopped', async () => {
  const presence = getDiscordPresence();
  const starts = vi.spyOn(presence, 'setLaunchingPresence');
  const runs = vi.spyOn(presence, 'setGamePresence');
  const ends = vi.spyOn(presence, 'clearGamePresence');
  // Counts launches announced, games shown and presences cleared, over the whole test. The full
  // game makes it 1, 1, 1. The stopped launch adds an announcement and a clearing, giving 2, 1, 2.
  // The last launch fails before it is announced and is cleared all the same, giving 2, 1, 3.
  const calls = () => [starts, runs, ends].map(({ mock }) => mock.calls.length);
  plan({ stayMs: 50 });
  await api.game.launch('one');
  await until(() => expect(calls()).toEqual([1, 1, 1]));
  update({ preLaunchCommand: 'sleep 30' });
  // Not awaited, since the pre-launch command would hold up the answer for 30 seconds. It is
  // stopped below.
  const stopped = api.game.launch('one');
  await until(() => expect(calls()).toEqual([2, 1, 1]));
  await api.game.stop('one');
  await stopped;
  expect(calls()).toEqual([2, 1, 2]);
  update({ installComplete: false });
  await api.game.launch('one');
  expect(calls()).toEqual([2, 1, 3]);
});

test('a game starts although a file lies where server resource packs belong', async () => {
  // No folder of this name can be created over the file, and that failure must not end the launch.
  write(path.join(gameDir, 'server-resource-packs'), '');
  plan({});
  expect(await api.game.launch('one')).toEqual({ success: true });
});

test('a game gets the safe FreeType before all options that may name another', async () => {
  const name = 'org.lwjgl:lwjgl-freetype:3.3.3';
  const safe = mavenPath('org.lwjgl:lwjgl-freetype:3.4.3-mojang-2.15.0:natives-linux');
  write(path.join(LIBRARIES_DIR, mavenPath(name)), 'jar');
  // The newer native library lies on disk already, so the launch needs no download. Its `.so` has
  // to be unpacked, and the option then names the unpacked file.
  write(path.join(LIBRARIES_DIR, safe), await jar({ 'libfreetype.so': '' }));
  write(
    path.join(VERSIONS_DIR, 'tiny/tiny.json'),
    JSON.stringify({ ...version, libraries: [{ name }] }),
  );
  plan({});
  await api.game.launch('one');
  await untilState('stopped');
  // Being first matters because Java takes the last of several `-D` options with the same name.
  // One that the player sets comes later and wins.
  expect(startedWith()[0]).toMatch(/^-Dorg\.lwjgl\.freetype\.libname=.*\.so$/);
});

test('nobody repairs or installs an instance while it plays', async () => {
  plan({ lines: ['Ready'], stayMs: 30_000 });
  await api.game.launch('one');
  const refusal = { success: false, error: 'Instance is running: one' };
  expect(await api.game.repair('one')).toEqual(refusal);
  expect(await api.game.install('one')).toEqual(refusal);
  // Also where the caller has not asked whether a game runs.
  const install = getInstallationManager().installVanilla({ instanceId: 'one' });
  // `toMatchObject`, because the manager's own result may carry more fields than the answer to a
  // page.
  expect(await install).toMatchObject(refusal);
});

test('a modded instance whose version has lost the loader gets it back before the game starts', async () => {
  // Answers on this machine in place of the loader's public service, so the profile is known and
  // no network is needed.
  const service = await new StandIn('fabric-meta').start();
  onTestFinished(() => service.stop());
  replaceEndpoints({ FABRIC_META_BASE_URL: service.url });
  const libraries = [{ name: 'net.fabricmc:fabric-loader:1' }];
  service.get('/versions/loader/tiny/1/profile/json', { ...version, libraries });
  const loader = path.join(LIBRARIES_DIR, 'net/fabricmc/fabric-loader/1/fabric-loader-1.jar');
  // With the library in place, the version's description is the one thing left to restore.
  write(loader, 'jar');
  markVersionManaged('tiny');
  // The record now claims a loader that the version's description doesn't list. This contradiction
  // is what the launch has to notice.
  update({ gameType: 'fabric', loaderVersion: '1' });
  plan({ stayMs: 60_000 });
  expect(await api.game.launch('one')).toEqual({ success: true });
  const args = await until(startedWith);
  // The class path is a single argument with all paths joined, hence a search within the text.
  expect(args[args.indexOf('-cp') + 1]).toContain(loader);
});

test('an instance shows the options for Java that it runs with', async () => {
  const shown = async () => (await api.game.getDefaultJvmArgs('one')).args;
  expect(await shown()).toContain('-XX:+UseG1GC');
  appSettings.defaultOptions = { jvmArgs: ['-Xmx4G', '-XX:+UseZGC'] };
  // The player's own garbage collector pushes out the default options as a whole, and the memory
  // limit is not listed. With only a memory limit, as below, the defaults stay.
  expect(await shown()).toEqual(['-XX:+UseZGC']);
  appSettings.defaultOptions = { jvmArgs: ['-Xmx4G'] };
  expect(await shown()).toContain('-XX:+UseG1GC');
});

test('an instance counts as installed only while all files of its version are there', async () => {
  const isInstalled = async (id = 'one') => {
    // The runner remembers the result of its check of the files. Without this line, the answer
    // after the folder is deleted could still be the one from before.
    runner.invalidateVerificationCache();
    return (await api.game.isInstalled(id)).installed;
  };
  expect(await isInstalled()).toBe(true);
  update({ installComplete: false });
  expect(await isInstalled()).toBe(false);
  update({ installComplete: true });
  rmSync(VERSIONS_DIR, { recursive: true });
  expect(await isInstalled()).toBe(false);
  // Nobody needs a network to know that nothing was ever installed.
  replaceEndpoints({ VANILLA_MANIFEST_URL: 'http://127.0.0.1:9' });
  expect(await isInstalled('latest-release')).toBe(false);
});

describe('a launch is refused', () => {
  // Gives `undefined` for a launch that succeeds. A failure without a code becomes `no code`, so
  // that it can't be mistaken for a success.
  const refused = async (id: string) => {
    const result = await api.game.launch(id);
    return result.success ? undefined : (result.code ?? 'no code');
  };

  test('when the instance starts or runs already, or is unknown, which is no crash', async () => {
    // Not awaited, so that the second launch meets one that is still starting. The third, after
    // the wait, meets a running game.
    const first = api.game.launch('one');
    expect(await refused('one')).toBe('INSTANCE_ALREADY_RUNNING');
    await first;
    expect(await refused('one')).toBe('INSTANCE_ALREADY_RUNNING');
    expect(await refused('two')).toBe('INSTANCE_NOT_FOUND');
    expect(states()).not.toContain('crashed');
  });

  test('while the files of an imported instance arrive', async () => {
    let arrive = () => {};
    // A promise runs its function at once, so `arrive` is the real `resolve` before anything can
    // call it.
    const arrival = new Promise<void>((resolve) => (arrive = resolve));
    const copying = getRunningImports().copyInto('one', () => arrival);
    expect(await refused('one')).toBe('INSTALL_IN_PROGRESS');
    arrive();
    await copying;
    expect(await refused('one')).toBeUndefined();
  });

  test.each([
    ['the launcher was killed while files were copied', () => new Promise<void>(() => {})],
    ['not all files could be copied', () => Promise.reject(new Error('The disk is full'))],
  ])('once, when %s', async (_, end) => {
    const { directory } = getInstanceManager().getInstance('one')!;
    // Waits until the copy has begun and not until it ends, which in the first case never happens.
    // The second case fails on purpose, hence the empty `catch`.
    await new Promise<void>((begin) => {
      markedWhile(directory, () => (begin(), end())).catch(() => {});
    });
    // A shortcut has no page that could show the warning.
    await runDataDirStartup();
    await autoLaunchInstance('one', 'second-instance');
    // The launch by the shortcut above must not use up the warning. The first launch from a page
    // gets it, and the second goes ahead.
    expect(await refused('one')).toBe('COPY_BROKEN_OFF');
    expect(await refused('one')).toBeUndefined();
  });

  test('when the folder of a played instance is gone, until there is one', async () => {
    plan({});
    expect(await refused('one')).toBeUndefined();
    await untilState('stopped');
    // The launcher still clears up in the folder after `stopped`. Deleting it earlier would
    // collide with that.
    await until(() => expect(binFolders()).toEqual([]));
    rmSync(gameDir, { recursive: true });
    expect(await refused('one')).toBe('INSTANCE_FOLDER_MISSING');
    // A refused launch must not create the folder again: an empty one would count as present, and
    // the next launch would go ahead without the player's worlds.
    expect(existsSync(gameDir)).toBe(false);
    // Its drive may sleep, and only a player who starts the game must wait for that.
    expect(await api.game.isInstalled('one')).toEqual({ installed: true });
    update({ installComplete: false });
    // Without the folder, the launcher leaves the question open here rather than answer `false`.
    expect(await api.game.isInstalled('one')).not.toHaveProperty('installed');
    update({ installComplete: true });
    mkdirSync(gameDir);
    expect(await refused('one')).toBeUndefined();
  });

  test.each([
    ['without an account', () => getAccountManager().logout()],
    [
      'with an account whose session is over',
      () => {
        const account = { id: 'a', type: 'microsoft', username: 'Alex', uuid: 'a' };
        // The saved account has a name but no tokens, and `initialize` makes the manager read it
        // from the file.
        write(ACCOUNTS_FILE, JSON.stringify({ accounts: [account], activeAccountId: 'a' }));
        getAccountManager().initialize();
      },
    ],
  ])('%s', async (_, lose) => {
    lose();
    expect(await refused('one')).toBe('ACCOUNT_NOT_FOUND');
    // A launch without a usable account is turned down before any state is told, so the page shows
    // no crash for it.
    expect(changes).toEqual([]);
  });

  const versionIsLost =
    "The files of this instance's version are missing or damaged, and could not be restored. Check your connection and repair the instance, or choose another version for it. Its worlds are still there.";
  // Within this block `jar` is the path of the client and hides the imported helper of the same
  // name.
  const jar = path.join(VERSIONS_DIR, 'tiny/tiny.jar');
  const json = path.join(VERSIONS_DIR, 'tiny/tiny.json');
  // Starts from `version` and not from the file, so each call drops the changes of an earlier one.
  const rewrite = (changed: Partial<VersionJson>) =>
    write(json, JSON.stringify({ ...version, ...changed }));
  // The size matches the three bytes of `jar` that `beforeEach` writes. A row that says 4 instead
  // makes the same file count as cut off.
  const client = { url: 'http://127.0.0.1:9/client.jar', sha1: '', size: 3 };

  // Each row has a title, the damage, the expected code and the message for the player. Whether
  // the description names a download decides between two codes for an absent jar: with one it is
  // `DOWNLOAD_INCOMPLETE`, without one `DOWNLOAD_UNRECOVERABLE`.
  test.each<[string, () => void, string, string]>([
    [
      'the installation is not complete',
      () => update({ installComplete: false }),
      'DOWNLOAD_INCOMPLETE',
      'This instance did not finish installing. Repair it to download the missing files.',
    ],
    [
      'a new version is being installed into it',
      () => {
        const installations = getInstallationManager();
        const finding = vi.spyOn(getInstanceManager(), 'findVersionToInstall');
        // A search that never ends keeps the installation under way for as long as the launch is
        // tried.
        finding.mockReturnValue(new Promise(() => {}));
        void installations.installVanilla({ instanceId: 'one' });
        // The installation would otherwise go on and still hold the instance in later tests.
        onTestFinished(() => installations.cancelAndWait('one'));
      },
      'DOWNLOAD_INCOMPLETE',
      'This instance did not finish installing. Repair it to download the missing files.',
    ],
    ['the jar is gone for good', () => rmSync(jar), 'DOWNLOAD_UNRECOVERABLE', versionIsLost],
    [
      'the jar is missing',
      () => (rmSync(jar), rewrite({ downloads: { client } })),
      'DOWNLOAD_INCOMPLETE',
      'The client JAR is missing. Repair the instance to restore it.',
    ],
    [
      'the jar is cut off',
      () => rewrite({ downloads: { client: { ...client, size: 4 } } }),
      'DOWNLOAD_INCOMPLETE',
      'The client JAR is corrupted or incomplete. Repair the instance to restore it.',
    ],
    [
      'a library is missing',
      () => rewrite({ libraries: [{ name: 'a:b:1' }, { name: 'c:d:1' }] }),
      'DOWNLOAD_INCOMPLETE',
      'Game libraries are missing (2). Repair the instance to restore them.',
    ],
    [
      'the log configuration is missing, with which old versions are safe',
      () =>
        rewrite({ logging: { client: { argument: '', type: '', file: { ...client, id: 'a' } } } }),
      'DOWNLOAD_INCOMPLETE',
      'Game libraries are missing (1). Repair the instance to restore them.',
    ],
    [
      'Java is missing',
      () => rmSync(java),
      'JAVA_NOT_FOUND',
      `Custom Java executable not found at "${java}". Please verify the path in instance settings.`,
    ],
    [
      'Java may not be run',
      () => chmodSync(java, 0o644),
      'LAUNCH_BLOCKED',
      'Your system refused to start the game. Restart the launcher and try again.',
    ],
    [
      'the description names no class to start, and nobody has a better one',
      () => rewrite({ mainClass: ' ' }),
      'VERSION_NOT_RESOLVED',
      versionIsLost,
    ],
  ])('when %s', async (_, damage, code, error) => {
    damage();
    expect(await api.game.launch('one')).toMatchObject({ success: false, code, error });
    // Unlike a refusal, a failed launch is told as a crash. The code -1 stands where no process
    // has ended, and the message travels as the hint.
    const end = { state: 'crashed', exitCode: -1, crashHint: error };
    expect(changes.at(-1)).toEqual({ instanceId: 'one', ...end });
    expect(await api.game.getSession('one')).toMatchObject(end);
    // The instance must be free again, or the player could not retry after a repair.
    expect(runner.isLaunchingOrRunning('one')).toBe(false);
  });
});

test('a missing wrapper command is named, without the advice to repair the game', async () => {
  update({ wrapperCommand: '/missing/wrapper' });
  // `toEqual` also fails if a `code` comes along, so this checks that the error is passed on as
  // plain text.
  const error = 'spawn /missing/wrapper ENOENT';
  expect(await api.game.launch('one')).toEqual({ success: false, error });
});

describe('a bad mod', () => {
  const mod = path.join(gameDir, 'mods/tlskincape.jar');

  // In the second case the mod doesn't exist when the launch begins. The mods must therefore be
  // checked after the pre-launch command.
  test.each([
    ['', () => write(mod, 'mod')],
    [
      ', also if the pre-launch command has fetched it',
      () => update({ preLaunchCommand: 'mkdir mods && echo mod > mods/tlskincape.jar' }),
    ],
  ])('is removed before the game starts, and the window stays open to say so%s', async (_, add) => {
    add();
    plan({ stayMs: 60_000 });
    const [window] = platform.windows.list();
    setMainWindow(window!);
    expect(await api.game.launch('one')).toEqual({ success: true });
    await untilState('running');
    expect(existsSync(mod)).toBe(false);
    // A launch usually hides the window while the game runs. Here it has to stay, as the player
    // should learn what was removed.
    expect(window).toMatchObject({ isVisible: true, isMinimized: false });
    expect(await api.game.takeRemovedMods()).toMatchObject([{ reason: 'incompatible-name' }]);
    // Taking the list empties it, so a second page doesn't repeat the message.
    expect(await api.game.takeRemovedMods()).toEqual([]);
  });

  test.each([
    ['malicious', 'evil.jar', 'MALICIOUS_MOD'],
    ['malicious, but switched off', 'evil.jar.disabled', undefined],
    ['only incompatible', 'tlskincape.jar', undefined],
  ])('that can’t be deleted stops the launch only if dangerous: %s', async (_, name, code) => {
    write(path.join(gameDir, 'mods', name), 'mod');
    const known = THREAT_DATA.malwareSha1 as string[];
    known.push(createHash('sha1').update('mod').digest('hex'));
    // The list is shared with the launcher's code, so the entry has to go again. `pop` is right as
    // long as nothing else is added after it.
    onTestFinished(() => void known.pop());
    const answer = await whileFilesAreHeld(() => api.game.launch('one'));
    expect(answer).toMatchObject(code ? { code, details: name } : { success: true });
  });
});

describe('the command after a game', () => {
  // Every command appends a line of its own, so the order of the lines is the order in which the
  // commands got there.
  const steps = () => readFileSync(path.join(gameDir, 'steps'), 'utf8').trim().split('\n');
  // Progress of a launch reaches the page in the field `crashHint`, although nothing has crashed.
  const waiting = 'Waiting for the post-exit command';
  // The half second gives a launch that doesn't wait the time to overtake, which would show in the
  // order of the lines.
  const hooks = {
    preLaunchCommand: 'echo fetch >> steps',
    postExitCommand: 'sleep 0.5; echo put away >> steps',
  };

  test('ends before the pre-launch command of the next game begins', async () => {
    const postExitCommand = 'while [ ! -e seen ]; do sleep 0.5; done; echo put away >> steps';
    update({ ...hooks, postExitCommand });
    plan({ stayMs: 50 });
    await api.game.launch('one');
    await untilState('stopped');
    // Asked for while the post-exit command still runs. The steps are read once the lock on the
    // worlds is free, and by then `put away` must be among them.
    const stepsOnceFree = withWorldsLock('one', steps);
    plan({ stayMs: 60_000 });
    const next = api.game.launch('one');
    const isWaiting = until(() =>
      expect(changes.map(({ crashHint }) => crashHint)).toContain(waiting),
    );
    // The command loops until this file exists. Writing it in `finally` ends the loop even if the
    // expectation fails, so that `afterEach` doesn't wait in vain.
    await isWaiting.finally(() => write(path.join(gameDir, 'seen'), ''));
    expect(await next).toEqual({ success: true });
    expect(steps()).toEqual(['fetch', 'put away', 'fetch']);
    expect(await stepsOnceFree).toContain('put away');
  });

  test('doesn’t wait for a world that is being copied, nor does the next game', async () => {
    const copied = Promise.withResolvers<void>();
    // Holds the lock on the worlds as a long copy would, until `copied` is resolved.
    void withWorldsLock('one', () => copied.promise);
    update({ ...hooks, postExitCommand: 'echo put away >> steps' });
    plan({ stayMs: 50 });
    await api.game.launch('one');
    await untilState('stopped');
    const next = api.game.launch('one');
    // Looks at three lines only, because the second game is short and its own post-exit command
    // may already have added a fourth.
    const haveRun = until(() =>
      expect(steps().slice(0, 3)).toEqual(['fetch', 'put away', 'fetch']),
    );
    await haveRun.finally(copied.resolve);
    await next;
  });

  test('does not delay a next game without a pre-launch command', async () => {
    // With no pre-launch command there is nothing that has to come after the sleeping command, so
    // the next game starts beside it.
    update({ postExitCommand: hooks.postExitCommand });
    plan({ stayMs: 50 });
    await api.game.launch('one');
    await untilState('stopped');
    await api.game.launch('one');
    expect(changes.map(({ crashHint }) => crashHint)).not.toContain(waiting);
  });

  test('delays the next game by ten minutes at most', async () => {
    const timers = new ManualClock();
    // Only the repeating timer is driven by hand. Everything else keeps real time, which the
    // processes need.
    const clock: Clock = { ...systemClock, every: (ms, run) => timers.every(ms, run) };
    runner = new GameRunner({ java: javaWith({}), clock });
    update({ ...hooks, postExitCommand: 'while [ ! -e closed ]; do sleep 0.1; done' });
    plan({ stayMs: 50 });
    await runner.launch('one');
    await untilState('stopped');
    // Passes before the next launch is asked for, so the ten minutes count from the earlier game
    // and not from the new launch.
    timers.advance(10 * 60_000);
    const next = runner.launch('one');
    const hasStarted = until(() => expect(runner.isRunning('one')).toBe(true));
    await hasStarted.finally(() => write(path.join(gameDir, 'closed'), ''));
    await next;
  });

  /** A shell around the game has ended, and what it has started in the background goes on. */
  async function leaveGame(background: string): Promise<void> {
    // `detached` makes the shell the leader of a process group of its own. The shell ends at once,
    // but the group with its id lives on as long as the background command.
    const shell = spawn('/bin/sh', ['-c', `(${background}) &`], { cwd: gameDir, detached: true });
    await once(shell, 'exit');
    noteLeftGame(shell.pid);
  }

  test('is run at the next start when the launcher has ended before the game', async () => {
    await leaveGame('sleep 1; echo saved >> steps');
    update(hooks);
    runner = new GameRunner({ java: javaWith({}) });
    await runner.takeOver();
    // Asked for before the startup has run, and still its pre-launch command has to come after
    // what the left game and its post-exit command write.
    const launch = runner.launch('one');
    await runDataDirStartup();
    await launch;
    expect(steps()).toEqual(['saved', 'put away', 'fetch']);
    // Once is enough.
    expect(isNoted()).toBe(false);
  });

  test('of an earlier game is not run while the next game is played', async () => {
    // Such as a browser that the game has opened.
    await leaveGame('while [ ! -e closed ]; do sleep 0.1; done');
    update({ postExitCommand: hooks.postExitCommand });
    plan({ stayMs: 60_000 });
    runner = new GameRunner({ java: javaWith({}) });
    await runner.takeOver();
    await runDataDirStartup();
    await runner.launch('one');
    // Ends the leftover process in the middle of the next game. Its note goes, but the command is
    // not made up for.
    write(path.join(gameDir, 'closed'), '');
    await until(() => expect(isNoted()).toBe(false));
    // A command would hold this lock while it runs. With the lock in hand, the absence of the file
    // is no matter of timing.
    await withWorldsLock('one', () => expect(existsSync(path.join(gameDir, 'steps'))).toBe(false));
  });

  // The second column tells whether the command is made up for. One that switches off or suspends
  // the computer is not, as it would do so right after the start. The last row is run because a
  // pre-launch command may depend on it. The texts are merely echoed, so nothing is shut down.
  test.each([
    ['copy the worlds', true, {}],
    ['shutdown now', false, {}],
    ['tell application "System Events" to shut down', false, {}],
    ['rundll32 powrprof.dll,SetSuspendState 0,1,0', false, {}],
    ['put away && shutdown now', true, { preLaunchCommand: 'true' }],
  ])('"%s" is run at the next start: %s', async (command, isMadeUpFor, others) => {
    await leaveGame('true');
    update({ postExitCommand: `echo '${command}' >> steps`, ...others });
    runner = new GameRunner({ java: javaWith({}) });
    await runner.takeOver();
    await runDataDirStartup();
    await until(() => expect(isNoted()).toBe(false));
    // Without both waits, a file that is only late would pass for a command that was not run.
    await until(() => expect(isAnyInstanceLocked()).toBe(false));
    expect(existsSync(path.join(gameDir, 'steps'))).toBe(isMadeUpFor);
  });
});

test('the end of a left game is noticed without a window, which would load the instances', async () => {
  plan({ stayMs: 60_000 });
  await runner.launch('one');
  // The note is written only after the start of the process has been looked up, so the file may
  // not hold the id at first.
  const pid = await until(() => {
    const noted = /"pid": ?(\d+)/.exec(readFileSync(RUNNING_GAMES_FILE, 'utf8'));
    expect(noted).not.toBeNull();
    return Number(noted![1]);
  });
  // Brings a manager whose `initialize` is not called, as after a start without a window. The new
  // runner has to manage without loaded instances.
  registerInstanceManager(createInstanceManager);
  runner = new GameRunner({ java: javaWith({}) });
  await runner.takeOver();
  await runDataDirStartup();
  expect(runner.isRunning('one')).toBe(true);
  process.kill(pid);
  await until(() => expect(runner.isRunning('one')).toBe(false));
});

test('a program that has got the process id of a left game is not taken for that game', async () => {
  // A living process with the noted id. Only the start that was noted tells it from the game.
  const program = spawn('sleep', ['60']);
  onTestFinished(() => void program.kill());
  noteLeftGame(program.pid);
  runner = new GameRunner({ java: javaWith({}) });
  await runner.takeOver();
  expect(runner.isRunning('one')).toBe(false);
  await runDataDirStartup();
  await until(() => expect(isNoted()).toBe(false));
});

describe('stopping', () => {
  test('ends a launch before the game starts, together with its pre-launch command', async () => {
    // The sleep is a child of the command's shell, and `wait` keeps that shell alive. Ending the
    // shell alone would leave the sleep behind, which is what its id in the file lets the test
    // check.
    update({ preLaunchCommand: 'sleep 30 & echo $! > sleeper; wait' });
    const launch = api.game.launch('one');
    const sleeper = await until(() => {
      const pid = Number(readFileSync(path.join(gameDir, 'sleeper'), 'utf8'));
      // The file exists a moment before it is filled, and an empty text becomes 0.
      expect(pid).toBeGreaterThan(0);
      return pid;
    });
    // A window that opens now shows what can be stopped.
    expect(await api.game.getRunning()).toEqual(['one']);
    expect(await api.game.getSession('one')).toEqual({ state: 'launching', lines: [] });
    await api.game.stop('one');
    // A launch that the player stops is no failure, so the page has no error to show.
    expect(await launch).toEqual({ success: true });
    expect(await api.game.getRunning()).toEqual([]);
    // Signal 0 sends nothing and just asks whether the process exists. `ESRCH` says that it is
    // gone.
    await until(() => expect(() => process.kill(sleeper, 0)).toThrow('ESRCH'));
    expect(states()).toEqual(['scanning', 'preparing', 'launching', 'stopped']);
    expect(existsSync(path.join(gameDir, 'tiny-game-run.json'))).toBe(false);
  });

  test('does not wait for a Java runtime that is being installed', async () => {
    const slowJava: Partial<JavaRuntimeManager> = {
      isInstalled: () => false,
      expectMajor() {},
      // Never settles, so the launch can end only if stopping breaks off the wait.
      downloadComponent: () => new Promise(() => {}),
    };
    runner = new GameRunner({ java: javaWith(slowJava) });
    // Registered again together with the requests, so that the page's calls reach the new runner.
    registerGameRunner(() => runner);
    registerGameRequests();
    update({ javaPath: undefined });
    const launch = api.game.launch('one');
    await until(() => expect(changes.at(-1)?.crashHint).toBe('Installing Java runtime'));
    await api.game.stop('one');
    expect(await launch).toEqual({ success: true });
    expect(states().at(-1)).toBe('stopped');
  });

  test.each<InstancePatch>([
    {},
    { wrapperCommand: '%command%; true' },
    { wrapperCommand: 'env' },
    { javaPath: path.join(gameDir, 'java.sh') },
  ])('ends the game together with its wrapper: %j', async (around) => {
    // A game that still saves its world when the shell around it has gone.
    plan({ lines: ['Ready'], stayMs: 30_000 });
    const script = path.join(gameDir, 'java.sh');
    // Some shells replace themselves with their last command. The `true` after the game keeps this
    // one in between as a parent.
    write(script, `#!/bin/sh\n"${java}" "$@"\ntrue\n`);
    chmodSync(script, 0o755);
    update(around);
    await api.game.launch('one');
    await until(async () => expect(await api.game.getLog('one')).toEqual(['Ready']));
    const file = path.join(gameDir, 'tiny-game-run.json');
    // The id of the game itself, which differs from that of the wrapper the launcher has started.
    const { pid } = JSON.parse(readFileSync(file, 'utf8')) as { pid: number };
    await api.game.stop('one');
    await untilState('stopped');
    // Checked without waiting: `stopped` may be told only when the game itself is gone.
    expect(() => process.kill(pid, 0)).toThrow('ESRCH');
    expect(states()).not.toContain('crashed');
  });

  test('lets a game finish saving its world', async () => {
    // Saving takes 15 seconds, which pass at once. A game that isn't saving is killed after ten.
    let waitedMs = 0;
    const clock: Clock = {
      ...systemClock,
      // Adds up the waits that the launcher asks for and lets them pass at once. Up to a sum of
      // 15,000 ms, each wait touches the world's file, the sign that the game is still saving.
      // Beyond that, `saved` appears and waits take real time again.
      after(ms, run) {
        waitedMs += ms;
        const isSaved = waitedMs > 15_000;
        write(path.join(gameDir, isSaved ? 'saved' : 'saves/World/level.dat'), '');
        return systemClock.after(isSaved ? ms : 0, run);
      },
    };
    runner = new GameRunner({ java: javaWith({}), clock });
    plan({ lines: ['Ready'], stayMs: 60_000 });
    const save = 'while [ ! -e saved ]; do sleep 0.1; done; touch ended';
    // The shell ignores the polite signal to end and goes on until `saved` exists. If it were
    // killed by force before that, `ended` would never be written.
    update({ wrapperCommand: `trap "" TERM; %command%; ${save}` });
    await runner.launch('one');
    await until(() => expect(runner.getLogBuffer('one')).toEqual(['Ready']));
    runner.stop('one');
    await until(() => expect(runner.isRunning('one')).toBe(false));
    expect(existsSync(path.join(gameDir, 'ended'))).toBe(true);
  });
});

test('a crash while no window is open is told to the next window, once', async () => {
  plan({ errors: ['java.lang.OutOfMemoryError: Java heap space'], exitCode: 1 });
  const [window] = platform.windows.list();
  setMainWindow(window!);
  window!.hide();
  await api.game.launch('one');
  await untilState('crashed');
  // A page that runs unseen doesn't take it from the window.
  expect(await api.game.takeUnseenCrashes()).toEqual(['one']);
  window!.show();
  expect(await api.game.takeUnseenCrashes()).toEqual(['one']);
  expect(await api.game.takeUnseenCrashes()).toEqual([]);
});

test('a crash is told to the new page with which a minimised window may come back', async () => {
  plan({ stayMs: 100, exitCode: 1 });
  const [window] = platform.windows.list();
  setMainWindow(window!);
  // Plays a window whose page starts anew when it is restored. A crash told only to the page
  // before would be lost.
  vi.spyOn(window!, 'restore').mockImplementation(() => {
    window!.hide();
    window!.show();
  });
  await api.game.launch('one');
  await untilState('crashed');
  expect(await api.game.takeUnseenCrashes()).toEqual(['one']);
});

test('the output of the last game is gone after a launch that failed, and stays after one that was refused', async () => {
  plan({ lines: ['Ready'] });
  await api.game.launch('one');
  await untilState('stopped');
  // Applies to the next call only, so this one launch finds no account and is refused, while the
  // launch after it finds the account again.
  vi.spyOn(getAccountManager(), 'getActiveAccount').mockReturnValueOnce(null);
  await api.game.launch('one');
  const session = () => api.game.getSession('one');
  expect(await session()).toEqual({ state: 'stopped', exitCode: 0, lines: ['Ready'] });
  update({ installComplete: false });
  await api.game.launch('one');
  expect(await session()).toMatchObject({ state: 'crashed', lines: [] });
});

test.each<[string, (window: PlatformWindow) => void]>([
  ['closed', (window) => expect(runner.closeAfterLastGame(window)).toBe(true)],
  ['in the tray', (window) => window.hide()],
])(
  'a launch that fails while the window is %s brings it back, and is told there',
  async (_, leave) => {
    const [window] = platform.windows.list();
    setMainWindow(window!);
    vi.spyOn(getAccountManager(), 'getActiveAccount').mockReturnValueOnce(null);
    const launch = api.game.launch('one');
    // Happens while the launch is still under way. A launch already counts as a game here, which
    // is why `closeAfterLastGame` agrees.
    leave(window!);
    const answer = await launch;
    expect(answer).toMatchObject({ success: false, code: 'ACCOUNT_NOT_FOUND' });
    expect(window!.isVisible).toBe(true);
    // The failure is kept for the window, with the same content as the answer to the page that had
    // asked.
    expect(await api.game.takeFailedStarts()).toEqual([
      { instanceId: 'one', instanceName: 'One', failure: answer },
    ]);
  },
);

test('a launch that the player stops leaves the window in the tray', async () => {
  const [window] = platform.windows.list();
  setMainWindow(window!);
  const launch = api.game.launch('one');
  window!.hide();
  await api.game.stop('one');
  expect(await launch).toEqual({ success: true });
  // Only a failure brings the window back. Here the player has ended the launch and expects
  // nothing.
  expect(window!.isVisible).toBe(false);
});

test('a game that a shortcut cannot start is left to the main window, once', async () => {
  await runDataDirStartup();
  await autoLaunchInstance('one', 'cold-start');
  await untilState('running');
  expect(await api.game.takeFailedStarts()).toEqual([]);
  runner.stopAll();
  await untilState('stopped');

  rmSync(path.join(VERSIONS_DIR, 'tiny/tiny.jar'));
  // The files were found complete for the first game, and that result must go before the deleted
  // jar can be noticed.
  runner.invalidateVerificationCache();
  const [window] = platform.windows.list();
  setMainWindow(window!);
  let told = 0;
  api.game.onFailedStart(() => told++);
  await autoLaunchInstance('one', 'second-instance');
  expect(told).toBe(1);
  expect(states()).not.toContain('crashed');
  // The entry carries no `failure`, and no crash was told either: what happens next is up to the
  // main window.
  expect(await api.game.takeFailedStarts()).toEqual([{ instanceId: 'one', instanceName: 'One' }]);
  expect(await api.game.takeFailedStarts()).toEqual([]);
});

test('a game that was to start after its installation does so although its window is gone', async () => {
  const [window] = platform.windows.list();
  setMainWindow(window!);
  window!.show();
  const launch = vi.spyOn(runner, 'launch');
  /** The page that has asked ends meanwhile, and the next one knows nothing of it. */
  const installUnseen = async (next?: LaunchAfterInstall) => {
    // Not awaited, so that the page is replaced while the installation still runs.
    const installed = api.game.install('one', next);
    window!.hide();
    window!.show();
    expect(await installed).toEqual({ success: true });
  };
  // The page is still there to receive this answer and starts the game itself, so the runner must
  // not do it as well.
  expect(await api.game.install('one', { launch: true })).toEqual({ success: true });
  // The installation to wait for has just ended.
  const next = { launch: true, isUnderWay: true } as const;
  expect(await api.game.install('one', next)).toEqual({ success: false });
  await installUnseen();
  // Otherwise the window does it itself, or nobody has asked for it.
  expect(launch).not.toHaveBeenCalled();
  await installUnseen({ launch: true });
  await untilState('running');
  expect(launch).toHaveBeenCalledOnce();
});

test('a game that had to be installed first doesn’t start in the middle of a later one', async () => {
  const installed = Promise.withResolvers<InstallResult>();
  vi.spyOn(getInstallationManager(), 'getResult').mockReturnValue(installed.promise);
  const install = (id: string) => api.game.install(id, { launch: true, isUnderWay: true });
  plan({ stayMs: 60_000 });
  const earlier = install('latest-release');
  expect(await api.game.launch('one')).toEqual({ success: true });
  const later = install('latest-snapshot');
  // Both requests get the same result at the same moment. They differ only in that a game was
  // launched after the first and before the second, so just the first is overtaken.
  installed.resolve({ success: true, instanceId: '', instanceDir: '' });
  expect(await earlier).toMatchObject({ isOvertaken: true });
  expect(await later).not.toHaveProperty('isOvertaken');
});

describe('the launcher’s windows', () => {
  test('can be closed during a game: the launcher then quits after it', async () => {
    const [window] = platform.windows.list();
    // Without a game there is nothing to wait for, and the window may close in the usual way.
    expect(runner.closeAfterLastGame(window!)).toBe(false);
    plan({ stayMs: 300 });
    // Keeps the launch itself from hiding the window, so that what hides it is the call below.
    update({ launcherVisibility: 'keep' });
    await api.game.launch('one');
    expect(runner.closeAfterLastGame(window!)).toBe(true);
    expect([window!.isVisible, platform.app.quits]).toEqual([false, 0]);
    await untilState('stopped');
    await until(() => expect([window!.isVisible, platform.app.quits]).toEqual([false, 1]));
  });

  const visible = () => platform.windows.list().map((window) => window.isVisible);

  test.each([
    ['hidden in the tray', true, { isVisible: false, isMinimized: false }],
    ['minimised where there is no tray', false, { isVisible: true, isMinimized: true }],
  ])('are %s until the last game has ended', async (_, hasTray, whilePlaying) => {
    // Has to be set before the tray is created, which happens in the next line.
    platform.shell.hasTray = hasTray;
    await new TrayManager({ show: () => {}, showMinimized: () => {}, quit: () => {} }).create();
    plan({ stayMs: 100 });
    await api.game.launch('one');
    await untilState('running');
    const [window] = platform.windows.list();
    expect(window).toMatchObject(whilePlaying);
    await untilState('stopped');
    await until(() => expect(window).toMatchObject({ isVisible: true, isMinimized: false }));
    expect(platform.app.quits).toBe(0);
  });

  // The columns are the number of quits expected, the game's exit code and what the player does
  // during the game. The window must end up visible exactly when the launcher hasn't quit.
  test.each([
    ['close with the game', 1, 0, () => {}],
    ['come back to tell of a crash', 0, 1, () => {}],
    [
      'stay when the player brings one back',
      0,
      0,
      () => {
        const [window] = platform.windows.list();
        // Showing the window once cancels the plan to quit. Hiding it again doesn't bring that
        // plan back.
        window!.show();
        window!.hide();
      },
    ],
  ])('%s', async (_, quits, exitCode, meanwhile) => {
    plan({ stayMs: 100, exitCode });
    update({ launcherVisibility: 'close' });
    await api.game.launch('one');
    await untilState('running');
    meanwhile();
    await untilState(exitCode === 0 ? 'stopped' : 'crashed');
    // By then the launcher has dealt with the end of the game, so a count of 0 quits means more
    // than that it is too early.
    await until(() => expect(binFolders()).toEqual([]));
    await until(() => expect([platform.app.quits, visible()]).toEqual([quits, [quits === 0]]));
  });
});

// The last test, since nothing undoes `setQuitting`.
test('while the launcher quits, no game starts and the launcher does not restart', async () => {
  setQuitting();
  // Answers like a launch that was stopped, so no error appears while the windows go away.
  // `stopped` is the only state told, which shows that no preparation had begun.
  expect(await api.game.launch('one')).toEqual({ success: true });
  expect(states()).toEqual(['stopped']);
  restart();
  expect(platform.app.relaunches).toBe(0);
});
