/*
 * Confronts the launcher with things that strangers made: files dropped on its window, and
 * descriptions and changelogs full of links. The archives are built here and written to the
 * program's home folder, and one signed-in player acts on the window in all tests. The checks look
 * at what the player sees, at what lands in the instance's folders and at whether the page stays
 * where it was.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ContentPlatform } from '../../bridge/records/content.ts';
import { jar, zip } from '../services/archives.ts';
import { startServices, type Services } from '../services/all.ts';
import { Player } from './player.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;
let player: Player;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  player = await Player.signedIn(program, 'outside-world');
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

/**
 * Takes the content as a promise, so that the archive builders' results can be passed on directly.
 * A file that already has the name is overwritten.
 */
async function fileWith(name: string, content: Promise<Buffer>): Promise<string> {
  const file = path.join(program.home, name);
  writeFileSync(file, await content);
  return file;
}

const filesOf = (id: string, folder: string) => readdirSync(program.inInstance(id, folder)).sort();

test('a pack, mods and a resource pack are dropped on the window', async () => {
  player.explainFailure(program);
  // With an empty `files` list the pack brings no mods of its own, so the folder listings below
  // show just what was dropped.
  const index = {
    formatVersion: 1,
    game: 'minecraft',
    versionId: '1',
    name: 'Rope Bridges',
    summary: 'Nobody looks down.',
    files: [],
    dependencies: { minecraft: '1.20.4', 'fabric-loader': '0.15.3' },
  };
  const pack = zip({ 'modrinth.index.json': JSON.stringify(index) });
  const textures = zip({ 'pack.mcmeta': '{"pack":{"pack_format":22,"description":"Rope"}}' });
  const files = [
    await fileWith('ropes.jar', jar({ 'ropes.txt': 'ropes' })),
    await fileWith('knots.jar', jar({ 'knots.txt': 'knots' })),
    await fileWith('hemp.zip', textures),
  ];

  // Four files are dropped, but a pack is handled alone, so the other three are reported as left
  // out.
  await player.drop(await fileWith('rope-bridges.mrpack', pack), ...files);
  await player.see('Rope Bridges');
  await player.see('3 other file(s) were not added');
  await player.take('pack');
  // Not awaited yet: it settles when the installation has ended, and that begins only with the
  // press on Import.
  const ended = program.api(
    (api) => new Promise((resolve) => api.installation.onComplete(resolve)),
  );
  await player.press('Import');
  await player.seeNoDialog();
  expect(await ended).toMatchObject({ instanceId: 'rope-bridges' });

  // What an archive holds decides where it goes: a `shaders` folder makes it a shader pack, while
  // `level.dat` makes it a world, which is turned down.
  const shaders = await fileWith('dusk.zip', zip({ 'Dusk/shaders/final.fsh': 'dusk' }));
  const world = await fileWith('gorge.zip', zip({ 'Gorge/level.dat': 'gorge' }));
  await player.drop(...files, shaders, world);
  await player.see('Pick an instance to add the dropped files to');
  await player.see('Not added: gorge.zip');
  await player.take('where-to');
  await player.page.locator('::-p-text(Rope Bridges)').click();
  // Five files were dropped. Without the world, two mods, one resource pack and one shader pack
  // remain, hence 4 of 4.
  await player.see('4 of 4 item(s) added to this folder');
  await player.take('added');
  expect(filesOf('rope-bridges', 'mods')).toEqual(['knots.jar', 'ropes.jar']);
  expect(filesOf('rope-bridges', 'resourcepacks')).toEqual(['hemp.zip']);
  expect(filesOf('rope-bridges', 'shaderpacks')).toEqual(['dusk.zip']);
});

/**
 * Looks only inside rich text, so that a link of the launcher's own with the same words isn't
 * pressed.
 */
async function pressLink(text: string, button: 'left' | 'middle' = 'left'): Promise<void> {
  await player.page.locator(`.rich-text a::-p-text(${text})`).click({ button });
}

/** The links that lead nowhere come first: a question of theirs would lie over the others. */
async function tryLinks(): Promise<void> {
  await pressLink('Script');
  await pressLink('Reload');
  for (const [text, address, button] of [
    ['Plain', 'https://plain.example/'],
    ['Plain', 'https://plain.example/', 'middle'],
    ['Window', 'https://window.example/'],
    ['Redirect', 'https://redirect.example/'],
  ] as const) {
    await pressLink(text, button);
    await player.see(address);
    await player.press('Cancel');
    // Waits until the question is gone. The first two rounds show the same address, so the second
    // could otherwise mistake the old question for its own.
    await player.page.waitForFunction(`!document.body.textContent.includes('${address}')`);
  }
}

test.each(['modrinth', 'curseforge'] as const)(
  'what a stranger wrote on %s can be read without harm',
  async (source) => {
    player.explainFailure(program);
    const slug = await program.api(async (api, source: ContentPlatform) => {
      const { hits } = await api.content[source].search({ query: 'free diamonds', type: 'mod' });
      return hits[0]!.id;
    }, source);
    const place = { page: 'detail', params: { type: 'mod', slug, source } };
    const kept = new URLSearchParams({ place: JSON.stringify(place) });
    // The place to open is kept in the hash. A change of the hash alone doesn't load the page
    // anew, so a reload follows.
    await player.page.evaluate(`location.hash = ${JSON.stringify(`#${kept}`)}`);
    await player.page.reload();
    await player.see('Log in again');
    await player.take(`description-${source}`);
    const address = player.page.url();

    await tryLinks();
    await player.press('Versions');
    await player.press('View changelog');
    await tryLinks();
    await player.take(`changelog-${source}`);
    // Two rounds of six clicks each have left the page at the address it had before the first.
    expect(player.page.url()).toBe(address);
    expect(await player.page.title()).toBe('Tarnwick');
  },
);
