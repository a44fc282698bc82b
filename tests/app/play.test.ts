/*
 * Plays games from installation to their end, and through crashes, repairs and restarts of the
 * launcher. `install` creates the instances, and a file named `tiny-game.json` in an instance's
 * folder sets what its game prints and how it ends. The order of the tests matters: the first
 * group creates `play-vanilla`, and later tests launch it again and count its sessions. Three of
 * them put a new launcher on the same home folder into `program`, so helpers and cleanup act on
 * the latest one.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { isThere } from '../../main/base/processes.ts';
import { findProgram } from '../programs.js';
import { startServices, type Services } from '../services/all.ts';
import { optifineInstaller } from '../services/optifine.ts';
import { OnlyBrowser } from './only-browser.ts';
import { Program, waitFor } from './program.ts';

const JAVA = findProgram('java');

let services: Services;
let program: Program;

beforeAll(async () => {
  services = await startServices();
  program = await Program.startForPlay(services);
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

type PlayedType = 'vanilla' | 'fabric' | 'forge' | 'neoforge';

const inData = (...names: string[]) => path.join(program.home, 'data', ...names);

/** Creates an instance and waits for its installation; returns how far that was at each report. */
function install(name: string, gameType: PlayedType): Promise<number[]> {
  return program.api(
    async (api, name: string, gameType: PlayedType) => {
      const percentages: number[] = [];
      const stopListening = api.installation.onProgress(({ overallPercentage }) =>
        percentages.push(overallPercentage),
      );
      // Set up before the instance is created, so that neither the end nor an error of the
      // installation is missed.
      const ended = new Promise<void>((resolve, reject) => {
        api.installation.onComplete(() => resolve());
        api.installation.onError(({ error }) => reject(new Error(error)));
      });
      const { versions } =
        gameType === 'vanilla'
          ? await api.versions.getVanilla()
          : await api.versions.getModded(gameType);
      // The list may start with a version of another type, so the first release is picked.
      const versionEntry = versions.find(({ type }) => type === 'release')!;
      const created = await api.instances.create({ name, versionEntry });
      // Checked before the wait, because a refused creation may report neither completion nor an
      // error.
      if (!created.success) throw new Error(created.error);
      await ended;
      stopListening();
      return percentages;
    },
    name,
    gameType,
  );
}

const launch = (id: string) => program.api((api, id: string) => api.game.launch(id), id);
const repair = (id: string) => program.api((api, id: string) => api.game.repair(id), id);
/**
 * Used with `toMatchObject`, so further fields are allowed, but the repair as a whole and that of
 * the content must both have succeeded.
 */
const REPAIRED = { success: true, contentRepairResult: { success: true } };
const session = (id: string) => program.api((api, id: string) => api.game.getSession(id), id);

test.each([
  ['vanilla', 'net.minecraft.client.main.Main'],
  ['fabric', 'net.fabricmc.loader.impl.launch.knot.KnotClient'],
  ['forge', 'cpw.mods.bootstraplauncher.BootstrapLauncher'],
  ['neoforge', 'cpw.mods.bootstraplauncher.BootstrapLauncher'],
] as const)('a %s instance is installed, played and stopped', async (gameType, mainClass) => {
  const percentages = await install(`Play ${gameType}`, gameType);
  // `toSorted` returns a copy, so this proves that progress never went back: 0, 40, 40, 100 would
  // pass, 0, 60, 40 would not.
  expect(percentages).toEqual(percentages.toSorted((a, b) => a - b));
  // An empty list counts as sorted as well, so some reports are required.
  expect(percentages.length).toBeGreaterThan(2);

  // The id comes from the name: `Play fabric` becomes `play-fabric`.
  const id = `play-${gameType}`;
  expect(await launch(id)).toEqual({ success: true });
  await waitFor(
    'the game to print',
    async () =>
      (await session(id)).lines.some((line) => line.includes('Setting user: Tester')) || undefined,
  );
  // Only this game may be running, which is why each round waits at its end until its game has
  // stopped.
  expect(await program.api((api) => api.game.getRunning())).toEqual([id]);
  const { args, env } = await program.runningGame(id);
  expect(args).toContain(mainClass);
  expect(env.MINECRAFT_JRE_LOCATION).toContain(inData('runtime'));

  await program.api((api, id: string) => api.game.stop(id), id);
  // A game that the player stopped didn't crash, so there must be no findings about it.
  expect(await program.untilGame(id, 'stopped')).not.toHaveProperty('findings');
});

test('an OptiFine installer from disk becomes an instance that plays and is repaired', async () => {
  const filePath = path.join(program.home, 'OptiFine.jar');
  writeFileSync(filePath, await optifineInstaller());
  const id = await program.api(async (api, filePath: string) => {
    const ended = new Promise<void>((resolve, reject) => {
      api.installation.onComplete(() => resolve());
      api.installation.onError(({ error }) => reject(new Error(error)));
    });
    const { instanceId } = await api.installation.importOptifine({ filePath });
    await ended;
    return instanceId;
  }, filePath);
  // The launcher has to manage without the player's file from here on, in the launch as well as in
  // the repair.
  rmSync(filePath);

  writeFileSync(program.inInstance(id, 'tiny-game.json'), '{ "lines": ["Hello"] }');
  expect(await launch(id)).toEqual({ success: true });
  await program.untilGame(id, 'stopped');
  const { args } = program.lastGame(id);
  expect(args).toEqual(expect.arrayContaining(['--tweakClass', 'optifine.OptiFineTweaker']));
  // The value after `-cp` is the class path, and its first entry is taken: `a.jar:b.jar` would
  // give `a.jar`. The repair must restore that file although the installer is gone.
  const library = args[args.indexOf('-cp') + 1]!.split(path.delimiter)[0]!;
  rmSync(library);
  expect(await repair(id)).toMatchObject(REPAIRED);
  expect(existsSync(library)).toBe(true);
});

describe('an instance that is installed', () => {
  // `void` drops the percentages, so that the hook returns nothing to the test runner.
  beforeAll(async () => void (await install('Fragile', 'vanilla')));
  const plan = (game: object) =>
    writeFileSync(program.inInstance('fragile', 'tiny-game.json'), JSON.stringify(game));
  // Writes the plain script again before each test, so that a planned crash doesn't reach the next
  // one.
  beforeEach(() => plan({ lines: ['Hello'] }));

  test('plays again after a repair', async () => {
    rmSync(inData('versions/1.20.4/1.20.4.jar'));
    // The program remembers that the files were complete. This makes it look at them again.
    await program.api((api) => api.storage.clearShared('runtime'));
    expect(await launch('fragile')).toMatchObject({ code: 'DOWNLOAD_INCOMPLETE' });
    expect(await repair('fragile')).toMatchObject(REPAIRED);
    expect(await launch('fragile')).toEqual({ success: true });
    expect(await program.untilGame('fragile', 'stopped')).toMatchObject({
      lines: ['Hello'],
      exitCode: 0,
    });
  });

  test('tells why its game crashed', async () => {
    plan({ errors: ['java.lang.OutOfMemoryError: Java heap space'], exitCode: 1 });
    expect(await launch('fragile')).toEqual({ success: true });
    const { findings, exitCode } = await program.untilGame('fragile', 'crashed');
    // Picks out two fields for an exact comparison: there must be one finding, with no actions
    // offered.
    expect({ findings, exitCode }).toEqual({
      findings: [{ id: 'out_of_memory', actions: [] }],
      exitCode: 1,
    });
  });

  test('runs with the launcher’s Java where the player’s own is too old', async () => {
    const home = path.join(program.home, 'java-11');
    mkdirSync(path.join(home, 'bin'), { recursive: true });
    // The version stands in this file, while `java` itself is empty and can't run a game. The line
    // that the game prints therefore proves that another Java was used.
    writeFileSync(path.join(home, 'release'), 'JAVA_VERSION="11.0.2"');
    const own = path.join(home, 'bin', 'java');
    writeFileSync(own, '');
    await program.api((api, javaPath) => api.instances.update('fragile', { javaPath }), own);
    expect(await launch('fragile')).toEqual({ success: true });
    expect(await program.untilGame('fragile', 'stopped')).toMatchObject({ lines: ['Hello'] });
  });

  // The condition is worked out while the tests are being collected, so `JAVA` must be set further
  // up; the function itself may stand at the end.
  test.skipIf(!hasJava())('runs with a real Java', async () => {
    await program.api((api, javaPath) => api.instances.update('fragile', { javaPath }), JAVA);
    expect(await launch('fragile')).toEqual({ success: true });
    const { lines } = await program.untilGame('fragile', 'stopped');
    expect(lines[0]).toMatch(/^Started at \d+$/);
    // This game prints its arguments one to a line, so the player's name follows the line
    // `--username`.
    expect(lines[lines.indexOf('--username') + 1]).toBe('Tester');
  });
});

test('a window that closed for a game opens again at the next start, and still knows the game', async () => {
  const id = 'play-vanilla';
  await program.api(
    (api, id: string) => api.instances.update(id, { launcherVisibility: 'close' }),
    id,
  );
  const page = await program.window();
  const closed = new Promise((resolve) => page.once('close', resolve));
  // The page may be gone before it has its answer.
  await Promise.all([closed, launch(id).catch(() => undefined)]);
  const { home } = program;
  // A second start on the same home folder ends at once with code 0 and leaves the work to the
  // running program, which `program` still stands for.
  expect(await (await Program.start(services, { home })).ended).toBe(0);
  expect(await session(id)).toMatchObject({ state: 'running' });

  await program.api((api, id: string) => api.game.stop(id), id);
  await program.untilGame(id, 'stopped');
  // Restores the setting, because the later tests need the window to stay open during a game.
  await program.api(
    (api, id: string) => api.instances.update(id, { launcherVisibility: 'keep' }),
    id,
  );
});

test('a shortcut starts a game in the running program, which ends the game when it quits', async () => {
  const id = 'play-vanilla';
  const args = ['--hidden', `--launch-instance=${id}`];
  const { home } = program;
  const shortcut = await Program.start(services, { home, args });
  // The second process only hands its request over. The game belongs to the first one, so its
  // process id is read there, before that program quits.
  expect(await shortcut.ended).toBe(0);
  const { pid } = await program.runningGame(id);
  expect(await program.quit()).toBe(0);
  await waitFor('the game to end', async () => !isThere(pid) || undefined);

  program = await Program.start(services, { home });
  const records = await program.api((api) => api.instances.initialize());
  // The three sessions are those of the first group, of the window that closed and of the
  // shortcut.
  expect(records.find((record) => record.id === id)).toMatchObject({ sessionCount: 3 });
});

test('a game that a killed launcher left is known to the next one, which can end it', async () => {
  const id = 'play-vanilla';
  expect(await launch(id)).toEqual({ success: true });
  const { home } = program;
  // A killed launcher can't stop its games, so this one runs on. The next launcher starts only
  // after the old process has ended.
  program.process.kill('SIGKILL');
  await program.ended;

  program = await Program.start(services, { home });
  await program.api((api) => api.instances.initialize());
  expect(await session(id)).toMatchObject({ state: 'running' });
  expect(await launch(id)).toMatchObject({ code: 'INSTANCE_ALREADY_RUNNING' });
  const { pid } = await program.runningGame(id);
  await program.api((api, id: string) => api.game.stop(id), id);
  await program.untilGame(id, 'stopped');
  expect(isThere(pid)).toBe(false);
  // The launch that was refused doesn't count: three earlier sessions and the one that survived
  // the kill make four.
  expect(await program.api((api, id: string) => api.instances.get(id), id)).toMatchObject({
    sessionCount: 4,
  });
});

test('a game goes on when the player restarts the launcher', async () => {
  const id = 'play-vanilla';
  expect(await launch(id)).toEqual({ success: true });
  const { pid } = await program.runningGame(id);
  // The page can vanish before it has its answer, so a rejection here is no failure.
  await program.api((api) => api.app.restart()).catch(() => {});
  await program.ended;

  // One line is expected, the one that tells of the new start; what the game printed earlier isn't
  // in the list.
  expect(await program.untilGame(id, 'running')).toMatchObject({
    lines: [expect.stringContaining('started anew')],
  });
  expect(isThere(pid)).toBe(true);
  await program.api((api, id: string) => api.game.stop(id), id);
  await program.untilGame(id, 'stopped');
  expect(isThere(pid)).toBe(false);
});

test('a game goes on when the browser crashes and can’t be started any more', async () => {
  const id = 'play-vanilla';
  const { home } = program;
  // The search path is fixed when a program starts, so the launcher has to end and start anew with
  // the test's own browser folder.
  await program.end();
  const browser = new OnlyBrowser();
  browser.install();
  program = await Program.start(services, { home, env: browser.env });
  await program.api((api) => api.instances.initialize());
  expect(await launch(id)).toEqual({ success: true });
  const { pid } = await program.runningGame(id);

  // The order matters: the launcher already has its working browser, and only the attempt to
  // replace it after the crash meets the failing script.
  browser.install('exit 1');
  const connection = await (await program.window()).browser().target().createCDPSession();
  // The crashing browser may never answer this command, so it isn't awaited and its rejection is
  // swallowed.
  connection.send('Browser.crash').catch(() => {});
  await waitFor('the message', async () => program.output.includes('not be started') || undefined);
  // A program that ends stops its games at once.
  await sleep(1000);
  expect([isThere(pid), program.process.exitCode]).toEqual([true, null]);
  // With no browser left, the game was what kept the launcher running. Once it is gone, the
  // launcher ends with code 1.
  process.kill(pid);
  expect(await program.ended).toBe(1);
  browser.remove();
});

/** macOS has a file of this name that only says where to get one. */
function hasJava(): boolean {
  if (!JAVA) return false;
  try {
    // Finding the file isn't enough, so it is run once. A failing exit code throws and counts as
    // no Java.
    execFileSync(JAVA, ['-version'], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
