/*
 * Lets a newcomer on Linux sign in, import two instances from another launcher and play a world in
 * one of them. The other launcher's folder is written into a temporary home before the program
 * starts, and the program gets that same home. Its files are hashed at the beginning and again at
 * the end, so importing and playing must leave them as they were. What the game writes has to turn
 * up in the imported copy instead.
 */
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { hashesOf, inFolder, mmcInstance, writeFiles } from '../other-launchers.ts';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';
import { SignInBrowser } from './sign-in-browser.ts';

let services: Services;
let browser: SignInBrowser;
let program: Program;
let player: Player;
let otherLauncher: string;

beforeAll(async () => {
  services = await startServices();
  browser = new SignInBrowser();
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  otherLauncher = path.join(home, '.local/share/PrismLauncher');
  // Puts both instances into one set of files. Sky Islands later shows that the launcher has found
  // them, and Quiet Farm is the one that gets played.
  writeFiles(otherLauncher, {
    ...inFolder('instances/farm', await mmcInstance('Quiet Farm')),
    ...inFolder('instances/islands', await mmcInstance('Sky Islands')),
  });
  // HOME stands after the spread, so it wins over a value that the browser's environment might
  // bring.
  const env = { ...browser.env, HOME: home, XDG_DATA_HOME: '' };
  program = await Program.start(services, { home, env });
  player = await Player.at(program, 'evening-new');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
  browser.remove();
});

const inFarm = (file: string) => program.inInstance('quiet-farm', file);

/** What the game leaves in the world. */
const HARVEST = 'saves/Quiet Farm/data/harvest.txt';
/**
 * Two minutes are far longer than the steps before Stop should take, so the game ends by the
 * button and not by itself.
 */
const GAME = { files: { [HARVEST]: 'Twelve pumpkins' }, stayMs: 120_000 };

test.skipIf(process.platform !== 'linux')(
  'somebody new brings the worlds of another launcher and plays in one of them',
  async () => {
    player.explainFailure(program);
    const { page } = player;
    // Taken before the first press, so that it covers the import as well as the game.
    const before = await hashesOf(otherLauncher);

    await player.take('start');
    await player.press('Microsoft');
    await player.press('Continue with Microsoft');
    await player.press('No thanks');
    await player.press('Close');
    await player.seeNoDialog();
    await player.see('Alex');
    await player.take('welcome');

    await player.press('Library');
    await player.press('Import');
    await player.press('From launcher');
    await player.press('Prism / MultiMC');
    await player.see('Sky Islands');
    await player.take('found');
    await player.pressInDialog('Import');
    await player.seeNoDialog();
    await player.take('brought');

    await player.press('Quiet Farm');
    await player.press('Worlds');
    // The instance and its world have the same name, so the search is limited to list entries in
    // the main part of the page.
    await page.locator('main li ::-p-text(Quiet Farm)').hover();
    await player.take('worlds');
    // Possible only after the import, which makes the instance's folder, and needed before the
    // game starts.
    writeFileSync(inFarm('tiny-game.json'), JSON.stringify(GAME));
    await player.press('Play world');
    await player.fetchWindowBack();
    await player.see('Running');
    await player.take('playing');
    // Shorter times don't count as played.
    await sleep(1100);
    await player.press('Stop');
    await player.see('Ready to play');
    await player.take('played');

    await player.press('Dashboard');
    await player.see('1 of 7');
    await page.locator('main [aria-label="Quiet Farm"]').hover();
    await player.see('Singleplayer');
    await player.take('home');
    // Together with the unchanged hashes below, this shows that the game played in the copy and
    // not in the original world.
    expect(existsSync(inFarm(HARVEST))).toBe(true);
    expect(await hashesOf(otherLauncher)).toEqual(before);
  },
);
