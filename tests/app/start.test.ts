/*
 * Checks how the program starts and ends: alone, beside a running copy, right after one that is
 * quitting, hidden at login, across a logout, and when its surroundings are broken. Tests start
 * programs through `start`, and those in `started` are removed after each test, even a failed one.
 * Two starts with the same `home` stand for two copies of one installation, which is how the tests
 * bring about a hand-over. The services are shared by all tests, so a test that disturbs them must
 * also restore them.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { findBrowsers } from '../../main/platform/browser/find.ts';
import { startServices, type Services } from '../services/all.ts';
import { OnlyBrowser } from './only-browser.ts';
import { Program, waitFor, type ProgramOptions } from './program.ts';
import { hasScreen, Screen } from './screen.ts';

const { version } = JSON.parse(
  readFileSync(path.join(import.meta.dirname, '../../package.json'), 'utf8'),
) as { version: string };

let services: Services;
const started: Program[] = [];

beforeAll(async () => {
  services = await startServices();
});
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so no program is removed a second time after
  // the next test.
  await Promise.all(started.splice(0).map((program) => program.remove()));
});
afterAll(() => services.stop());

async function start(options?: ProgramOptions): Promise<Program> {
  // Returns as soon as the process is spawned. What a test needs beyond that, such as a window or
  // the end, it has to wait for itself.
  const program = await Program.start(services, options);
  started.push(program);
  return program;
}

test('the window opens, asks the back end and ends with code 0', async () => {
  const program = await start();
  expect(await program.api((api) => api.app.getVersion())).toBe(version);
  // A process that dies of SIGTERM has null as its exit code, so 0 shows that the program handled
  // the signal and ended by itself.
  expect(await program.quit()).toBe(0);
  expect(program.log()).toContain('Shutting down');
});

test('a second copy hands over its arguments and ends with code 0', async () => {
  const first = await start();
  // Without this wait, the second copy might get ahead and become the one that stays.
  await first.window();
  const second = await start({ home: first.home, args: ['--hidden'] });
  expect(await second.ended).toBe(0);
  await waitFor('the hand-over', async () =>
    first.log().includes('Second instance launched hidden') ? true : undefined,
  );
  // Null means that the first copy is still running.
  expect(first.process.exitCode).toBeNull();
});

test('a start right after quitting opens a window, and its arguments take effect', async () => {
  // Made here and not by `Program`, because the browser script must be in place before the start.
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  // The last copy waits for its browser, which takes its time.
  const browser = `#!/bin/sh\n"${findBrowsers()[0]}" "$@"\nsleep 3\n`;
  writeFileSync(path.join(home, 'chromium'), browser, { mode: 0o755 });
  const env = { PATH: `${home}:${process.env.PATH}` };
  const last = await start({ home, env });
  await last.window();
  // Not awaited yet: the next start has to come while this copy is still waiting for its browser.
  const ended = last.quit();
  const next = await start({ home, env, args: ['--launch-instance=shelter'] });
  expect(await next.api((api) => api.app.getVersion())).toBe(version);
  expect(await ended).toBe(0);
  // No instance has this name. That the log names it proves that the argument arrived, though
  // another copy was just ending.
  expect(next.log()).toContain('instance not found (cold-start): shelter');
});

test('opened hidden at login, the program waits until it is asked for', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  const settings = { autoLaunch: true, autoLaunchMinimized: true };
  writeFileSync(path.join(home, 'settings.json'), JSON.stringify(settings));
  const hidden = await start({ home, args: ['--hidden'] });
  await waitFor('the description of the machine', async () =>
    hidden.log().includes('GPU: ') ? true : undefined,
  );
  // Now there is nothing left to do, which must not end the program.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(hidden.process.exitCode).toBeNull();
  // Started without `--hidden`, this copy asks for a window, hands over to the hidden one and
  // ends.
  const second = await start({ home });
  expect(await second.ended).toBe(0);
  // `api` needs a page to run in, so an answer also shows that the hidden copy has opened its
  // window.
  expect(await hidden.api((api) => api.app.getVersion())).toBe(version);
});

test.skipIf(!hasScreen).each([
  ['leaves its place to a start in the next session', false],
  ['opens in the next session if its game still runs', true],
])('a launcher that outlived a logout %s', async (_, isPlaying) => {
  // One screen for each session: the launcher starts on the old one, and the later start comes
  // from the next.
  const [old, next] = [await Screen.start(), await Screen.start()];
  const last = await Program.startForPlay(services);
  started.push(last);
  const { home } = last;
  if (isPlaying) await last.addInstance('Game');
  await last.quit();
  const settings = { autoLaunch: true, autoLaunchMinimized: true, minimizeOnLaunch: false };
  // Written only after the program has quit, so that it can't save its own settings over these.
  // The file is replaced as a whole, which is why `minimizeOnLaunch` is given again.
  writeFileSync(path.join(home, 'settings.json'), JSON.stringify(settings));
  const args = ['--hidden', ...(isPlaying ? ['--launch-instance=game'] : [])];
  // `old.env` also empties `TARNWICK_HEADLESS`. It takes effect because `Program` applies the
  // options after its own values.
  const hidden = await start({ home, args, env: old.env });
  // The log also tells of the start before, which wasn't hidden.
  await waitFor('the end of the start', async () =>
    /staying in tray[^]*Initialization complete/.test(hidden.log()) ? true : undefined,
  );
  // The game must be running before the screen goes, as this is what decides which copy stays.
  if (isPlaying) await hidden.runningGame('game');
  // Stands for the logout: the screen disappears while the launcher lives on.
  old.stop();
  const second = await start({ home, env: next.env });
  // With a game running, the second copy ends and the hidden one opens. Without a game it is the
  // other way round.
  const [ending, open] = isPlaying ? [second, hidden] : [hidden, second];
  expect(await ending.ended).toBe(0);
  expect(await open.api((api) => api.app.getVersion())).toBe(version);
  // Comes before the screen stops, so that the launcher doesn't lose its screen once more. Unlike
  // `quit`, `end` also reaches a launcher that has restarted itself as another process.
  await open.end();
  next.stop();
});

test('a launcher whose window failed goes on with an installation when the player starts it again', async () => {
  const browser = new OnlyBrowser();
  browser.install();
  const first = await start({ env: browser.env });
  // The installation must still be unfinished at the end, where `getAll` has to list exactly one.
  services.mojang.trouble('/v1/objects', 'hang');
  await first.api(async (api) => {
    await api.instances.initialize();
    const { versions } = await api.versions.getVanilla();
    await api.instances.create({ name: 'Game', versionEntry: versions[0]! });
  });
  // Replaced before the crash, so that an attempt to open the window again meets the browser that
  // fails.
  browser.install('exit 1');
  const session = await (await first.window()).createCDPSession();
  // Not awaited, as the crash may take away the page that would answer. The `catch` keeps a
  // rejected call from failing the test run.
  session.send('Browser.crash').catch(() => undefined);
  await waitFor('the message', async () => first.output.includes('be started') || undefined);

  browser.install();
  const second = await start({ home: first.home, env: browser.env });
  expect(await second.ended).toBe(0);
  // The answer comes from the first process, so the installation has outlived the loss of its
  // window.
  expect(await first.api((api) => api.installation.getAll())).toHaveLength(1);
  expect(first.process.exitCode).toBeNull();
  // A window has opened since: the failure doesn't count any more.
  expect(await first.quit()).toBe(0);
  services.mojang.recover();
  browser.remove();
});

test('settings survive a restart', async () => {
  const first = await start();
  await first.api((api) => api.settings.set({ notifyGameSnapshot: true }));
  // `quit` leaves the folder in place, unlike `remove`, and waits for the end, so the next start
  // is a fresh one and not a second copy.
  expect(await first.quit()).toBe(0);
  const again = await start({ home: first.home });
  expect(await again.api((api) => api.settings.get('notifyGameSnapshot'))).toBe(true);
});

test('on a full disk the window opens, so that there is somebody to make room', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  const fullDisk = pathToFileURL(path.join(import.meta.dirname, 'full-disk.ts'));
  // `--import` makes Node load the module before the program's own code, so it is in effect from
  // the first write on.
  const env = { TARNWICK_FULL_DISK: home, NODE_OPTIONS: `--import=${fullDisk}` };
  const program = await start({ home, env });
  expect(await program.api((api) => api.app.getVersion())).toBe(version);
});

// Each case prepares its trouble in a new folder. It returns the variables that lead the program
// to it and the text that the message must contain.
test.each<[string, (home: string) => { env: Record<string, string>; named: string }]>([
  [
    'a broken endpoint file',
    (home) => {
      const named = path.join(home, 'broken.json');
      // Breaks off after the colon, so it can't be parsed as JSON.
      writeFileSync(named, '{ "MODRINTH_API_BASE": ');
      return { env: { TARNWICK_ENDPOINTS: named }, named };
    },
  ],
  [
    'a folder that is a file',
    (home) => {
      const named = path.join(home, 'file');
      writeFileSync(named, '');
      // Overrides the folder that `Program` sets. `program.home` is still the real folder, which
      // is removed afterwards.
      return { env: { TARNWICK_HOME: named }, named };
    },
  ],
  ['a missing browser', () => ({ env: { PATH: '/nowhere' }, named: 'apt-get install chromium' })],
  [
    'a browser that does not start',
    (home) => {
      const named = path.join(home, 'chromium');
      writeFileSync(named, '#!/bin/sh\necho "A library is missing" >&2\nexit 127\n', {
        mode: 0o755,
      });
      // With this folder as the whole `PATH`, the script is the only browser to be found there. It
      // runs all the same, as `echo` and `exit` are built into the shell.
      return { env: { PATH: home }, named };
    },
  ],
  [
    'the log of a failure that nobody foresaw',
    (home) => {
      // A folder takes the name `copy.lock` before the program starts. The message is expected to
      // point to the log, not to this folder.
      mkdirSync(path.join(home, 'copy.lock'));
      return { env: {}, named: path.join(home, 'logs/tarnwick_logs.txt') };
    },
  ],
])('%s is named in one line and nothing starts', async (_name, prepare) => {
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  const { env, named } = prepare(home);
  const program = await start({ home, env });
  // `ended` waits for the output streams to close too, so `output` is complete when it is read
  // below.
  expect(await program.ended).toBe(1);
  // Comparing with a list of one entry also checks the number of lines: a stack trace below the
  // message would add entries and fail.
  expect(program.output.trim().split('\n')).toEqual([expect.stringContaining(named)]);
});
