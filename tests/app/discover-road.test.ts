/*
 * Goes through the Content Hub as a signed-in player: a mod with its dependencies, a modpack with
 * an update, and a description that tries to cover the window. The three tests share one window,
 * and each begins by pressing Content Hub, wherever the last one ended. What the pages say is
 * checked with `player`, and what was installed with `filesIn`, which reads the instance's folder.
 */
import { readdirSync } from 'node:fs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program, waitFor } from './program.ts';

let services: Services;
let program: Program;
let player: Player;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  player = await Player.signedIn(program, 'discover-road');
  // The first test picks this instance by its name in a dialog and reads its files under the
  // folder name `evening-world`.
  await program.addInstance('Evening world');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

const filesIn = (instance: string, folder: string) =>
  readdirSync(program.inInstance(instance, folder)).sort();

test('a player finds a mod, looks at it and installs it with what it needs', async () => {
  player.explainFailure(program);
  await player.press('Content Hub');
  await player.press('Mod');
  await player.press('Fabric');
  await player.press('Decoration');
  await player.fill('Search mod...', 'lantern');
  // The heading with one result shows that the search has taken effect; before that, the next
  // press could meet the unfiltered list.
  await player.page.locator('::-p-aria([name="Mod (1 results)"][role="heading"])').wait();
  await player.take('found');
  await player.press('Lanterns Everywhere');
  await player.see('What you can do');
  await player.take('description');
  await player.press('Gallery');
  await player.press('1 / 5');
  await player.page.keyboard.press('ArrowRight');
  await player.see('2 / 5');
  await player.take('picture');
  await player.page.keyboard.press('Escape');
  // The picture must be closed first, since the next press is meant for the page beneath it.
  await player.seeNoDialog();

  await player.press('Install');
  await player.see('Pick an instance');
  await player.take('which-instance');
  // Looks only inside the dialog, because the name of the instance can also stand elsewhere on the
  // page.
  await player.page.locator('[role=dialog] ::-p-text(Evening world)').click();
  await player.see('Install dependencies?');
  await player.take('dependencies');
  await player.page.keyboard.press('Enter');
  // Counts finished jars only, so files with other endings don't end the wait early. Three are the
  // mod and its two dependencies. `|| undefined` turns false into the value that asks for another
  // attempt.
  await waitFor(
    'the mod and what it needs',
    async () =>
      filesIn('evening-world', 'mods').filter((name) => name.endsWith('.jar')).length === 3 ||
      undefined,
  );
  await player.press('Evening world');
  await player.see('Chainwork');
  await player.take('installed');
  expect(filesIn('evening-world', 'mods')).toEqual([
    'chainwork-3.1.1.jar',
    'flint-api-0.96.4.jar',
    'lanterns-everywhere-2.1.0.jar',
  ]);
});

test('a modpack is installed, and updated after a look at what changes', async () => {
  player.explainFailure(program);
  const { page } = player;
  await player.press('Content Hub');
  await player.press('Modpack');
  await player.press('Lantern Road');
  await player.press('Versions');
  // The second row holds an older version, which leaves an update for the steps below.
  await page.locator('tr:nth-child(2) [aria-label="Install"]').click();
  await player.see('Manage your Minecraft instances');
  await player.press('Lantern Road');
  await player.press('Update');
  await player.see('Quiet Steps');
  await player.take('changes');
  await player.pressInDialog('Update');
  // Quiet Steps 1.6.0 comes with the new version, so its jar shows that the update has reached the
  // folder. Looking for removed mods before that could still find them.
  await waitFor(
    'the new version',
    async () => filesIn('lantern-road', 'mods').includes('quiet-steps-1.6.0.jar') || undefined,
  );
  await player.see('1.2.0');
  await player.take('updated');
  // Joined into one string, the names can be searched for a part of a name, whatever version
  // follows it.
  expect(filesIn('lantern-road', 'mods').join()).not.toContain('long-night');
});

/** What the player can see of a description and of the cover that it brings, in pixels. */
const SEEN_PARTS = `new Promise((resolve) => {
  const observer = new IntersectionObserver((entries) => {
    resolve(entries.map(({ intersectionRect }) => intersectionRect.toJSON()));
  });
  const parts = document.querySelectorAll('.rich-text, .rich-text [style*=fixed]');
  for (const part of parts) observer.observe(part);
})`;

// Compares areas as the window shows them, after clipping, instead of the sizes that the styles
// ask for.
test('a description that tries to cover the whole window covers only itself', async () => {
  player.explainFailure(program);
  await player.press('Content Hub');
  await player.press('Mod');
  await player.fill('Search mod...', 'diamonds');
  await player.press('Free Diamonds');
  await player.see('A cover');
  await player.take('cover');
  // The observer reports its targets in the order in which they were observed, here document
  // order, so the description comes before the cover inside it. A cover that escaped would have a
  // larger rectangle than the description, and without any cover the second value would be
  // undefined; both fail the comparison.
  const [description, cover] = (await player.page.evaluate(SEEN_PARTS)) as [object, object];
  expect(cover).toEqual(description);
});
