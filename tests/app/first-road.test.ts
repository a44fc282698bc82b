/*
 * Takes a newcomer from an offline name to a game that crashes, is repaired and runs again, all in
 * one test with one window. The instance is handled through its card in the library, with
 * `pressOnCard` for the buttons that sit on it. The test steers what happens from outside: it
 * holds back a download at the service to look at the progress, and writes a file into the
 * instance to bring about the crash.
 */
import { writeFileSync } from 'node:fs';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { LOADING_SCREEN_CRASH } from './loading-screen-crash.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';

const CARD = '[data-card][aria-label="My first world"]';

let services: Services;
let program: Program;
let player: Player;
let page: Page;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  player = await Player.at(program, 'first-road');
  // The parentheses are needed, because a statement that begins with a brace would be read as a
  // block.
  ({ page } = player);
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

/** A card shows its buttons only under the pointer. */
async function pressOnCard(name: string): Promise<void> {
  await page.locator(CARD).hover();
  await player.press(name);
}

test('a newcomer signs in, creates an instance, plays, crashes, repairs and plays again', async () => {
  player.explainFailure(program);

  await player.press('Tarnwick');
  await player.fill('Username', 'Newcomer');
  await player.take('name');
  await player.press('Log in');

  await player.button('No thanks').wait();
  await player.take('question');
  await player.press('No thanks');
  await player.see('Early access');
  await player.take('notice');
  await player.press('Close');
  await player.seeNoDialog();

  await player.press('Library');
  await player.press('New Instance');
  await player.fill('Instance Name', 'My first world');
  await player.press('Minecraft Version: Select Minecraft version');
  await player.press('1.20.4');
  await player.press('Fabric');
  await player.take('new-instance');
  // A promise runs its function at once, so the real `resolve` is already in place when the next
  // line is reached. The empty function is only a first value until then.
  let finishDownload = () => {};
  const until = new Promise<void>((resolve) => (finishDownload = resolve));
  // Set before the instance is created, so that the game's jar is held back from the start.
  // Otherwise the download could be over before the test has seen it.
  services.mojang.trouble('/v1/objects/1.20.4/client.jar', { until });
  await player.press('Create Instance');
  await player.seeNoDialog();
  await player.see('1 download active');
  await player.see('My first world - Downloading');
  await player.take('installation');
  // Lets the held jar through; the game can't be played before its installation ends.
  finishDownload();

  await pressOnCard('Play Now');
  await player.fetchWindowBack();
  await player.take('game-runs');
  await pressOnCard('Console');
  // The name typed at the sign-in has reached the game.
  await player.see('Setting user: Newcomer');
  await player.take('console');
  await player.press('Stop');
  await player.see('Stopped');
  await player.take('stopped');
  await page.keyboard.press('Escape');
  await player.seeNoDialog();

  // The first start went without this file and ran well; the next one reads it and crashes.
  writeFileSync(program.inInstance('my-first-world', 'tiny-game.json'), LOADING_SCREEN_CRASH);
  await pressOnCard('Play Now');
  await player.see('Loading screen problem');
  await player.take('crash');
  await player.press('Turn off the loading screen');
  // Playing again has to wait for this, or the game could start with the loading screen still on.
  await player.see('Fix applied');
  await player.take('fix');
  await player.press('Play again');
  await player.fetchWindowBack();
  await player.seeNoDialog();
  await pressOnCard('Console');
  await player.see('Sound engine started');
  await player.take('plays-again');
  // Exactly one entry: the stopped game and the crashed one no longer count as running.
  expect(await program.api((api) => api.game.getRunning())).toEqual(['my-first-world']);
}, 300_000);
