import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFailed, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Program, waitFor } from './program.ts';

/** Each station of the road leaves a picture here, to be looked at. */
const PICTURES = path.join(import.meta.dirname, '../../screenshots/first-road');

/** Of what opens, closes or changes; longer ones, such as a countdown, go on. */
const MOVEMENT_ENDS = `Promise.allSettled(
  document.getAnimations()
    .filter(({ effect }) => effect.getComputedTiming().endTime < 1000)
    .map(({ finished }) => finished),
)`;

const CARD = '[data-card][aria-label="My first world"]';

let services: Services;
let program: Program;
let page: Page;
let pictures = 0;

beforeAll(async () => {
  rmSync(PICTURES, { recursive: true, force: true });
  mkdirSync(PICTURES, { recursive: true });
  services = await startServices();
  program = await Program.start(services);
  page = await program.window();
  page.setDefaultTimeout(60_000);
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

const button = (name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`);
const press = (name: string) => button(name).click();
const see = (text: string) => page.locator(`::-p-text(${text})`).wait();
const dialogToClose = () => page.waitForFunction(`!document.querySelector('[role="dialog"]')`);

async function fill(field: string, text: string): Promise<void> {
  await page.locator(`::-p-aria([name="${field}"][role="textbox"])`).fill(text);
}

async function take(name: string): Promise<void> {
  await page.evaluate(MOVEMENT_ENDS);
  const file = `${String(++pictures).padStart(2, '0')}-${name}.png`;
  await page.screenshot({ path: path.join(PICTURES, file) as `${string}.png` });
}

/** The buttons of a card come with the pointer. */
async function pressOnCard(name: string): Promise<void> {
  await page.locator(CARD).hover();
  await press(name);
}

/** The launcher makes room for the game; the player fetches it back from the taskbar. */
async function fetchWindowBack(): Promise<void> {
  const session = await page.createCDPSession();
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await waitFor('the window to make room', async () => {
    const { bounds } = await session.send('Browser.getWindowBounds', { windowId });
    return bounds.windowState === 'minimized' || undefined;
  });
  const bounds = { windowState: 'normal' } as const;
  await session.send('Browser.setWindowBounds', { windowId, bounds });
  await session.detach();
}

/** The game dies in its loading screen until that is switched off. */
const CRASH = {
  lines: [
    '[main/INFO]: Loading Minecraft',
    '[main/ERROR]: No window. See https://neoforged.net/meta/displayerrors',
  ],
  exitCode: 1,
  curedBy: { file: 'config/fml.toml', text: 'earlyWindowControl = false' },
};

test('a newcomer signs in, creates an instance, plays, crashes, repairs and plays again', async () => {
  onTestFailed(async () => {
    await take('failed');
    console.error(`The window as it was: ${PICTURES}\n${program.log().slice(-3000)}`);
  });

  await press('Tarnwick');
  await fill('Username', 'Newcomer');
  await take('name');
  await press('Log in');

  await button('No thanks').wait();
  await take('question');
  await press('No thanks');
  await see('Early access');
  await take('notice');
  await press('Close');
  await dialogToClose();

  await press('Library');
  await press('New Instance');
  await fill('Instance Name', 'My first world');
  await press('Minecraft Version: Select Minecraft version');
  await press('1.20.4');
  await press('Fabric');
  await take('new-instance');
  let finishDownload = () => {};
  const until = new Promise<void>((resolve) => (finishDownload = resolve));
  services.mojang.trouble('/v1/objects/1.20.4/client.jar', { until });
  await press('Create Instance');
  await dialogToClose();
  await see('1 download active');
  await see('My first world - Downloading');
  await take('installation');
  finishDownload();

  await pressOnCard('Play Now');
  await fetchWindowBack();
  await take('game-runs');
  await pressOnCard('Console');
  await see('Setting user: Newcomer');
  await take('console');
  await press('Stop');
  await see('Stopped');
  await take('stopped');
  await page.keyboard.press('Escape');
  await dialogToClose();

  const plan = path.join(program.home, 'data/instances/my-first-world/tiny-game.json');
  writeFileSync(plan, JSON.stringify(CRASH));
  await pressOnCard('Play Now');
  await see('Loading screen problem');
  await take('crash');
  await press('Turn off the loading screen');
  await see('Fix applied');
  await take('fix');
  await press('Play again');
  await fetchWindowBack();
  await dialogToClose();
  await pressOnCard('Console');
  await see('Sound engine started');
  await take('plays-again');
  expect(await program.api((api) => api.game.getRunning())).toEqual(['my-first-world']);
}, 300_000);
