/*
 * Opens the page of one instance and goes through its tabs: files, worlds, gallery and console,
 * with two runs of the game, one of them a crash. Two instances are installed beforehand, Harbour
 * to work in and Attic to receive a copied world. The test writes files straight into Harbour's
 * folder, acts through the window, and then looks at the disk, at the arguments of the game or at
 * what the paste service received. A dialog has to be gone before the next press, which is why
 * `seeNoDialog` follows so many steps.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { LOG_PASTE_HOST } from '../../bridge/public-hosts.ts';
import { writeLevelDat } from '../nbt.ts';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;
let player: Player;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  player = await Player.signedIn(program, 'instance-page');
  // An empty `hidden` list leaves no tab hidden. The storage belongs to the page, so it can be set
  // once the page is open, and the reload makes the page start with it.
  await player.page.evaluate(`localStorage.setItem('quenfall-detail-tabs', '{ "hidden": [] }')`);
  await player.page.reload();
  await program.api(async (api) => {
    // So that the window stays while the game runs.
    await api.settings.set({ minimizeOnLaunch: false });
    const { versions } = await api.versions.getVanilla();
    const versionEntry = versions.find(({ type }) => type === 'release')!;
    for (const name of ['Harbour', 'Attic']) {
      // The promise resolves at the next completion, whichever instance it belongs to. Creating
      // one instance at a time, and listening before `create`, ties each completion to its own
      // instance.
      const installed = new Promise((resolve) => api.installation.onComplete(resolve));
      await api.instances.create({ name, versionEntry });
      await installed;
    }
  });
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

function write(file: string, content: string | Buffer): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
}

async function choose(row: string, command: string): Promise<void> {
  await player.page.locator(`::-p-text(${row})`).click({ button: 'right' });
  await player.press(command);
}

async function tapBottomOf(card: string): Promise<void> {
  const found = await player.page.locator(`[data-card][aria-label="${card}"]`).waitHandle();
  // Scrolling comes before measuring, since it moves the card and would make an earlier box wrong.
  await found.scrollIntoView();
  const { x, y, height } = (await found.boundingBox())!;
  // Taps 60 pixels from the left edge and 30 above the bottom: a card at x 20, y 100 with height
  // 200 is touched at 80, 270.
  await player.page.touchscreen.tap(x + 60, y + height - 30);
}

const CRASH = {
  lines: [
    'Loading Minecraft',
    ...Array.from({ length: 20_000 }, (_, line) => `Line ${line}`),
    'java.lang.OutOfMemoryError: Java heap space',
  ],
  exitCode: 1,
};

test('files, worlds, screenshots and the log of an instance are in its page', async () => {
  player.explainFailure(program);
  const level = writeLevelDat({ LevelName: '§6Our Island', LastPlayed: 1_700_000_000_000n });
  write(program.inInstance('harbour', 'saves/New World/level.dat'), level);
  // Of so many worlds, only the rows on screen are drawn.
  const oldLevel = writeLevelDat({ LastPlayed: 1n });
  // With New World this makes the 251 worlds seen later. Their `LastPlayed` of 1 is far older than
  // that of New World, which is the one that a bare press on "Play world" is expected to start.
  for (let run = 1; run <= 250; run++) {
    write(program.inInstance('harbour', `saves/Run ${run}/level.dat`), oldLevel);
  }
  const picture = sharp({ create: { width: 1280, height: 720, channels: 3, background: 'teal' } });
  write(program.inInstance('harbour', 'screenshots/Größe 1.png'), await picture.png().toBuffer());
  const outside = ['map.txt', 'list.txt'].map((name) => path.join(program.home, name));
  for (const file of outside) write(file, 'text');

  await player.press('Library');
  // By touch: under a mouse, the card would show "Play Now" there.
  await tapBottomOf('Harbour');
  await player.press('More');
  // Moves the focus through the menu and out at its end, as a player without a mouse would, and
  // the menu has to close by itself.
  for (const key of ['Tab', 'End', 'Tab'] as const) await player.page.keyboard.press(key);
  // A menu that the keyboard has left would cover what comes next.
  await player.page.waitForFunction(`!document.querySelector('[popover="auto"]:popover-open')`);
  await player.press('Files');
  await player.see('saves');
  await player.drop(...outside);
  await player.see('2 of 2 item(s) added to this folder');
  await player.take('dropped');
  await player.press('Close');
  await player.seeNoDialog();
  await choose('list.txt', 'Rename');
  await player.fill('New name', 'plan.md');
  await player.page.keyboard.press('Enter');
  await player.seeNoDialog();
  await player.see('plan.md');
  await choose('map.txt', 'Delete');
  await player.take('delete');
  await player.press('Delete');
  await player.seeNoDialog();
  await player.take('files');
  expect(existsSync(program.inInstance('harbour', 'map.txt'))).toBe(false);
  expect(readFileSync(program.inInstance('harbour', 'plan.md'), 'utf8')).toBe('text');

  await player.press('Worlds');
  await player.see('251 world(s)');
  expect((await player.page.$$('li [aria-label="Play world"]')).length).toBeLessThan(50);
  await choose('New World', 'Copy to instance...');
  await player.take('destinations');
  // Takes the first instance on offer. The message that follows confirms that it was Attic.
  await player.page.locator('[role="dialog"] li button').click();
  await player.see('Saved as "New World" in Attic.');
  expect(existsSync(program.inInstance('attic', 'saves/New World/level.dat'))).toBe(true);
  await player.press('Close');
  await player.seeNoDialog();
  await player.page.locator('li ::-p-text(New World)').hover();
  await player.take('worlds');
  // The page is loaded anew, as when a hidden window is shown again.
  await player.page.reload();
  await player.press('Browse worlds');
  await player.press('Back');
  await player.press('Play world');
  expect((await program.runningGame('harbour')).args).toContain('New World');
  await player.take('played');

  await player.press('Gallery');
  await player.see('1 screenshot(s)');
  // `naturalWidth` stays 0 until a picture has loaded, so this waits for loading too. The list
  // shows a version 800 pixels wide, while the dialog below has to show the full 1280.
  await player.page.waitForFunction(
    `document.querySelector('li [aria-label="1 / 1"] img')?.naturalWidth === 800`,
  );
  await player.press('1 / 1');
  await player.page.waitForFunction(
    `document.querySelector('[role="dialog"] img')?.naturalWidth === 1280`,
  );
  await player.press('Copy image');
  await player.see('Screenshot copied to clipboard');
  await player.take('picture');
  await player.page.keyboard.press('Escape');
  await player.seeNoDialog();

  await player.press('Console');
  await player.see('Setting user: Marlowe');
  await player.take('log');
  await player.press('Stop');
  await player.see('Ready to play');
  // Has to be in the instance's folder before Play is pressed, and after the first run, which was
  // to go on until Stop.
  write(program.inInstance('harbour', 'tiny-game.json'), JSON.stringify(CRASH));
  await player.press('Play');
  await player.see('Game crashed');
  await player.press(`Share to ${LOG_PASTE_HOST}`);
  await player.see('Share URL');
  const shared = [...services.paste.pastes.values()].join().split('\n');
  expect([shared[0], shared[999], shared.at(-1)]).toEqual([
    'Loading Minecraft',
    'Line 998',
    'java.lang.OutOfMemoryError: Java heap space',
  ]);
  expect(shared[1000]).toMatch(/^\[tarnwick: 1\d{4} lines left out\]$/);
  await player.take('crashed');
  await player.page.keyboard.press('Escape');
  await player.seeNoDialog();
  await player.see('OutOfMemoryError');
  await player.take('crash-log');
});
