/*
 * Follows one instance through the life a player gives it: tending 300 mods, handling files,
 * copying a picture, playing a world and changing settings. `beforeAll` installs a real mod
 * through the API, fills the rest of the folder by hand, and signs the player in once that is
 * done. The four tests share the window and run in order: the first opens the instance, and the
 * others go on from the page where the last one stopped. What the window shows is compared with
 * the disk or the arguments of the game.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeLevelDat } from '../nbt.ts';
import { startServices, type Services } from '../services/all.ts';
import { jar } from '../services/archives.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';

/**
 * The number of files in the mods folder after filling, counting the installed ones and the second
 * copy.
 */
const MODS = 300;

let services: Services;
let program: Program;
let player: Player;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  await program.addInstance('Lantern keep');
  await program.addInstance('Elsewhere');
  await program.api(async (api) => {
    const { hits } = await api.content.modrinth.search({ query: 'lanterns everywhere' });
    const project = (await api.content.modrinth.getProject(hits[0]!.id))!;
    const found = await api.content.modrinth.getVersions(project.id);
    // Deliberately not the newest version, so that a later test can switch to 2.1.0.
    const version = found.find(({ versionNumber }) => versionNumber === '2.0.0')!;
    await api.content.mods.install('lantern-keep', version, project);
  });
  // Comes after the installation, because the filling counts the mods that are there already.
  await fillInstance();
  player = await Player.signedIn(program, 'instance-road');
  // The player stays at the launcher while the game runs.
  await program.api((api) => api.settings.set({ minimizeOnLaunch: false }));
}, 120_000);
afterAll(async () => {
  await program.remove();
  await services.stop();
});

const inInstance = (...names: string[]): string => program.inInstance('lantern-keep', ...names);

const modsIn = (instance: string): string[] =>
  readdirSync(program.inInstance(instance, 'mods')).sort();

/** What a player has after a while, the second copy of a mod among it. */
async function fillInstance(): Promise<void> {
  const write = (file: string, content: string | Buffer) => {
    mkdirSync(path.dirname(inInstance(file)), { recursive: true });
    writeFileSync(inInstance(file), content);
  };
  // The file is named after the id with `-copy` added, so it can't overwrite an installed mod. The
  // rows in the window go by this file name, as in `chainwork-copy`.
  const addMod = async (id: string, name: string) =>
    write(
      `mods/${id}-copy.jar`,
      await jar({ 'fabric.mod.json': JSON.stringify({ id, name, version: '1' }) }),
    );
  // Has the same id as the installed `chainwork-3.1.1.jar`, which brings up the notice about mods
  // installed twice.
  await addMod('chainwork', 'Chainwork');
  // Starts at the number of files present: with three there, it adds `lamp-003` to `lamp-299`,
  // which makes 300. Three digits keep searches exact, as `lamp-01` finds `lamp-010` to
  // `lamp-019`. The tests need those ten, so no more than ten files may be there before.
  for (let n = modsIn('lantern-keep').length; n < MODS; n++) {
    await addMod(`lamp-${String(n).padStart(3, '0')}`, `Lamp ${n}`);
  }
  write(
    'saves/Harbour/level.dat',
    writeLevelDat({ LevelName: 'Old harbour', LastPlayed: 1_700_000_000_000n }),
  );
  const picture = sharp({ create: { width: 640, height: 360, channels: 3, background: '#357' } });
  write('screenshots/evening.png', await picture.png().toBuffer());
  write('config/lamps.toml', 'brightness = 3\n');
}

/** A button in a row of the content tab. */
const inRow = (name: string, button: string) =>
  player.page.locator(`[role="group"][aria-label="${name}"] [aria-label="${button}"]`);

const inTab = (tab: string, text: string) =>
  player.page.locator(`section[aria-label="${tab}"] ::-p-text(${text})`);

test('a player tends an instance with 300 mods', async () => {
  player.explainFailure(program);
  await player.press('Lantern keep');
  await player.see('Some mods are installed twice');
  await player.take('content');

  await player.press('Select items');
  await player.fill('Search installed content...', 'lamp-01');
  // Selects what the search has left, not the whole list, hence 10 and not 300.
  await player.page.locator('::-p-aria([name="Select all"])').click();
  await player.see('10 selected');
  await player.take('selected');
  await player.press('Disable');
  await player.see('Disabled 10 items');
  // A disabled mod stays in the folder and has `.disabled` added to its name.
  expect(modsIn('lantern-keep').filter((name) => name.endsWith('.disabled'))).toHaveLength(10);

  await player.fill('Search installed content...', 'chainwork');
  // `page.focus` doesn't wait and fails if the element isn't there, so the row has to be awaited
  // first.
  await inRow('chainwork-copy', 'Delete mod').wait();
  // Whoever comes here by Shift+Tab may still hold Shift when he presses Enter.
  await player.page.focus('[aria-label="chainwork-copy"] [aria-label="Delete mod"]');
  await player.page.keyboard.down('Shift');
  await player.page.keyboard.press('Enter');
  await player.page.keyboard.up('Shift');
  await player.pressInDialog('Delete');
  await player.seeNoDialog();
  await player.page.waitForFunction(`!document.body.textContent.includes('installed twice')`);
  // Two files share one id, so this makes sure that the chosen copy went and the installed one
  // stayed.
  expect(modsIn('lantern-keep')).toContain('chainwork-3.1.1.jar');
  expect(modsIn('lantern-keep')).not.toContain('chainwork-copy.jar');

  await player.fill('Search installed content...', 'lanterns');
  await inRow('Lanterns Everywhere', 'Change version').click();
  await player.see('Show incompatible');
  await player.take('versions');
  await player.page.locator('[role="dialog"] li:nth-child(2) ::-p-text(Switch)').click();
  // The dialog lists version numbers too, so it has to close before 2.1.0 can be taken as proof
  // that the row has changed.
  await player.seeNoDialog();
  await player.see('2.1.0');

  await player.fill('Search installed content...', 'lamp-02');
  // Picks `lamp-020`, `lamp-021` and `lamp-022` out of the ten rows found, so the copy has to go
  // by selection and not by search.
  for (const n of [0, 1, 2]) await inRow(`lamp-02${n}-copy`, `Select lamp-02${n}-copy`).click();
  await player.press('Copy to instance');
  await player.take('where-to');
  await player.page.locator('[role="dialog"] ::-p-text(Elsewhere)').click();
  await player.see('Copied 3 items to Elsewhere');
  expect(modsIn('elsewhere')).toHaveLength(3);
}, 300_000);

test('the instance’s files are renamed, dropped, sorted and deleted', async () => {
  player.explainFailure(program);
  const file = path.join(program.home, 'wicks.toml');
  // 500 lines of 12 bytes make 6000, against 15 bytes in the other file, so that sorting by size
  // has a clear difference to show.
  writeFileSync(file, 'length = 12\n'.repeat(500));
  await player.press('Files');
  await inTab('Files', 'config').click();
  // The folder's content has to be on screen before the second press, or that press would still
  // meet the row just clicked.
  await inTab('Files', 'lamps.toml').wait();
  // The second press of a double click falls on what has come there: "..", which would lead back.
  await player.page.mouse.down({ clickCount: 2 });
  await player.page.mouse.up({ clickCount: 2 });
  await inTab('Files', 'lamps.toml').click({ button: 'right' });
  await player.press('Rename');
  await player.fill('New name', 'lanterns.toml');
  await player.page.keyboard.press('Enter');
  await player.seeNoDialog();
  // The drop goes to the folder that is open, so the file is expected in `config` and not at the
  // top of the instance.
  await player.drop(file);
  await player.see('Files imported');
  await player.page.keyboard.press('Escape');
  await player.seeNoDialog();
  await player.press('Size');
  await player.take('files');
  expect(readdirSync(inInstance('config')).sort()).toEqual(['lanterns.toml', 'wicks.toml']);

  await inTab('Files', 'lanterns.toml').click({ button: 'right' });
  await player.press('Delete');
  await player.pressInDialog('Delete');
  await player.seeNoDialog();
  expect(readdirSync(inInstance('config'))).toEqual(['wicks.toml']);
}, 300_000);

test('the instance’s pictures are copied, and its worlds played', async () => {
  player.explainFailure(program);
  await player.press('Gallery');
  await player.page.locator('section[aria-label="Gallery"] img').click({ button: 'right' });
  await player.press('Copy image');
  await player.see('Screenshot copied to clipboard');
  await player.take('gallery');
  await player.press('Worlds');
  await inTab('Worlds', 'Old harbour').hover();
  await player.take('worlds');
  await player.press('Play world');
  const { args } = await program.runningGame('lantern-keep');
  // The game is given the folder name `Harbour`, while the window shows the level name `Old
  // harbour`.
  expect(args).toEqual(expect.arrayContaining(['--quickPlaySingleplayer', 'Harbour']));
  await player.press('Stop');
  // Play comes back once the game has ended, and the next test needs it to start the game again.
  await player.button('Play').wait();
}, 300_000);

test('the game starts with the settings of its instance', async () => {
  player.explainFailure(program);
  await player.press('Instance Settings');
  await player.press('Java & Memory');
  await player.press('6 GB');
  await player.take('java');
  await player.press('Window');
  await player.press('1280×720');
  await player.take('window');
  await player.press('Controls');
  await player.fill('Search controls', 'jump');
  await player.press('Jump: Space');
  await player.page.keyboard.press('k');
  await player.take('controls');
  await player.press('Installation');
  // The label holds the current version, so this press also proves that the instance was still on
  // 1.20.4.
  await player.press('Minecraft Version: 1.20.4');
  await player.press('1.20.1');
  await player.take('installation');
  await player.press('Save changes');
  await player.take('question');
  await player.press('Apply');
  await player.seeNoDialog();
  await player.take('installs');
  await player.press('Play');
  const { args } = await program.runningGame('lantern-keep');
  await player.take('plays');
  // 6 GB becomes 6 × 1024 = 6144 megabytes. `arrayContaining` ignores order and further arguments.
  expect(args).toEqual(expect.arrayContaining(['-Xmx6144M', '--width', '1280', '--height', '720']));
  expect(args[args.indexOf('--version') + 1]).toContain('1.20.1');
  // A binding chosen in the settings has to be in the game's own options file by the time the game
  // runs.
  expect(readFileSync(inInstance('options.txt'), 'utf8')).toContain('key_key.jump:key.keyboard.k');
}, 300_000);
