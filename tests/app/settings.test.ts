/*
 * Takes one signed-in player through the settings pages of a single running program, in one long
 * test. Each step presses what it finds by its name or role, then waits for what the page shows
 * or, through `seeStored`, for what the back end has kept. The steps share one window, so their
 * order matters: a page stays open until the next one is pressed. The pictures are taken on the
 * way, in the state that the steps before them left.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppSettings } from '../../bridge/records/settings.ts';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program, waitFor } from './program.ts';

let services: Services;
let program: Program;
let player: Player;
let page: Page;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  player = await Player.signedIn(program, 'settings');
  ({ page } = player);
});
afterAll(async () => {
  // The program goes first, so that it never runs on without its services.
  await program.remove();
  await services.stop();
});

function pressRadio(group: string, place: number): Promise<void> {
  const radio = `[role="radiogroup"][aria-label="${group}"] [role="radio"]`;
  // Counts from 1 and only among siblings that match, so other elements between the radios don't
  // shift the place: `pressRadio('Theme', 2)` clicks the second radio of that group.
  return page.locator(`:nth-child(${place} of ${radio})`).click();
}

/** Once the back end has stored it. */
async function seeStored(key: keyof AppSettings, value: unknown): Promise<void> {
  await waitFor(`${key} to be stored`, async () => {
    const settings = await program.api((api) => api.settings.getAll());
    // Compares as text, so lists and objects match by content, but their keys must come in the
    // same order. `waitFor` would take `false` as an answer, hence `|| undefined`.
    return JSON.stringify(settings[key]) === JSON.stringify(value) || undefined;
  });
}

test('a player arranges the launcher, brings another Java and looks after the disk', async () => {
  player.explainFailure(program);
  await player.press('Settings');
  await player.see('Choose your preferred language');
  await player.take('general');
  // A click only flips the switch: the wait for `false` relies on its having been on.
  await page.locator('[role="switch"] ::-p-text(Minimize on Launch)').click();
  await seeStored('minimizeOnLaunch', false);

  await player.press('Appearance');
  await pressRadio('Theme', 2);
  await pressRadio('Accent', 12);
  await player.see('Pick one or two colors');
  await player.fill('Color 1', '#ABC');
  await pressRadio('Layout', 2);
  await player.take('appearance');
  const { accent, classes } = (await page.evaluate(
    `({ accent: localStorage.getItem('customAccent'), classes: document.documentElement.className })`,
  )) as { accent: string; classes: string };
  // The short form is stored in full and in lower case, each digit doubled: `#ABC` becomes
  // `#aabbcc`.
  expect(JSON.parse(accent)).toMatchObject({ from: '#aabbcc' });
  expect(classes).toContain('light');
  await pressRadio('Theme', 3);
  await pressRadio('Accent', 1);
  await pressRadio('Layout', 1);

  await player.press('Java Manager');
  await player.see('Detected platform');
  await player.press('Install');
  // Only the start of the label is given, so any Java version will do.
  await page.locator('button[aria-label^="Remove: Java"]').wait();
  await player.take('java');

  await player.press('Storage');
  await player.see('Shared Libraries');
  await player.take('storage');

  await player.press('Default Options');
  await player.press('Add argument');
  await player.fill('JVM Arguments', '-Xss2M');
  await player.fill('Pre-Launch Command', ' echo hello ');
  // The command was typed with a space at either end and is stored without them.
  await seeStored('defaultOptions', { jvmArgs: ['-Xss2M'], preLaunchCommand: 'echo hello' });
  await player.take('defaults');

  await player.press('Privacy');
  await player.press('Scan now');
  await player.see('No known malware found.');
  await player.take('privacy');

  await player.press('Notifications');
  await player.see('Enable notifications');
  await player.take('notifications');

  await player.press('About');
  await player.press('Share launcher logs');
  await page.locator('::-p-aria([name="Open"][role="button"])').wait();
  await player.take('about');

  // The language comes last: afterwards, the English names that `press` looks for are gone.
  await player.press('General');
  await page.locator('::-p-text(English)').click();
  await page.locator('[popover] ::-p-text(Polski)').click();
  await player.see('Wybierz preferowany język');
  await player.take('polish');
});
