/*
 * Follows a Microsoft player who saves skins, wears one, puts them in order and adds more by
 * dropping files. All tests share one program and run in the order of the file: the second needs
 * the two skins that the first leaves behind, and the last one ends by changing the account.
 * `worn` looks at the account on the side of the services, while `saved` and `inOrder` ask the
 * launcher, so a test can tell what was sent from what was merely kept.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import type { ElementHandle } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program, waitFor } from './program.ts';
import { SignInBrowser } from './sign-in-browser.ts';

const SKINS = path.join(import.meta.dirname, '../../resources/default-skins');

let services: Services;
let browser: SignInBrowser;
let program: Program;
let player: Player;

beforeAll(async () => {
  services = await startServices();
  browser = new SignInBrowser();
  // Puts the folder of `SignInBrowser` first in the program's `PATH`, so that its `xdg-open` is
  // found before the system's.
  program = await Program.start(services, { env: browser.env });
  player = await Player.signedIn(program, 'skins');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
  browser.remove();
});

/**
 * Gives the variant of the first skin and the alias of the active cape. Without such a cape the
 * second value is undefined, and the joined text is `SLIM,` instead of `SLIM,Dusk`.
 */
const worn = () => {
  const alex = services.microsoft.players.find(({ name }) => name === 'Alex')!;
  const cape = alex.capes.find(({ state }) => state === 'ACTIVE');
  return [alex.skins[0]?.variant, cape?.alias];
};

/** Once the number of saved skins is right, their ids in the player's order. */
const saved = (count: number) =>
  waitFor(`${count} saved skins`, async () => {
    const presets = await program.api((api) => api.skin.presets.list());
    return presets.length === count ? presets.map(({ id }) => id) : undefined;
  });

/**
 * Works only while exactly two skins are saved, as `saved(2)` waits for that number first.
 */
const inOrder = (...ids: (string | undefined)[]) =>
  waitFor('the new order', async () => (await saved(2)).join() === ids.join() || undefined);

/**
 * Looks the tiles up anew on each call, in the order of the page, since a change of order may move
 * or replace them.
 */
const tiles = () => player.page.$$('[draggable="true"]');

async function middleOf(element: ElementHandle | undefined): Promise<[number, number]> {
  const { x, y, width, height } = (await element!.boundingBox())!;
  // A box at x 100 with a width of 80 gives 140.
  return [x + width / 2, y + height / 2];
}

test.skipIf(process.platform !== 'linux')(
  'a player saves a skin with a cape and puts it on',
  async () => {
    player.explainFailure(program);
    const { page } = player;
    await program.api((api) => api.auth.loginMicrosoft());
    await player.press('Customization');
    // Exactly one skin must be there first, so that two after saving prove that one was added.
    await saved(1);

    await player.press('Add a skin');
    // The wait has to begin before the press, or the chooser could open unnoticed.
    const [chooser] = await Promise.all([page.waitForFileChooser(), player.press('Replace skin')]);
    await chooser.accept([path.join(SKINS, 'slim/kai.png')]);
    await player.press('Dusk');
    await player.take('new');
    await player.press('Save');
    await player.seeNoDialog();
    await saved(2);

    await player.take('picked');
    await player.press('Apply');
    await waitFor('the new look', async () => worn().join() === 'SLIM,Dusk' || undefined);
    // The services may know the new look before the page does, and the picture should show the
    // page at rest.
    await page.waitForFunction(`!document.body.textContent.includes('Unsaved changes')`);
    await player.take('worn');
  },
);

test.skipIf(process.platform !== 'linux')('saved skins are put in order', async () => {
  player.explainFailure(program);
  const { page } = player;
  const [first, second] = await saved(2);
  // The second tile moves one place to the left, which turns first, second into second, first.
  const button = await (await tiles())[1]!.$('button');
  await button!.focus();
  await page.keyboard.down('Control');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Control');
  await inOrder(second, first);
  const [from, to] = await Promise.all((await tiles()).map(middleOf));
  await page.mouse.move(...from!);
  await page.mouse.down();
  // The steps in between matter: a browser begins a drag only once the mouse moves with its button
  // held.
  await page.mouse.move(...to!, { steps: 5 });
  await page.mouse.up();
  await inOrder(first, second);
});

test.skipIf(process.platform !== 'linux')('what the services refuse is told', async () => {
  player.explainFailure(program);
  const before = worn();
  services.microsoft.trouble('/minecraft/profile/skins', { status: 400 }, 1);
  await player.press('Noor');
  await player.press('Apply');
  await player.see('That file is not a valid skin');
  await player.take('refused');
  expect(worn()).toEqual(before);
  await player.press('Reset');
});

test.skipIf(process.platform !== 'linux')('only pictures become skins', async () => {
  player.explainFailure(program);
  // Earlier tests decide how many skins there are, so the number is read, not assumed.
  const { length } = await program.api((api) => api.skin.presets.list());
  const notes = path.join(program.home, 'notes.txt');
  writeFileSync(notes, 'Feed the bees');
  await player.drop(notes);
  await player.see('That file type cannot be added here');
  // Proves something only after the message: before the launcher has dealt with the file, there
  // would be no dialog either.
  await player.seeNoDialog();

  await player.drop(notes, path.join(SKINS, 'wide/ari.png'));
  await player.take('dropped');
  await player.press('Save');
  await player.seeNoDialog();
  // Of the two dropped files only the picture counts: two saved skins become three, not four.
  await saved(length + 1);

  await program.api((api) => api.auth.loginOffline('Marlowe'));
  await player.see('Skin editing is available for Microsoft accounts');
});
