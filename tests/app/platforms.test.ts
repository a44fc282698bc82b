/*
 * Searches both content platforms through the launcher and loads the pictures of the hits in its
 * window, scaled by the launcher's own picture address.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { widthOfPicture } from './pictures.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

test('both content platforms are searched, and their pictures are shown', async () => {
  const found = await program.api(async (api) => {
    const query = { type: 'mod', gameVersions: ['latest-release'], query: 'lanterns' } as const;
    // `as const` makes the list of versions read-only, so it is copied into an ordinary array for
    // the search.
    const wanted = { ...query, gameVersions: [...query.gameVersions] };
    const [one, other] = [
      await api.content.modrinth.search(wanted),
      await api.content.curseforge.search(wanted),
    ];
    return [...one.hits, ...other.hits].map(({ source, iconUrl, gallery }) => ({
      source,
      pictures: [iconUrl!, gallery![0]!.full],
    }));
  });
  expect(found.map(({ source }) => source)).toEqual(['modrinth', 'curseforge']);
  const widths = found
    .flatMap(({ pictures }) => pictures)
    .map((address) => `quenfall-icon://remote/?url=${encodeURIComponent(address)}&w=600`)
    .map((address) => widthOfPicture(program, address));
  // Each hit gives its icon and then its first gallery picture. All are requested with `w=600`,
  // yet the icons arrive 128 pixels wide and the gallery pictures 600.
  expect(await Promise.all(widths)).toEqual([128, 600, 128, 600]);
});
