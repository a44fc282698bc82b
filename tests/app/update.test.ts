import { spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { UpdaterPhase } from '../../bridge/records/updater.ts';
import { hiddenName } from '../../main/base/files/whole-folders.ts';
import { writePublicKey } from '../../main/core/updater/release.ts';
import { processStart } from '../../main/instances/launch/process-start.ts';
import { makeProgramFolder } from '../../tools/package/program-folder.ts';
import { writeRelease } from '../../tools/package/release.ts';
import { startServices, type Services } from '../services/all.ts';
import { StandIn } from '../services/server.ts';
import { OnlyBrowser } from './only-browser.ts';
import { Program, waitFor, type ProgramOptions } from './program.ts';

const OLD = '4.0.0';
const NEW = '4.0.1';
const { privateKey } = generateKeyPairSync('ed25519');
const env = { TARNWICK_RELEASE_KEY: writePublicKey(privateKey) };

let folder: string;
let installed: string;
let archive: string;
let services: Services;
let maker: StandIn;
/**
 * The program that `start` or `startOnTrial` started last. Tests that still need the one before
 * must keep their own reference to it first.
 */
let program: Program;

beforeAll(async () => {
  services = await startServices();
  // Windows' starter refuses to start the program in the folder for temporary files.
  const parent = process.platform === 'win32' ? homedir() : tmpdir();
  folder = mkdtempSync(path.join(parent, 'tarnwick-update-'));
  installed = path.join(folder, 'tarnwick-launcher');
  makeProgramFolder(installed, OLD);
  makeProgramFolder(path.join(folder, 'next'), NEW);
  const release = path.join(folder, 'release');
  archive = await writeRelease(path.join(folder, 'next'), NEW, release, privateKey);
  // From here on, the new version exists only as the release, so it can reach the installed folder
  // only by download.
  rmSync(path.join(folder, 'next'), { recursive: true });

  maker = await new StandIn('releases').start();
  maker.get('/stable/releases.json', readFileSync(path.join(release, 'releases.json')));
  for (const name of readdirSync(release)) {
    maker.get(`/download/v${NEW}/${name}`, readFileSync(path.join(release, name)));
  }
  // This must happen before the first start, which gets these services.
  Object.assign(services.endpoints, {
    UPDATER_MANIFEST_BASE_URL: maker.url,
    UPDATER_RELEASES_URL: maker.url,
  });
});
afterAll(async () => {
  // The program goes first, because it runs from `folder` and talks to these servers.
  await program.remove();
  await Promise.all([services.stop(), maker.stop()]);
  rmSync(folder, { recursive: true, force: true });
});

async function start(options: ProgramOptions = {}): Promise<void> {
  // `command` stands before the options, so a test can start the program of another folder. `env`
  // is merged after them, so a test's variables join the release key instead of replacing it.
  const command: [string] = [path.join(installed, 'tarnwick')];
  program = await Program.start(services, { command, ...options, env: { ...env, ...options.env } });
}

/** Starts the new version without the starter, which would run on until that version ends. */
async function startOnTrial(args: string[] = []): Promise<void> {
  // The home is taken from the previous `program` before that variable is replaced, so one must
  // have been started already. The new process goes on with its data.
  const own = path.join(installed, 'versions', NEW);
  const shortTrial = pathToFileURL(path.join(import.meta.dirname, 'short-trial.ts'));
  program = await Program.start(services, {
    command: [`${own}/runtime/node`, `${own}/dist/main/entry.js`],
    home: program.home,
    env: { ...env, TARNWICK_JUDGED: judged(), NODE_OPTIONS: `--import=${shortTrial}` },
    args,
  });
}

/**
 * Tests write this file just before they wait for the outcome of a trial. It stays there between
 * tests, so one that needs an undecided trial has to delete it first.
 */
const judged = () => path.join(folder, 'judged');
/** Waits until the loading screen is gone, which has no `main` element. */
const seeScreen = async () => void (await (await program.window()).waitForSelector('main'));
/**
 * The tests meet `previous` after an update was installed, `previous-waiting` while its trial is
 * paused, and nothing once the trial has ended, whether the new version stayed or gave way.
 */
const trial = () => readdirSync(installed).filter((name) => name.startsWith('previous'));
const versions = () => readdirSync(path.join(installed, 'versions')).sort();
const current = () => readFileSync(path.join(installed, 'current'), 'utf8').trim();
const version = () => program.api((api) => api.app.getVersion());
const updaterIn = (phase: UpdaterPhase) =>
  waitFor(`the updater to be "${phase}"`, async () => {
    // The whole state is returned, so that callers can check its other fields too.
    const state = await program.api((api) => api.updater.getState());
    return state.phase === phase ? state : undefined;
  });

describe('a packaged program that can’t show its window', () => {
  let browser: OnlyBrowser;
  beforeEach(() => (browser = new OnlyBrowser()));
  afterEach(async () => {
    await program.remove();
    browser.remove();
    // The next test finds all as if there had never been an update.
    maker.requests.length = 0;
    writeFileSync(path.join(installed, 'current'), OLD);
    rmSync(path.join(installed, 'previous'), { force: true });
    // Without this, the next test would find the new version unpacked and not go through the
    // download.
    rmSync(path.join(installed, 'versions', NEW), { recursive: true, force: true });
  });

  test.each([
    ['there is no browser', undefined, 'No browser was found'],
    ['its browser ends at once', 'exit 1', 'could not be started'],
  ])('ends with the update installed when %s', async (_, script, message) => {
    if (script) browser.install(script);
    await start({ env: browser.env });
    expect(await program.ended).toBe(1);
    // Comparing all lines, not searching for one, also shows that nothing else was printed.
    expect(program.output.trim().split('\n')).toEqual([expect.stringContaining(message)]);
    expect([current(), versions(), trial()]).toEqual([NEW, [OLD, NEW], ['previous']]);
  });

  test('gives way to the next start if the player has installed a browser before the update is there', async () => {
    // With the release list hanging, the first program can't finish its update, so it is still
    // there when the second one starts.
    maker.trouble('/stable/releases.json', 'hang');
    await start({ env: browser.env });
    await waitFor('the message', async () => program.output.includes('No browser') || undefined);
    browser.install();
    maker.recover();
    const failed = program;
    await start({ home: failed.home, env: browser.env });
    expect(await failed.ended).toBe(0);
    expect(await version()).toBe(OLD);
    await updaterIn('downloaded');
  });

  test('gives way to the version before at once, although a game still runs', async () => {
    await start({ env: browser.env });
    await program.ended;
    expect([current(), trial()]).toEqual([NEW, ['previous']]);

    // A real process stands for the game, so that its pid and start time in the note below belong
    // to something that runs.
    const game = spawn('sleep', ['30'], { detached: true });
    const directory = path.join(program.home, 'played');
    const note = {
      instance: { id: 'played', directory },
      account: {},
      startTime: 0,
      nativesDir: path.join(directory, 'natives'),
      pid: game.pid,
      processStart: await processStart(game.pid!),
    };
    writeFileSync(path.join(program.home, 'running-games.json'), JSON.stringify({ games: [note] }));
    // The new version now finds a browser that ends at once, so it can't show its window and has
    // to give way.
    browser.install('exit 1');
    await start({ home: program.home, env: browser.env });
    await waitFor('the old version', async () => current() === OLD || undefined);
    // Node.js leaves both codes null while a child process runs, so the game has outlived the
    // change of version.
    expect([trial(), game.exitCode, game.signalCode]).toEqual([[], null, null]);
    game.kill();
    // The old version meets the same broken browser, so it fails as well.
    expect(await program.ended).toBe(1);
  });
});

test('a packaged program updates itself, and never to half a version', async () => {
  const whole = readFileSync(path.join(folder, 'release', archive));
  const damaged = Buffer.from(whole);
  // Bytes 1000 to 1999 become zeros and the length stays the same, so the size alone can't give
  // the damage away. `whole` is untouched, as `Buffer.from` made a copy.
  damaged.fill(0, 1000, 2000);
  const file = `/download/v${NEW}/${archive}`;
  maker.get(file, damaged);
  await start();
  expect(await updaterIn('error')).toMatchObject({
    currentVersion: OLD,
    latestVersion: NEW,
    errorKind: 'verification',
    errorStage: 'download',
  });
  // It has tried twice by itself.
  expect(maker.requestsTo(file)).toHaveLength(2);
  expect([current(), versions()]).toEqual([OLD, [OLD]]);

  // The power goes during the download, and has gone before while another one was unpacked.
  const { home } = program;
  await program.quit();
  maker.get(file, whole);
  // The download stalls at 50 percent, which is beyond the 40 that the test waits for below, so
  // the kill surely comes before its end.
  maker.trouble(file, { stallAfterBytes: whole.length / 2 }, 1);
  mkdirSync(hiddenName(path.join(installed, 'versions'), 'unfinished'));
  await start({ home });
  await waitFor('a good part of the download', async () => {
    const { downloadProgress } = await program.api((api) => api.updater.getState());
    return downloadProgress > 40 ? true : undefined;
  });
  // A process can't catch SIGKILL, so the program gets no chance to tidy up.
  program.process.kill('SIGKILL');
  await program.ended;
  // Only the new version's absence is checked here, because the unfinished folder made above may
  // still be there. The exact list after the next download shows that it has gone by then.
  expect([current(), versions().includes(NEW)]).toEqual([OLD, false]);

  await start({ home });
  expect(await version()).toBe(OLD);
  await updaterIn('downloaded');
  expect([current(), versions()]).toEqual([OLD, [OLD, NEW]]);
  // An open range such as `bytes=5000-` asks for the rest of a file: the last request went on from
  // the part that was saved before the kill.
  expect(maker.requestsTo(file).at(-1)?.headers.range).toMatch(/^bytes=\d+-$/);
  // Not awaited: the page may be gone before the answer comes.
  await program.api((api) => void api.updater.installAndRestart());
  await waitFor('the new version', async () => ((await version()) === NEW ? true : undefined));
  expect(await updaterIn('up-to-date')).toMatchObject({ lockState: { locked: false } });
  await seeScreen();
  expect([current(), versions(), trial()]).toEqual([NEW, [OLD, NEW], ['previous']]);
});

test('a new version without pages gives way to the old one, and is installed again when that ends', async () => {
  await program.end();
  expect(trial()).toEqual(['previous-waiting']);
  // Only files of the page are removed. The main process of the new version can still start, so
  // the failure has to be noticed from the page.
  rmSync(path.join(installed, 'versions', NEW, 'dist/renderer/assets'), { recursive: true });
  await startOnTrial();
  writeFileSync(judged(), '');
  await waitFor('the old version', async () => ((await version()) === OLD ? true : undefined));
  expect([current(), trial()]).toEqual([OLD, []]);
  // This installation must also bring back the assets deleted above: the next test waits for the
  // screen of the new version.
  await updaterIn('downloaded');
  await program.end();
  expect([current(), versions(), trial()]).toEqual([NEW, [OLD, NEW], ['previous']]);
});

test('an updated program in the tray is on trial only when its window is wanted', async () => {
  rmSync(judged());
  await startOnTrial(['--hidden', '--unwatched']);
  await waitFor('a paused trial', async () => trial()[0] === 'previous-waiting' || undefined);
  const { home } = program;
  // Kept out of `program`, which must go on standing for the hidden one: the second start ends,
  // and the first shows the window.
  const second = await Program.start(services, {
    command: [path.join(installed, 'tarnwick')],
    home,
    env,
  });
  await second.ended;
  expect(await version()).toBe(NEW);
  await seeScreen();
  writeFileSync(judged(), '');
  // Once the trial is passed, the old version's folder is deleted, which leaves one.
  await waitFor('the end of the trial', async () => versions().length === 1 || undefined);
  expect([current(), versions(), trial()]).toEqual([NEW, [NEW], []]);
});

test('a launcher gives way to a newer one, and to one in the folder to which its own was moved', async () => {
  const newer = path.join(folder, 'newer');
  const moved = path.join(folder, 'moved');
  makeProgramFolder(newer, '4.1.0');
  for (const place of [newer, moved]) {
    // In the first round 4.1.0 replaces 4.0.1. In the second both are 4.1.0 and only the folder
    // differs, renamed while the program from it still runs.
    if (place === moved) renameSync(newer, moved);
    const last = program;
    await start({ home: last.home, command: [path.join(place, 'tarnwick')] });
    expect(await last.ended).toBe(0);
    expect(await version()).toBe('4.1.0');
  }
});

test.each([
  ['a lock that can’t be taken', '', /could not start/g],
  ['a folder that is a file', 'file', /can't be written/g],
])('when both versions fail to start, %s is reported only once', async (_, name, message) => {
  const home = path.join(folder, 'home');
  // A folder stands where the lock would be, so the lock can't be taken. `recursive` also lets the
  // second case find the folder already made.
  mkdirSync(path.join(home, 'copy.lock'), { recursive: true });
  writeFileSync(path.join(home, 'file'), '');
  // Only 4.0.1 is left after the trial test, so `previous` names the same version as `current`.
  // There is something to fall back to, and it fails for the same reason.
  writeFileSync(path.join(installed, 'previous'), NEW);
  const failing = await Program.start(services, {
    command: [path.join(installed, 'tarnwick')],
    home,
    env: { ...env, TARNWICK_HOME: path.join(home, name) },
  });
  expect(await failing.ended).toBe(1);
  // With the `g` flag, `match` returns every occurrence, so a second report would make the list
  // longer.
  expect(failing.output.match(message)).toHaveLength(1);
});
