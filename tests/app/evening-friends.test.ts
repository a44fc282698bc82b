/*
 * Plays one evening on Linux: signing in with Microsoft, a friend's invitation, a server that
 * needs a modpack, and a new skin. The test works on both sides, as it changes or reads people in
 * `services.microsoft` and presses what the launcher shows of them. The sign-in browser is made
 * first, because its environment has to be handed over when the program starts.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';
import { SignInBrowser } from './sign-in-browser.ts';

let services: Services;
let browser: SignInBrowser;
let program: Program;
let player: Player;

beforeAll(async () => {
  services = await startServices();
  browser = new SignInBrowser();
  program = await Program.start(services, { env: browser.env });
  player = await Player.at(program, 'evening-friends');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
  browser.remove();
});

/**
 * Searches the service's players anew on each call, so it can be used before and after a change. A
 * wrong name gives undefined, as the `!` checks nothing at run time.
 */
const person = (name: string) => services.microsoft.players.find((each) => each.name === name)!;

const ADDRESS = 'road.example.org';

test.skipIf(process.platform !== 'linux')(
  'somebody follows a friend to a server and comes back in a new skin',
  async () => {
    player.explainFailure(program);
    const { page } = player;
    await player.press('Microsoft');
    await player.press('Continue with Microsoft');
    await player.press('No thanks');
    await player.press('Close');
    await player.seeNoDialog();

    await player.press('Friends');
    await player.see('Online');
    await player.take('friends');
    // Changes the friend on the service's side only; the press on Refresh makes the open page ask
    // again.
    services.microsoft.friends.of(person('Robin')).presence = {
      status: 'PLAYING_SERVER',
      joinInfo: { invited: true, value: ADDRESS },
    };
    await player.press('Refresh');
    await player.see(`Playing on ${ADDRESS}`);
    await player.see('Robin invited you to play');
    await player.take('invited');
    await page.keyboard.press('Escape');
    await player.seeNoDialog();

    await player.press('Servers');
    await player.fill('Search servers by name, address, or tags...', ADDRESS);
    // Quiet Valley doesn't match the address, so its disappearance shows that the list has been
    // filtered.
    await page.waitForFunction(`!document.body.textContent.includes('Quiet Valley')`);
    await player.take('found');
    await player.press('View details for The Lantern Road');
    await player.press('Join');
    await player.see('Required modpack');
    await player.take('join');
    await player.press('Install and Join');
    await player.fetchWindowBack();
    await player.press('Lantern Road');
    await player.see('Chainwork');
    await player.take('playing');
    await player.press('Stop');
    await player.see('Ready to play');

    // Remembers the first skin before the change, for the comparison at the end.
    const [before] = person('Alex').skins;
    await player.press('Customization');
    await player.press('Noor');
    await player.take('skin');
    await player.press('Apply');
    // The notice about unsaved changes goes away once the skin is applied; leaving the page
    // earlier could lose it.
    await page.waitForFunction(`!document.body.textContent.includes('Unsaved changes')`);
    await player.press('Dashboard');
    await player.button('The Lantern Road').wait();
    await player.take('home');
    // The proof comes from the service, not from the page: the first skin of the account has
    // another address than before.
    expect(person('Alex').skins[0]!.url).not.toBe(before!.url);
  },
);
