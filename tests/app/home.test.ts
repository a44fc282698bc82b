/*
 * Goes through one long session in the launcher's window: the news, the server list, a join that
 * fails while a service is in trouble, and later joins from the dashboard. The steps build on each
 * other, since the game has to be installed and played once before the dashboard leads back to
 * Quiet Valley. Services start first because the program is started with them, and they stop last
 * for the same reason. Trouble is switched on and off between presses, so Retry meets services
 * that answer again.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;
let player: Player;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  // A hidden window would have no page to look at.
  await program.api((api) => api.settings.set({ minimizeOnLaunch: false }));
  player = await Player.signedIn(program, 'home');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

/** The server that the game of an instance was led to. */
async function serverOf(instanceId: string): Promise<string | undefined> {
  const { args } = await program.runningGame(instanceId);
  // Without the option `indexOf` gives -1, and the result is the first argument rather than
  // undefined, so callers compare with the exact address they expect.
  return args[args.indexOf('--quickPlayMultiplayer') + 1];
}

/** After long enough to count as played. */
async function endGame(instanceId: string): Promise<void> {
  await sleep(1100);
  await program.api((api) => api.game.stopAll());
  // Waiting for the stop keeps the next step from finding this run when it looks for a running
  // game.
  await program.untilGame(instanceId, 'stopped');
}

test('a player reads the news, finds a server, joins it, and comes back with one press', async () => {
  player.explainFailure(program);

  await player.see('No playtime yet');
  await player.take('dashboard');
  await player.page.locator('main ::-p-text(Welcome to Tarnwick)').click();
  await player.see('It has two paragraphs.');
  await player.take('news');
  await player.press('Close');
  await player.seeNoDialog();

  await player.press('Servers');
  await player.press('Game Version: Any Version');
  await player.press('1.12.2');
  // The filter has taken hold once a server of another version is gone, and the picture has to
  // wait for that.
  await player.page.waitForFunction(`!document.body.textContent.includes('Old Times')`);
  await player.take('servers');
  await player.press('View details for Quiet Valley');
  await player.see('A server to try things with.');
  await player.take('server');
  await player.press('Join');
  await player.see('Latest Release');
  await player.take('join');
  // The game is still to be installed, and its services are out of order.
  services.mojang.trouble('/', { status: 503 });
  await player.press('Join Server');
  await player.see('Installation Failed');
  await player.take('no-service');
  services.mojang.recover();
  await player.press('Retry');
  expect(await serverOf('latest-release')).toBe('valley.example.org');
  await player.seeNoDialog();
  await endGame('latest-release');

  await player.press('Dashboard');
  await player.see('1 of 7');
  await player.take('played');
  await player.press('Quiet Valley');
  expect(await serverOf('latest-release')).toBe('valley.example.org');
  await player.take('plays-again');
  await endGame('latest-release');

  await player.press('Join The Lantern Road');
  services.modrinth.trouble('/data', { status: 404 });
  await player.press('Install and Join');
  await player.see('Retry to download only the missing files.');
  await player.take('no-modpack');
  // Counted before Retry, which asks again: one request means that the 404 wasn't retried unasked.
  expect(services.modrinth.requestsTo('/data')).toHaveLength(1);
  services.modrinth.recover();
  await player.press('Retry');
  expect(await serverOf('lantern-road')).toBe('road.example.org');
  await player.take('plays-with-modpack');
  await endGame('lantern-road');
}, 300_000);
