/*
 * Follows the launcher's data folder to another place and back, with a temporary folder as the
 * drive and a rename as its unplugging. `change` asks for a move, `dataIn` waits until the program
 * reports the new folder, and `instanceFolders` shows which library is open. The tests depend on
 * their order: the first one starts `program` and leaves the data on the drive, and the second
 * goes on from there.
 */
import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program, waitFor } from './program.ts';

let services: Services;
let program: Program;
let drive: string;

beforeAll(async () => {
  services = await startServices();
  drive = mkdtempSync(path.join(tmpdir(), 'tarnwick-drive-'));
});
afterAll(async () => {
  await program.remove();
  await services.stop();
  rmSync(drive, { recursive: true, force: true });
});

/** Waits until the running program has its data in the folder. */
function dataIn(folder: string): Promise<true> {
  // An answer of undefined means another attempt. The paths are compared as plain strings, so the
  // folder must be spelled just as the program reports it.
  return waitFor(`the data in ${folder}`, async () => {
    const { current } = await program.api((api) => api.dataDir.get());
    return current === folder ? true : undefined;
  });
}

const change = (folder: string) =>
  program.api((api, target: string) => api.dataDir.change(target), folder);

/**
 * Initializes the instances on each call, before it asks for the summary, because the data folder
 * may have changed since the last one.
 */
const instanceFolders = () =>
  program.api(async (api) => {
    await api.instances.initialize();
    return (await api.storage.getSummary()).instances.map(({ directory }) => directory);
  });

test('the data moves, is waited for when its drive is gone, and is found again', async () => {
  program = await Program.start(services);
  const home = path.join(program.home, 'data');
  const moved = path.join(drive, 'games');
  expect(await instanceFolders()).toContain(path.join(home, 'instances/latest-release'));
  // Marks this copy of the library. The second test writes `fov:2` to the default folder and tells
  // the two apart by it.
  writeFileSync(path.join(home, 'instances/latest-release/options.txt'), 'fov:1');

  // Both refusals must leave the data where it is: one target lies inside the current data folder,
  // the other beside this test's own code.
  expect(await change(path.join(home, 'inside'))).toEqual({ success: false, error: 'nested' });
  const inProgram = path.join(import.meta.dirname, 'data');
  expect(await change(inProgram)).toEqual({ success: false, error: 'invalid' });
  expect(await change(moved)).toEqual({ success: true });
  await dataIn(moved);
  expect(await instanceFolders()).toContain(path.join(moved, 'instances/latest-release'));
  expect(existsSync(path.join(moved, 'instances/latest-release/options.txt'))).toBe(true);

  // Kept because `program` is about to be replaced; the second start needs the same home to be the
  // same launcher.
  const { home: launcher } = program;
  await program.end();
  // The drive goes missing between the end of one program and the start of the next, so the new
  // one meets the problem right at its start.
  renameSync(moved, `${moved}-unplugged`);
  program = await Program.start(services, { home: launcher });
  const page = await program.window();
  await page.waitForSelector('#datadir-error-title');
  // A request that needs the data waits like the start, and must not make the folder anew.
  const versions = program.api((api) => api.versions.getVanilla());
  await page.evaluate(`window.api.dataDir.recover('retry')`);
  // `split` gives one part more than there are matches, so more than two parts mean at least two
  // messages: one from the start and one from the retry. Only then has the retry had its chance to
  // make the folder, and the check below means something.
  await waitFor('the second attempt', async () =>
    program.log().split('Data directory unavailable').length > 2 ? true : undefined,
  );
  expect(existsSync(moved)).toBe(false);
  renameSync(`${moved}-unplugged`, moved);
  // With the folder back, this retry succeeds and also lets the pending request for versions
  // finish. Awaiting that request any earlier would have blocked the test.
  await page.evaluate(`window.api.dataDir.recover('retry')`);
  expect((await versions).versions.length).toBeGreaterThan(0);
  expect(await instanceFolders()).toContain(path.join(moved, 'instances/latest-release'));
});

test('what was played in the default folder while the drive was missing can be opened again', async () => {
  const home = path.join(program.home, 'data');
  const moved = path.join(drive, 'games');
  let player = await Player.signedIn(program, 'data-folder');
  player.explainFailure(program);
  renameSync(moved, `${moved}-unplugged`);
  // `void` turns the promise into undefined, so `evaluate` returns at once instead of waiting for
  // an initialization that needs the missing data.
  await player.page.evaluate('void api.instances.initialize()');
  await player.press('Use default location');
  await dataIn(home);
  // The instance's folder must exist in the default place before `options.txt` can be written
  // there, as `writeFileSync` makes no folders.
  await instanceFolders();
  renameSync(`${moved}-unplugged`, moved);
  // Nothing was played there yet: the default folder doesn't count as a library that could be opened.
  expect(await program.api((api, folder: string) => api.dataDir.isLibrary(folder), home)).toBe(
    false,
  );
  // From here on the default folder counts as played in, which is why the reset below asks whether
  // to open this library.
  writeFileSync(path.join(home, 'instances/latest-release/options.txt'), 'fov:2');

  expect(await change(moved)).toEqual({ success: true });
  await dataIn(moved);
  player = await player.goesOnWith(program);
  await player.press('Settings');
  await player.press('Storage');
  await player.press('Reset to default');
  await player.see('Open this library?');
  await player.take('open');
  await player.press('Open and restart');
  await dataIn(home);
  expect(await instanceFolders()).toContain(path.join(home, 'instances/latest-release'));
  // Reads both copies at the end: `fov:2` in the default folder and `fov:1` on the drive show that
  // opening one library overwrote neither.
  const options = (folder: string): string =>
    readFileSync(path.join(folder, 'instances/latest-release/options.txt'), 'utf8');
  expect([options(home), options(moved)]).toEqual(['fov:2', 'fov:1']);
});
