/*
 * Sets nearly everything that an instance's settings offer in one visit, saves it, and checks that
 * a started game gets it. The first save is made to fail by the Fabric service, and the second
 * goes through without anything being entered again, so the dialog has to keep its values in
 * between. The results are read from the arguments and environment of the running game and from
 * files in the instance's folder.
 */
import { readFileSync } from 'node:fs';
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
  // So that the window stays while the game runs.
  await program.api((api) => api.settings.set({ minimizeOnLaunch: false }));
  await program.addInstance('Workshop');
  player = await Player.signedIn(program, 'instance-settings');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

const fileOf = (name: string) => program.inInstance('workshop', name);

/** Saving asks first when the version changes. */
async function saveWithVersion(): Promise<void> {
  await player.press('Save changes');
  await player.press('Apply');
}

test('what a player sets for an instance holds when it is played', async () => {
  player.explainFailure(program);
  await player.press('Workshop');
  await player.press('Instance Settings');
  await player.press('Java & Memory');
  await player.press('4 GB');
  // The click puts the focus in the number field, where turning the wheel could change the value.
  // The 4 GB chosen before have to survive it.
  const memory = await player.page.waitForSelector('[role="dialog"] input[type="number"]');
  await memory!.click();
  // Whoever scrolls on from here changes nothing.
  await player.page.mouse.wheel({ deltaY: 100 });
  await player.press('Java Runtime: Java 17');
  await player.press('Java 21 (Delta)');
  await player.press('Add argument');
  // Pasted as one text, as from a guide. The quotes hold `-Dname=two words` together as a single
  // argument, and the `-Xmx6G` must not displace the 4 GB set above, which are expected as 4 ×
  // 1024 = 4096 megabytes.
  await player.paste('-Xmx6G -Dfrom.a=guide "-Dname=two words"');
  await player.take('java');
  await player.press('Window');
  await player.press('1366×768');
  await player.take('window');
  await player.press('Launch Hooks');
  await player.page.locator('::-p-text(Enable Custom Launch Hooks)').click();
  // The path is relative, and the file is later looked for in the instance's folder, so the
  // command has to run there.
  await player.fill('Pre-Launch Command', 'echo ready > hook.txt');
  await player.take('hooks');
  await player.press('Controls');
  await player.press('Jump: Space');
  await player.page.keyboard.press('KeyJ');
  await player.take('controls');
  await player.press('Installation');
  await player.press('Minecraft Version: 1.20.4');
  await player.press('1.20.1');
  await player.take('installation');

  // The chosen version can't be had at first.
  services.fabricMeta.trouble('/fabric', { status: 404 });
  await saveWithVersion();
  await player.see('Version change failed');
  await player.see('Could not reach the server');
  await player.take('refused');
  await player.press('Close');
  services.fabricMeta.recover();
  await saveWithVersion();
  await player.seeNoDialog();
  await player.see('MC 1.20.1');

  await player.press('Play');
  const { args, env } = await program.runningGame('workshop');
  expect(args).toEqual(expect.arrayContaining(['-Xmx4096M', '--width', '1366', '--height', '768']));
  expect(args).toEqual(expect.arrayContaining(['-Dfrom.a=guide', '-Dname=two words']));
  expect(args[args.indexOf('--version') + 1]).toContain('1.20.1');
  expect(env.MINECRAFT_JRE_LOCATION).toContain('java-runtime-delta');
  // Trimmed because `echo` ends its output with a line break.
  expect(readFileSync(fileOf('hook.txt'), 'utf8').trim()).toBe('ready');
  expect(readFileSync(fileOf('options.txt'), 'utf8')).toContain('key_key.jump:key.keyboard.j');

  await player.press('Instance Settings');
  await player.press('Controls');
  // Opened anew, the settings have to show the saved key, J instead of Space, even while the game
  // runs.
  await player.button('Jump: J').wait();
  await player.take('while-it-plays');
}, 300_000);
