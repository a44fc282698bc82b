/*
 * Lists modpack projects as plain data for the catalogue. Each version's `pack` names one loader,
 * the exact releases of other projects that belong to it, and the further files it puts in the
 * instance. Those releases are given as a slug and a version number, so this data depends on plans
 * elsewhere, such as the ones for mods and resource packs. The projects differ in where they can
 * be found: Lantern Road is on both platforms, one with a Cyrillic name is only on Modrinth, and
 * the rest are only on CurseForge.
 */
import type { ProjectPlan } from './plans.ts';

/**
 * Both versions of Lantern Road use this text, so `options.txt` stays the same when the pack goes
 * from 1.1.0 to 1.2.0. The other overrides cover the remaining cases: `config/lanterns.json`
 * changes from `false` to `true`, and `config/night.json` exists only in 1.1.0. An edit here
 * changes both versions at once and keeps them equal; giving one version its own text would turn
 * an unchanged file into a changed one.
 */
const OPTIONS = 'lang:en_us\nguiScale:3\n';

/**
 * Slugs and numbers in `content` have to match the other plans exactly. Copper Coast 2.0 names
 * `copperline` at `1.9.0-forge`, a number that comes from Copperline's position in the rows of
 * `more-mods.ts`, so moving that row breaks the reference. Versions stand newest first. From 1.1.0
 * to 1.2.0, Lantern Road drops `long-night`, gains `almanac` and `quiet-steps`, and raises its
 * four other projects, which gives an update something to remove, add and replace.
 */
export const MODPACKS: ProjectPlan[] = [
  {
    slug: 'lantern-road',
    type: 'modpack',
    name: 'Lantern Road',
    summary: 'A quiet journey from inn to inn. Small, and light on old machines.',
    authors: ['Marlowe'],
    icon: 'Glowstone',
    categories: ['adventure', 'lightweight'],
    pictures: 4,
    description:
      'Walk, rest, light the way.\n\n1. Start at the **old mill**.\n2. Follow the lanterns.\n3. Write down what you see.',
    downloads: 310_000,
    followers: 2_840,
    versions: [
      {
        number: '1.2.0',
        published: '2024-02-01',
        games: ['1.20.4'],
        loaders: ['fabric'],
        changelog: '### New\n- Glass for the greenhouses\n\n### Gone\n- The Long Night',
        pack: {
          loader: ['fabric', '0.15.3'],
          content: [
            ['lanterns-everywhere', '2.1.0'],
            ['chainwork', '3.1.1'],
            ['flint-api', '0.96.4'],
            ['almanac', '9.0.0'],
            ['quiet-steps', '1.6.0'],
            ['paper-blocks', '4.1'],
          ],
          overrides: {
            'config/lanterns.json': '{"swing":true}',
            'options.txt': OPTIONS,
          },
        },
      },
      {
        number: '1.1.0',
        published: '2023-12-22',
        games: ['1.20.4'],
        loaders: ['fabric'],
        changelog: 'The first public version.',
        pack: {
          loader: ['fabric', '0.15.2'],
          content: [
            ['lanterns-everywhere', '2.0.0'],
            ['chainwork', '3.0.0'],
            ['flint-api', '0.92.0'],
            ['long-night', '1.3.0'],
            ['paper-blocks', '4.0'],
          ],
          overrides: {
            'config/lanterns.json': '{"swing":false}',
            'config/night.json': '{"days":7}',
            'options.txt': OPTIONS,
          },
        },
      },
    ],
  },
  {
    slug: 'iron-valley',
    type: 'modpack',
    name: 'Iron Valley',
    summary: 'Dig, smelt, lay tracks, and keep the trains on time.',
    authors: ['Ironbridge Works'],
    icon: 'Furnace_On',
    categories: ['technology', 'quests'],
    pictures: 3,
    downloads: 1_900_000,
    followers: 5_220,
    only: 'curseforge',
    versions: [
      {
        number: '3.1',
        published: '2023-12-01',
        games: ['1.20.1'],
        loaders: ['forge'],
        pack: {
          loader: ['forge', '47.2.0'],
          content: [
            ['railwright', '4.8.0'],
            ['quiet-steps', '1.6.0-forge'],
            ['gilded-compass', '1.0.9'],
          ],
          overrides: { 'config/railwright.toml': 'speed = 2\n' },
        },
      },
    ],
  },
  {
    // Version 2.1 adds Railwright 4.7.1. Players of 2.0 may already have added the newer 4.8.0.
    slug: 'copper-coast',
    type: 'modpack',
    name: 'Copper Coast',
    summary: 'A lighthouse, a harbour, and a line that has to reach both before the winter.',
    authors: ['Sten'],
    icon: 'Redstone_Ore',
    categories: ['technology', 'exploration'],
    pictures: 3,
    downloads: 48_000,
    followers: 610,
    only: 'curseforge',
    versions: [
      {
        number: '2.1',
        published: '2024-01-20',
        games: ['1.20.1'],
        loaders: ['forge'],
        changelog: '### New\n- The line has rails now',
        pack: {
          loader: ['forge', '47.2.0'],
          content: [
            ['flint-api', '0.92.0-forge'],
            ['quiet-steps', '1.6.0-forge'],
            ['railwright', '4.7.1'],
          ],
          overrides: { 'config/harbour.toml': 'ships = 5\n' },
        },
      },
      {
        number: '2.0',
        published: '2023-11-20',
        games: ['1.20.1'],
        loaders: ['forge'],
        changelog: 'The harbour opens.',
        pack: {
          loader: ['forge', '47.1.0'],
          content: [
            ['flint-api', '0.92.0-forge'],
            ['quiet-steps', '1.6.0-forge'],
            ['copperline', '1.9.0-forge'],
          ],
          overrides: { 'config/harbour.toml': 'ships = 3\n' },
        },
      },
    ],
  },
  {
    slug: 'harvest-fair',
    type: 'modpack',
    name: 'Harvest Fair',
    summary: 'Stalls, scales and the largest pumpkin.',
    authors: ['Bram'],
    icon: 'Carved_Pumpkin',
    categories: ['adventure'],
    downloads: 12_000,
    followers: 130,
    only: 'curseforge',
    versions: [
      {
        number: '1.0',
        published: '2023-10-01',
        games: ['1.20.1'],
        loaders: ['neoforge'],
        pack: {
          loader: ['neoforge', '47.1.106'],
          content: [['quiet-steps', '1.6.0-forge']],
          overrides: {},
        },
      },
    ],
  },
  {
    slug: 'mody-dlya-zimy',
    type: 'modpack',
    name: 'Моды для зимы',
    summary: 'Сборка для долгих вечеров.',
    authors: ['Мастер Лев'],
    icon: 'Snow',
    categories: ['multiplayer'],
    downloads: 3_300,
    followers: 44,
    only: 'modrinth',
    versions: [
      {
        number: '0.9',
        published: '2024-01-07',
        games: ['1.20.1'],
        loaders: ['mrpack', 'quilt'],
        channel: 'beta',
        pack: {
          loader: ['quilt', '0.15.3'],
          content: [['fonari', '1.0']],
          overrides: { 'config/зима.txt': 'снег' },
        },
      },
    ],
  },
];
