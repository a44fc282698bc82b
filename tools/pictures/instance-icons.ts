/**
 * Draws the pictures that players choose for their instances, and one sprite of them all, into
 * `resources/`: small emblems on a rounded badge, on a grid of 16 by 16 like the program's icon.
 */
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import sharp from 'sharp';
import {
  BUILTIN_INSTANCE_ICONS,
  type BuiltInIcon,
} from '../../renderer/base/icons/built-in-icons.ts';
import { mix } from './colours.ts';
import { MOTIFS, type Motif } from './motifs.ts';

const GRID = 16;
const SCALE = 8;
/**
 * Each picture is 128 pixels wide and high.
 */
const SIZE = GRID * SCALE;
/**
 * Used for the rows as well, so the sprite has room for 81 pictures and measures 1152 by 1152
 * pixels.
 */
const SPRITE_COLUMNS = 9;

/** Cells that the badge leaves free at the ends of its first and last rows. */
const CORNER = [3, 2, 1];

/** The emblem, its main colour, the colour of its detail, and that of the badge behind it. */
type Look = [motif: Motif, main: string, detail: string, badge: string];

/**
 * Badge colours that several looks share. A look may also bring its own, as `End_Stone` does.
 */
const SKY = '#25406b';
const CAVE = '#2b2d3a';
const FOREST = '#1f3d36';
const HEARTH = '#4a2a2e';
const PARLOUR = '#3b3157';
const SHORE = '#1d5564';

/**
 * The `Record` type makes the compiler ask for a look for each built-in icon. Looks can share a
 * motif and differ in colours alone: `Furnace` and `Furnace_On` differ only in the detail, which
 * is dark in one and glowing in the other.
 */
const LOOKS: Record<BuiltInIcon, Look> = {
  Bedrock: ['boulder', '#55565f', '#2f3038', CAVE],
  Bookshelf: ['books', '#b5523f', '#4f8f7b', PARLOUR],
  Brick: ['wall', '#b65f47', '#dcb8a0', SKY],
  Cake: ['cake', '#f2d9b4', '#e0607a', PARLOUR],
  Carved_Pumpkin: ['pumpkin', '#e08a2c', '#5d8a3a', PARLOUR],
  Chest: ['chest', '#a8713c', '#e7c24f', HEARTH],
  Clay: ['pot', '#9fa9bb', '#6d7890', SHORE],
  Coal_Block: ['gem', '#3d404d', '#8d93a8', HEARTH],
  Coal_Ore: ['vein', '#8b8e99', '#23242c', CAVE],
  Cobblestone: ['cairn', '#9a9da6', '#74777f', FOREST],
  Crafting_Table: ['bench', '#b98348', '#c9ced8', FOREST],
  Creeper_Head: ['imp', '#6f9c62', '#f4d35e', PARLOUR],
  Diamond_Block: ['gem', '#69d6e0', '#ffffff', SKY],
  Diamond_Ore: ['vein', '#8b8e99', '#69d6e0', CAVE],
  Dirt: ['hill', '#8a5d3d', '#a9774f', SKY],
  Dirt_Podzol: ['hill', '#7a5230', '#b9772f', FOREST],
  Dirt_Snow: ['hill', '#8a5d3d', '#f3f8fd', SKY],
  Emerald_Block: ['gem', '#3fc278', '#eafff2', FOREST],
  Emerald_Ore: ['vein', '#8b8e99', '#3fc278', CAVE],
  Enchanting_Table: ['runes', '#7a4fa3', '#8ff0e0', PARLOUR],
  End_Stone: ['moon', '#e8e5b0', '#bdb884', '#1c1b33'],
  Farmland: ['field', '#76492d', '#8fc04c', SKY],
  Furnace: ['stove', '#8d919c', '#33353f', HEARTH],
  Furnace_On: ['stove', '#8d919c', '#ffad3b', HEARTH],
  Glass: ['bottle', '#bfe6ef', '#ffffff', SHORE],
  Glazed_Terracotta_Light_Blue: ['mosaic', '#5fb4e0', '#f5f0d8', SKY],
  Glazed_Terracotta_Orange: ['mosaic', '#e8893a', '#7fd0d6', HEARTH],
  Glazed_Terracotta_White: ['mosaic', '#eceff4', '#e2b54a', SHORE],
  Glowstone: ['lantern', '#f7cf62', '#8b6a3a', HEARTH],
  Gold_Block: ['gem', '#f2c53d', '#fff6cf', HEARTH],
  Gold_Ore: ['vein', '#8b8e99', '#f2c53d', CAVE],
  Grass: ['hill', '#8a5d3d', '#6dbb4a', SKY],
  Gravel: ['pebbles', '#9b948f', '#c3bdb7', SHORE],
  Hardened_Clay: ['pot', '#b0654a', '#f0c9a0', HEARTH],
  Ice_Packed: ['crystal', '#9cc9f5', '#ffffff', SKY],
  Iron_Block: ['gem', '#d5d8de', '#ffffff', CAVE],
  Iron_Ore: ['vein', '#8b8e99', '#e0b191', CAVE],
  Lapis_Ore: ['vein', '#8b8e99', '#3f63d6', CAVE],
  Leaves_Birch: ['tree', '#9cc45a', '#eceadf', SKY],
  Leaves_Jungle: ['palm', '#3fa846', '#9c7444', SHORE],
  Leaves_Oak: ['tree', '#5c9e43', '#8a623a', SKY],
  Leaves_Spruce: ['fir', '#3d7a5c', '#6d4a2d', SKY],
  Lectern_Book: ['openBook', '#f3e9cf', '#b5523f', PARLOUR],
  Log_Acacia: ['log', '#8d8478', '#d77a42', HEARTH],
  Log_Birch: ['log', '#e8e4d8', '#d9c08a', FOREST],
  Log_DarkOak: ['log', '#4b3524', '#7a5533', FOREST],
  Log_Jungle: ['log', '#7a6133', '#c08f62', SHORE],
  Log_Oak: ['log', '#7d6040', '#c9a063', FOREST],
  Log_Spruce: ['log', '#53391f', '#9a7445', SKY],
  Mycelium: ['mushroom', '#a67fb5', '#efe3f2', FOREST],
  Netherrack: ['boulder', '#93393a', '#ff9a4a', '#2d1620'],
  Nether_Brick: ['wall', '#5c2733', '#b1485a', '#2d1620'],
  Obsidian: ['crystal', '#4a3a72', '#a98ee6', '#17141f'],
  Planks_Acacia: ['boards', '#c8693a', '#5a2d1a', HEARTH],
  Planks_Birch: ['boards', '#dcc88f', '#8a7647', FOREST],
  Planks_DarkOak: ['boards', '#644326', '#c19a66', FOREST],
  Planks_Jungle: ['boards', '#b47f58', '#5f3e26', SHORE],
  Planks_Oak: ['boards', '#bd9556', '#6b4f28', FOREST],
  Planks_Spruce: ['boards', '#84602f', '#3d2a13', SKY],
  Quartz_Ore: ['vein', '#93393a', '#f6efe8', '#2d1620'],
  Redstone_Block: ['gem', '#dc3f4f', '#ffe1e1', CAVE],
  Redstone_Ore: ['vein', '#8b8e99', '#dc3f4f', CAVE],
  Red_Sand: ['dunes', '#c96f33', '#e8975a', SKY],
  Red_Sandstone: ['mesa', '#b85f2a', '#e8a268', SKY],
  Sand: ['dunes', '#e2cf93', '#f5e8bd', SHORE],
  Sandstone: ['mesa', '#d6c084', '#f3e6b8', SHORE],
  Skeleton_Skull: ['skull', '#dcdad0', '#33303f', PARLOUR],
  Snow: ['flake', '#f3f8fd', '#a9cdf0', SKY],
  Soul_Sand: ['dunes', '#5f4d43', '#8a7566', '#1f2e3a'],
  Stone: ['boulder', '#92959f', '#b9bcc6', FOREST],
  Stone_Andesite: ['boulder', '#85908c', '#b8c4bf', SHORE],
  Stone_Diorite: ['boulder', '#d9dadd', '#9a9ca3', CAVE],
  Stone_Granite: ['boulder', '#a9705c', '#dba894', SKY],
  TNT: ['keg', '#a5643a', '#ffd35a', CAVE],
  Water: ['waves', '#3d8fe0', '#c4e6ff', SKY],
  Wool: ['yarn', '#ede9e3', '#c98aa0', PARLOUR],
  Chest_Present: ['present', '#cf4451', '#f2c53d', FOREST],
};

const resources = path.join(import.meta.dirname, '..', '..', 'resources');
const folder = path.join(resources, 'instance-icons');
// Also creates `resources/` if need be. This must be done before the pictures below are written,
// as they are all started at once.
await mkdir(folder, { recursive: true });

/**
 * `Promise.all` returns the pictures in the order of `BUILTIN_INSTANCE_ICONS`, whichever is
 * finished first. The sprite relies on that: a picture's place follows from its index alone.
 * `draw` can be called above its declaration, but the constants that it reads, such as `CORNER`
 * and `LOOKS`, have to stay above this line.
 */
const pictures = await Promise.all(
  BUILTIN_INSTANCE_ICONS.map(async (name) => {
    // Kept in memory because the same picture goes into its own file and into the sprite.
    const png = await sharp(draw(LOOKS[name])).png({ palette: true }).toBuffer();
    await sharp(png).toFile(path.join(folder, `${name}.png`));
    return png;
  }),
);

// Fills the sprite row by row from the top left. Index 10, for example, goes to column 1 of row 1,
// so 128 pixels from the left and from the top. Places without a picture stay transparent.
// Changing the order of the names moves the pictures in the sprite.
await sharp({
  create: {
    width: SIZE * SPRITE_COLUMNS,
    height: SIZE * SPRITE_COLUMNS,
    channels: 4,
    background: '#0000',
  },
})
  .composite(
    pictures.map((input, index) => ({
      input,
      left: (index % SPRITE_COLUMNS) * SIZE,
      top: Math.floor(index / SPRITE_COLUMNS) * SIZE,
    })),
  )
  .png({ palette: true })
  .toFile(path.join(resources, 'instance-icons.png'));

/**
 * Builds the picture cell by cell as an SVG: a cell takes the motif's colour if it has one there,
 * otherwise the badge's. Cells outside the rounded corners get no square and stay transparent.
 */
function draw([motif, main, detail, badge]: Look): Buffer {
  // The letters that motifs are written in. Shades are derived from the look's two colours, so a
  // look needs no more than these: for `Chest`, `a` is #a8713c and `b`, mixed with 30% of a
  // near-black, is #795232. `k` and `w` are the same in all looks.
  const colours: Record<string, string> = {
    a: main,
    b: mix(main, '#0b0b1c', 0.3),
    c: mix(main, '#ffffff', 0.3),
    d: detail,
    e: mix(detail, '#0b0b1c', 0.3),
    k: '#1b1a26',
    w: '#fdfbf5',
  };
  const rows = MOTIFS[motif];
  const squares: string[] = [];
  for (let y = 0; y < GRID; y++) {
    // Counts from the nearer end, so top and bottom are alike: rows 0 and 15 leave 3 cells free on
    // each side, rows 1 and 14 leave 2, rows 2 and 13 leave 1. For the rows between, `CORNER` has
    // no entry and nothing is left free.
    const free = CORNER[Math.min(y, GRID - 1 - y)] ?? 0;
    for (let x = free; x < GRID - free; x++) {
      // The motif begins at cell 2, 2 of the badge. Outside it, the index finds nothing and the
      // cell counts as ".".
      const cell = rows[y - 2]?.[x - 2] ?? '.';
      // "." has no entry in `colours`, so the badge shows through. So does any letter that is
      // missing there: a mistyped motif raises no error.
      const colour = colours[cell] ?? badgeColour(badge, x, y, free);
      squares.push(`<rect x="${x}" y="${y}" width="1" height="1" fill="${colour}"/>`);
    }
  }
  return Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" width="${SIZE}" height="${SIZE}" shape-rendering="crispEdges">${squares.join('')}</svg>`,
  );
}

/** Lit from above: a light rim at the top, a dark one at the bottom. */
function badgeColour(badge: string, x: number, y: number, free: number): string {
  // The first and last rows are decided before the sides, so their end cells get the same shade as
  // the rest of the row. On a `CAVE` badge, #2b2d3a becomes #666871 here.
  if (y === 0) return mix(badge, '#ffffff', 0.28);
  if (y === GRID - 1) return mix(badge, '#000000', 0.35);
  // Measured from `free`, so that the rim follows the rounded corners: in row 1 it is at cells 2
  // and 13, in row 8 at 0 and 15.
  const isRim = x === free || x === GRID - 1 - free;
  // The sides turn from light to dark halfway, between rows 7 and 8.
  if (isRim) return mix(badge, y < GRID / 2 ? '#ffffff' : '#000000', 0.14);
  // Inside the rim, rows 1 to 5 are slightly lighter, and the badge's plain colour begins at row
  // 6.
  return y < 6 ? mix(badge, '#ffffff', 0.07) : badge;
}
