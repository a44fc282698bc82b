/*
 * Sets up a home folder with the files of the official launcher, starts the program on it, and
 * follows the import from the first offer to a running game. Hashes taken before the program
 * starts are the yardstick for the promise that the other launcher's files stay as they were. The
 * second test skips the window and imports a zipped instance through the API. Both share one
 * program, but the second can't count on the first, which runs on Linux alone.
 */
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { hashesOf, inFolder, mmcInstance, writeOfficialLauncher } from '../other-launchers.ts';
import { startServices, type Services } from '../services/all.ts';
import { zip, type Entries } from '../services/archives.ts';
import { until } from '../until.ts';
import { Player } from './player.ts';
import { Program, waitFor } from './program.ts';

let services: Services;
let program: Program;
let player: Player;
let launcher: string;
let before: Record<string, string>;

beforeAll(async () => {
  services = await startServices();
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  launcher = path.join(home, '.minecraft');
  await writeOfficialLauncher(launcher, services);
  // Has to come after the launcher's files are written and before the program first sees them, or
  // a change at startup would go unnoticed.
  before = await hashesOf(launcher);
  // Both the program's own home and `HOME` point to the folder that holds `.minecraft`, which is
  // how the offer comes up without a path being typed.
  program = await Program.start(services, { home, env: { HOME: home } });
  player = await Player.at(program, 'imports');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

test.runIf(process.platform === 'linux')(
  'an import from another launcher brings everything here, and changes nothing there',
  async () => {
    player.explainFailure(program);
    await player.see('Your library is already here');
    await player.see('4 profile(s)');
    await player.take('offer');
    await player.press('Bring it across');
    await player.press('More options');
    await player.page
      .locator('::-p-aria([name="Import each profile as its own instance"][role="checkbox"])')
      .click();
    await player.press('Close');
    await player.seeNoDialog();
    await player.see('Your new instances (4)');
    await player.take('choice');
    await player.press('Import');
    await player.see('All set');
    await player.see('Old Forge: Loader version 0.0.1 not found for 1.20.1');
    await player.take('done');
    // The program tests the drive with a file, which may not be deleted yet.
    await until(async () => expect(await hashesOf(launcher)).toEqual(before));

    await player.press('Continue');
    await player.press('Tarnwick');
    await player.fill('Username', 'Newcomer');
    await player.press('Log in');
    await player.press('No thanks');
    await player.press('Close');
    await player.seeNoDialog();
    await player.press('Library');
    // Four instances were chosen and Old Forge was reported as failed, so three names are left to
    // look for.
    for (const name of ['Lantern Home', 'Plain', 'Harbour']) await player.see(name);
    await player.take('library');

    const id = 'lantern-home';
    const { updates } = await program.api((api, id: string) => api.content.updates.check(id), id);
    // `toMatchObject` also compares the length of an array, so exactly one update has to be found.
    expect(updates).toMatchObject([{ mod: { name: 'Lanterns Everywhere' } }]);
    await waitFor('the installations to end', async () => {
      const jobs = await program.api((api) => api.installation.getAll());
      // Gives true for an empty list and undefined, not false, while a job is left.
      return jobs.length === 0 || undefined;
    });
    expect(await program.api((api, id: string) => api.game.launch(id), id)).toEqual({
      success: true,
    });
    await program.runningGame(id);
    await program.api((api, id: string) => api.game.stop(id), id);
  },
  300_000,
);

test('an exported instance of another launcher becomes one here', async () => {
  const archive = path.join(program.home, 'Export.zip');
  const files = Object.entries(inFolder('Export', await mmcInstance('Exported')));
  // Text and bytes go into the archive as they are, while other values become JSON: `{ a: 1 }` is
  // stored as `{"a":1}`.
  const texts = files.map(([name, content]) => [
    name,
    typeof content === 'string' || Buffer.isBuffer(content) ? content : JSON.stringify(content),
  ]);
  writeFileSync(archive, await zip(Object.fromEntries(texts) as Entries));
  const { instanceId } = await program.api(async (api, filePath: string) => {
    await api.instances.initialize();
    return api.installation.importMmcPack({ filePath });
  }, archive);
  expect(instanceId).toBe('exported');
  expect(existsSync(program.inInstance('exported', 'saves/Exported/level.dat'))).toBe(true);
});
