import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { drawSkin } from '../services/outfits.ts';
import { Program } from './program.ts';
import { SignInBrowser } from './sign-in-browser.ts';

let services: Services;
let program: Program;
let browser: SignInBrowser;

beforeAll(async () => {
  services = await startServices();
  browser = new SignInBrowser();
  program = await start();
});
afterAll(async () => {
  await program.remove();
  await services.stop();
  browser.remove();
});

function start(home?: string): Promise<Program> {
  // Without `home`, the key is left out altogether. With the home of an earlier program, the new
  // one finds that program's files.
  return Program.start(services, { env: browser.env, ...(home && { home }) });
}

/** Files in which a token can be read. */
function readableTokens(): string[] {
  // A file can vanish between the listing and the look at it, which then gives undefined instead
  // of an error. Reading as latin1 turns each byte into one character, so binary files can be
  // searched too.
  return readdirSync(program.home, { recursive: true, encoding: 'utf8' })
    .map((name) => path.join(program.home, name))
    .filter((file) => statSync(file, { throwIfNoEntry: false })?.isFile())
    .filter((file) => /-token-[0-9a-f]{8}-/.test(readFileSync(file, 'latin1')));
}

test.skipIf(process.platform !== 'linux')('a player signs in through the browser', async () => {
  const login = await program.api((api) => api.auth.loginMicrosoft());
  expect(login).toMatchObject({ ok: true, account: { type: 'microsoft' } });
  // The program has to end first, so that files written on quitting are searched as well.
  expect(await program.quit()).toBe(0);
  expect(readableTokens()).toEqual([]);

  program = await start(program.home);
  const { activeAccount } = await program.api((api) => api.auth.initialize());
  // `login.ok &&` is there for the types: the check above has already shown that it is true.
  expect(activeAccount).toEqual(login.ok && login.account);
  const [profile, friends] = await program.api((api) =>
    Promise.all([api.skin.getProfile(), api.friends.list()]),
  );
  expect([profile.code, friends.code]).toEqual(['SUCCESS', 'SUCCESS']);
  await program.api((api) => api.auth.logout());
  expect(await program.api((api) => api.friends.list())).toEqual({ code: 'FORBIDDEN' });
});

test.skipIf(process.platform !== 'linux')('a player finds out what a new friend does', async () => {
  const { friends, players, wardrobe } = services.microsoft;
  const [steve, alex] = ['Steve', 'Alex'].map((name) => players.find((each) => each.name === name));
  // Steve is the one who asks, so the request waits on the side of Alex, who accepts it below.
  friends.of(steve!).asked.add(alex!);
  friends.of(steve!).presence = { status: 'PLAYING_REALMS' };
  // A skin of the old format is 64 by 32 pixels, half as high as today's. `flatten` removes its
  // transparency, which turns the empty hat area black.
  const oldSkin = sharp(await drawSkin('#b3402a')).extract({
    left: 0,
    top: 0,
    width: 64,
    height: 32,
  });
  wardrobe.dress(steve!, await oldSkin.flatten().png().toBuffer());
  await program.api((api) => api.settings.set({ analyticsConsentChosen: true }));
  await program.api((api) => api.auth.loginMicrosoft());
  const page = await program.window();
  // Together with the analytics choice above, these two entries keep the dialogs of a start from
  // covering the page. The reload lets the page read them.
  await page.evaluate(`localStorage.setItem('hasFirstRunCompleted', 'true')`);
  await page.evaluate(`localStorage.setItem('performanceModeSuggested', 'true')`);
  await page.reload();
  await page.locator('::-p-aria([name="Friends"][role="button"])').click();
  await page.locator('::-p-aria([name="Accept: Steve"])').click();
  await page.locator('::-p-text(Playing on Realms)').wait();
  // Its hat is black, and the game doesn't show it.
  const head = await page.waitForSelector('img[alt="Steve"]');
  const { dominant } = await sharp(await head!.screenshot()).stats();
  // The skin's colour #b3402a has a red part of 179, while a drawn black hat would bring it close
  // to 0.
  expect(dominant.r).toBeGreaterThan(150);
  await page.keyboard.press('Escape');
  await page.waitForFunction(`!document.querySelector('[role="dialog"]')`);
});
