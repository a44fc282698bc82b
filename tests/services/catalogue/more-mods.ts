/*
 * Turns a table of short rows into complete plans for mods, with three versions each. A row holds
 * only what differs in words; the numbers, dates and picture counts are worked out from the row's
 * position. The order of the rows is therefore part of the data: inserting or moving one changes
 * the version numbers, and with them the references that modpacks make to them.
 */
import type { BuiltInIcon } from '../../../renderer/base/icons/built-in-icons.ts';
import type { ProjectPlan } from './plans.ts';

/**
 * The order here must agree with the destructuring in `MORE_MODS`. The compiler checks the icon,
 * but the other four are plain strings, so a category and an author that trade places would go
 * unnoticed.
 */
type Row = [name: string, icon: BuiltInIcon, category: string, author: string, summary: string];

/** Enough plain mods to fill several pages of a list. */
const ROWS: Row[] = [
  ['Acorn Storage', 'Chest', 'storage', 'Bram', 'Chests that sort themselves while you sleep.'],
  ['Amber Bees', 'Cake', 'mobs', 'Hazel', 'Bees remember who was kind to them.'],
  ['Basalt Baths', 'Water', 'decoration', 'Oda', 'Hot springs, steam and somewhere to sit.'],
  ['Better Ladders', 'Planks_Birch', 'utility', 'Kit', 'Climb as fast as you can look up.'],
  ['Bogwood', 'Log_DarkOak', 'worldgen', 'Fen', 'Swamps with old trees and older roots.'],
  ['Candle Clocks', 'Furnace_On', 'equipment', 'Tallow', 'Tell the time by what has melted.'],
  ['Cartographers', 'Lectern_Book', 'adventure', 'Pilar', 'Maps that fill in what others saw.'],
  ['Clay Whistles', 'Clay', 'equipment', 'Robin', 'Call your animals, and some that are not.'],
  ['Cloud Shepherd', 'Snow', 'magic', 'Vesper', 'Lead the rain to where it is needed.'],
  ['Copperline', 'Redstone_Ore', 'technology', 'Sten', 'Wires that carry a signal around corners.'],
  ['Deep Freeze', 'Ice_Packed', 'food', 'Bram', 'Food lasts longer where it is cold.'],
  ['Diver’s Bell', 'Lapis_Ore', 'adventure', 'Kit', 'Breathe a little, see a lot.'],
  ['Ember & Ash', 'Netherrack', 'mobs', 'Vesper', 'What lives in the fire, and what it wants.'],
  ['Fast Leaves', 'Leaves_Oak', 'optimization', 'Tern', 'Draws forests in half the time.'],
  ['Ferns of the North', 'Leaves_Spruce', 'worldgen', 'Fen', 'Forty ferns. That is all.'],
  [
    'Ghost Kitchens',
    'Skeleton_Skull',
    'food',
    'Tallow',
    'Cook for guests who are no longer hungry.',
  ],
  ['Hedgerow', 'Leaves_Birch', 'decoration', 'Hazel', 'Hedges that grow together at the corners.'],
  [
    'Honest Trades',
    'Emerald_Block',
    'economy',
    'Pilar',
    'Villagers say what they think it is worth.',
  ],
  ['Ink & Quill', 'Bookshelf', 'social', 'Robin', 'Letters that arrive, in time, by owl.'],
  ['Kiln Works', 'Brick', 'technology', 'Sten', 'Bake bricks, tiles and the odd dragon egg.'],
  ['Lazy Chunks', 'Dirt', 'optimization', 'Tern', 'Far places rest until somebody comes.'],
  ['Mossy Minis', 'Creeper_Head', 'mobs', 'Hazel', 'They tidy up. Do not thank them.'],
  ['Night Market', 'Carved_Pumpkin', 'economy', 'Vesper', 'Stalls that are gone by morning.'],
  ['Orchard Keeper', 'Log_Oak', 'food', 'Bram', 'Apples, pears, quinces and patience.'],
  ['Pocket Bridges', 'Planks_Spruce', 'transportation', 'Kit', 'Unroll, cross, roll up again.'],
  ['Quarry Rules', 'Cobblestone', 'game-mechanics', 'Sten', 'Stone breaks along its grain.'],
  [
    'Rune Desk',
    'Enchanting_Table',
    'magic',
    'Aurelio',
    'Write spells down before you forget them.',
  ],
  ['Salt Flats', 'Sand', 'worldgen', 'Fen', 'Wide, white, and not as empty as it looks.'],
  ['Small Fires', 'Nether_Brick', 'utility', 'Tallow', 'Campfires that warm whoever sits near.'],
  ['Tin Soldiers', 'Iron_Ore', 'minigame', 'Robin', 'Table battles for two to eight players.'],
  ['Windfall', 'Hardened_Clay', 'game-mechanics', 'Hazel', 'Wind that turns mills and takes hats.'],
  ['Yarnball', 'Glazed_Terracotta_White', 'mobs', 'Wren', 'Cats play. The sofa suffers.'],
];

/**
 * Copperline, at index 9, shows what a position yields: one picture, 4,000,000 / 10^1.5 = 126,491
 * downloads, 900 followers, and the versions 1.9.1, 1.9.0-forge and 1.9.0. The suffix keeps the
 * last two numbers apart, which matters because CurseForge file ids are made from slug and number.
 * In slugs, each run of other characters becomes one hyphen, so "Ember & Ash" gives `ember-ash`
 * and "Diver’s Bell" gives `diver-s-bell`. The remainder by 28 keeps the day valid: index 27 is
 * the 28th, and index 28 starts again at `2024-01-01`. The dates keep the versions newest first.
 */
export const MORE_MODS: ProjectPlan[] = ROWS.map(
  ([name, icon, category, author, summary], index) => ({
    slug: name.toLowerCase().replace(/[^a-z]+/g, '-'),
    type: 'mod',
    name,
    summary,
    authors: [author],
    icon,
    categories: [category],
    pictures: index % 4,
    downloads: Math.round(4_000_000 / (index + 1) ** 1.5),
    followers: Math.round(9000 / (index + 1)),
    versions: [
      {
        number: `1.${index}.1`,
        published: `2024-01-${String((index % 28) + 1).padStart(2, '0')}`,
        games: ['1.20.4'],
        loaders: ['fabric', 'quilt'],
        changelog: 'Small repairs.',
      },
      {
        number: `1.${index}.0-forge`,
        published: '2023-10-15',
        games: ['1.20.1'],
        loaders: ['forge', 'neoforge'],
      },
      {
        number: `1.${index}.0`,
        published: '2023-10-14',
        games: ['1.20.1', '1.20.4'],
        loaders: ['fabric', 'quilt'],
      },
    ],
  }),
);
