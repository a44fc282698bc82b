/*
 * Tells one evening in four tests: a modpack gets more mods, crashes and is mended, is updated,
 * and travels to a friend as an exported file. Each test goes on with the instance, the files and
 * the open page that the one before left, so none can run alone. `sitDown` starts a program with a
 * signed-in player, once for the player and once more for the friend. The lists of mods are kept
 * apart by who brought them, so that an update or an export can be checked against both.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { writeLevelDat } from '../nbt.ts';
import { startServices, type Services } from '../services/all.ts';
import { until } from '../until.ts';
import { LOADING_SCREEN_CRASH } from './loading-screen-crash.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';
import { hasScreen, Screen } from './screen.ts';

/** The mods that both versions of the modpack bring. */
const PACKS_MODS = ['flint-api-0.92.0-forge.jar', 'quiet-steps-1.6.0-forge.jar'];

/**
 * The player picks three of these; Chainwork comes along as a dependency of Lanterns Everywhere.
 * All four must outlast the update and the export.
 */
const PLAYERS_MODS = [
  'amber-bees-1.1.0-forge.jar',
  'chainwork-3.1.1-forge.jar',
  'lanterns-everywhere-2.1.0-forge.jar',
  'railwright-4.8.0.jar',
];

// Without a screen no dialog can say where the exported pack goes.
describe.skipIf(!hasScreen)('one evening', () => {
  let desk: string;
  let services: Services;
  let screen: Screen;
  let program: Program;
  let player: Player;

  beforeAll(async () => {
    desk = mkdtempSync(path.join(tmpdir(), 'tarnwick-desk-'));
    // Stands for the desktop's dialog for files, in which the player always chooses the same one.
    const answer = `#!/bin/sh\necho '${path.join(desk, 'Copper Coast.tarnpack')}'\n`;
    // The mode makes the script executable, and the single quotes around the path keep its space
    // intact. Since every question gets the same answer, the export writes the very file that the
    // friend's import opens later.
    writeFileSync(path.join(desk, 'zenity'), answer, { mode: 0o755 });
    services = await startServices();
    screen = await Screen.start();
    // The services and the screen must be there already, as `sitDown` uses both.
    [program, player] = await sitDown('evening-mods');
  });
  afterAll(async () => {
    await program.remove();
    await services.stop();
    screen.stop();
    rmSync(desk, { recursive: true });
  });

  async function sitDown(road: string): Promise<[Program, Player]> {
    // `desk` comes first in PATH, so the script there is found before an installed `zenity`.
    const env = { ...screen.env, PATH: [desk, process.env.PATH].join(path.delimiter) };
    const program = await Program.start(services, { env });
    return [program, await Player.signedIn(program, road)];
  }

  // Looks up `program` on each call, so after the change to the friend's machine it points into
  // the friend's instance.
  const inInstance = (...names: string[]): string => program.inInstance('copper-coast', ...names);
  // Repeats the comparison until it holds. The lists must be equal, so a leftover jar fails as
  // surely as a missing one. `toSorted` works on a copy, so callers may pass their lists in any
  // order.
  const untilThere = (mods: string[]): Promise<void> =>
    until(() => expect(readdirSync(inInstance('mods')).sort()).toEqual(mods.toSorted()));

  test('a modpack gets more mods', async () => {
    player.explainFailure(program);
    await player.press('Content Hub');
    await player.press('Modpack');
    await player.press('CurseForge');
    await player.press('Copper Coast');
    await player.press('Versions');
    // The older version in the second row leaves an update for the third test.
    await player.page.locator('tr:nth-child(2) [aria-label="Install"]').click();
    await player.see('Manage your Minecraft instances');
    await player.take('library');
    await player.press('Copper Coast');
    await player.press('Add');
    for (const mod of ['Lanterns Everywhere', 'Railwright', 'Amber Bees']) {
      await player.fill('Search mod...', mod);
      await player.press(mod);
      await player.press('Install');
      // Only this mod brings a dependency, so only here does a dialog have to be confirmed before
      // the installation goes on.
      if (mod === 'Lanterns Everywhere') {
        await player.see('Chainwork');
        await player.take('dependencies');
        await player.pressInDialog('Install');
      }
      // Going back only after this keeps the installations one after another.
      await player.see('Installed');
      await player.press('Back');
    }
    await player.take('browser');
    await player.press('Back');
    await player.see('Ready to play');
    await player.take('instance');
    // Seven files: the player's four, the two that both versions of the pack bring, and
    // Copperline, which only the older version has.
    await untilThere([...PLAYERS_MODS, ...PACKS_MODS, 'copperline-1.9.0-forge.jar']);
  }, 300_000);

  test('the modpack crashes, is mended and played', async () => {
    player.explainFailure(program);
    // Has to be in place before Play is pressed, since it makes the coming start crash.
    writeFileSync(inInstance('tiny-game.json'), LOADING_SCREEN_CRASH);
    await player.press('Play');
    await player.see('Play anyway');
    await player.take('question');
    await player.press('Play anyway');
    await player.see('Loading screen problem');
    await player.take('crash');
    await player.press('Turn off the loading screen');
    await player.press('Play again');
    await player.see('Running');
    await player.take('plays');
    // Made while the game runs, as a game would do it. The folder is `Harbour` but the level is
    // called `Old harbour`: pages are searched for the level name, the game's arguments for the
    // folder.
    mkdirSync(inInstance('saves/Harbour'), { recursive: true });
    const level = { LevelName: 'Old harbour', LastPlayed: BigInt(Date.now()) };
    writeFileSync(inInstance('saves/Harbour/level.dat'), writeLevelDat(level));
    await player.press('Stop');
    await player.see('Ready to play');
  }, 300_000);

  test('the modpack is updated, and everything of the player stays', async () => {
    player.explainFailure(program);
    await player.press('Update');
    await player.see('Copperline');
    await player.take('changes');
    await player.pressInDialog('Update');
    await player.seeNoDialog();
    await player.take('updates');
    // Copperline has left the list, while the player's four mods are all still in it.
    await untilThere([...PLAYERS_MODS, ...PACKS_MODS]);
    await player.see('Ready to play');
    await player.take('updated');
    await player.press('Play');
    await player.see('Running');
    await player.press('Worlds');
    await player.see('Old harbour');
    await player.take('worlds');
    await player.press('Stop');
    await player.see('Ready to play');
  }, 300_000);

  test('a friend plays the exported modpack on another machine', async () => {
    player.explainFailure(program);
    await player.press('More');
    await player.press('Export');
    // Adds the worlds to the export; the friend looks for Old harbour further down.
    await player.page.locator('::-p-aria([name="saves"][role="checkbox"])').click();
    await player.take('export');
    await player.pressInDialog('Export');
    await player.see('Instance exported');
    await player.take('exported');
    // The first program is gone before the friend's starts, so the modpack and the world can reach
    // the new one through the exported file. Clean-up at the end then concerns the friend's
    // program.
    await program.remove();

    [program, player] = await sitDown('evening-mods-friend');
    player.explainFailure(program);
    await player.press('Library');
    await player.press('Import');
    await player.press('Modpack file');
    await player.take('file');
    await player.press('Choose file');
    await player.see('47.2.0');
    await player.take('pack');
    await player.pressInDialog('Import');
    await player.seeNoDialog();
    await player.press('Copper Coast');
    await player.take('installs');
    await player.see('Ready to play');
    await player.take('instance');
    await untilThere([...PLAYERS_MODS, ...PACKS_MODS]);
    await player.press('Worlds');
    await player.page.locator('li ::-p-text(Old harbour)').hover();
    await player.take('worlds');
    await player.press('Play world');
    // The game is told the world by its folder name, not by the level name shown in the list.
    expect((await program.runningGame('copper-coast')).args).toContain('Harbour');
    await player.see('Running');
    await player.take('plays');
  }, 300_000);
});
