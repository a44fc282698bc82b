import type { ProjectPlan } from './plans.ts';

/**
 * All versions below hold this same array, not copies, so code that changed one version's games in
 * place would change them all.
 */
const BOTH = ['1.20.1', '1.20.4'];

/**
 * Lantern Road contains Paper Blocks 4.1 in its newer version and 4.0 in its older one, so both
 * numbers must stay as they are. Stained Lanterns names its mod by slug alone, without a version.
 */
export const RESOURCE_PACKS: ProjectPlan[] = [
  {
    slug: 'paper-blocks',
    type: 'resourcepack',
    name: 'Paper Blocks',
    summary: 'The whole world, folded from paper.',
    authors: ['Robin'],
    icon: 'Glazed_Terracotta_Light_Blue',
    categories: ['simplistic', 'themed'],
    pictures: 6,
    downloads: 1_204_000,
    followers: 3_400,
    versions: [
      {
        number: '4.1',
        published: '2024-01-08',
        games: BOTH,
        loaders: ['minecraft'],
        changelog: 'Folded the new plants.',
      },
      { number: '4.0', published: '2023-09-09', games: BOTH, loaders: ['minecraft'] },
    ],
  },
  {
    // Needs a mod, which is installed in another folder than this resource pack.
    slug: 'stained-lanterns',
    type: 'resourcepack',
    name: 'Stained Lanterns',
    summary: 'Coloured glass for Lanterns Everywhere.',
    authors: ['Marlowe'],
    icon: 'Glazed_Terracotta_Orange',
    categories: ['modded', 'decoration'],
    pictures: 2,
    downloads: 88_010,
    followers: 240,
    versions: [
      {
        number: '1.2',
        published: '2024-01-13',
        games: BOTH,
        loaders: ['minecraft'],
        needs: { required: ['lanterns-everywhere'] },
      },
    ],
  },
  {
    slug: 'dry-stone',
    type: 'resourcepack',
    name: 'Dry Stone',
    summary: 'Stone walls as they stand in the hills, without mortar.',
    authors: ['Sten'],
    icon: 'Stone_Andesite',
    categories: ['realistic'],
    pictures: 3,
    downloads: 402_500,
    followers: 850,
    versions: [{ number: '2.0', published: '2023-08-08', games: BOTH, loaders: ['minecraft'] }],
  },
];

export const SHADERS: ProjectPlan[] = [
  {
    slug: 'golden-hour',
    type: 'shader',
    name: 'Golden Hour',
    summary: 'Long shadows, warm light, and water that you want to jump into.',
    authors: ['Aurelio'],
    icon: 'Sand',
    categories: ['realistic'],
    pictures: 8,
    downloads: 6_120_000,
    followers: 7_100,
    versions: [
      {
        number: 'r5.2',
        published: '2024-01-30',
        games: BOTH,
        loaders: ['iris', 'optifine'],
        changelog: 'Evenings last **four minutes** longer.',
      },
      { number: 'r5.1', published: '2023-10-01', games: BOTH, loaders: ['iris', 'optifine'] },
    ],
  },
  {
    slug: 'pencil-sketch',
    type: 'shader',
    name: 'Pencil Sketch',
    summary: 'Draws the world with a soft pencil.',
    authors: ['Robin'],
    icon: 'Quartz_Ore',
    categories: ['cartoon'],
    pictures: 2,
    downloads: 210_400,
    followers: 560,
    versions: [{ number: '1.3', published: '2023-11-20', games: BOTH, loaders: ['iris'] }],
  },
];

export const DATA_PACKS: ProjectPlan[] = [
  {
    slug: 'fair-weather',
    type: 'datapack',
    name: 'Fair Weather',
    summary: 'It only rains at night.',
    authors: ['Vesper'],
    icon: 'Water',
    categories: ['game-mechanics'],
    pictures: 1,
    downloads: 305_000,
    followers: 480,
    versions: [
      {
        number: '3.0',
        published: '2024-01-02',
        games: BOTH,
        loaders: ['datapack'],
        changelog: 'Storms stay away from harvests.',
      },
      { number: '2.4', published: '2023-07-07', games: BOTH, loaders: ['datapack'] },
    ],
  },
  {
    slug: 'one-more-seat',
    type: 'datapack',
    name: 'One More Seat',
    summary: 'Everything with stairs is a chair.',
    authors: ['Kit'],
    icon: 'Planks_Jungle',
    categories: ['utility'],
    downloads: 99_000,
    followers: 120,
    versions: [{ number: '1.5', published: '2023-08-17', games: BOTH, loaders: ['datapack'] }],
  },
];

/** Only on CurseForge: Modrinth offers no worlds. */
export const WORLDS: ProjectPlan[] = [
  {
    slug: 'the-sunken-library',
    type: 'world',
    name: 'The Sunken Library',
    summary: 'Find forty books before the water does. For one to four players.',
    authors: ['Pilar'],
    icon: 'Bookshelf',
    categories: ['adventure'],
    pictures: 4,
    downloads: 720_000,
    followers: 1_010,
    only: 'curseforge',
    versions: [
      {
        number: '1.1',
        published: '2023-12-12',
        games: BOTH,
        loaders: [],
        changelog: 'The door on the second floor opens.',
      },
      { number: '1.0', published: '2023-06-30', games: BOTH, loaders: [] },
    ],
  },
  {
    slug: 'one-island',
    type: 'world',
    name: 'One Island',
    summary: 'A tree, a chest, and a very wide sea.',
    authors: ['Brine'],
    icon: 'Leaves_Jungle',
    categories: ['survival'],
    pictures: 1,
    downloads: 2_100_000,
    followers: 3_050,
    only: 'curseforge',
    versions: [{ number: '2.0', published: '2023-07-20', games: BOTH, loaders: [] }],
  },
];
