/**
 * Draws the banners of the events that the dashboard tells of, into `resources/event-banners/`:
 * landscapes of blocks, like the program's other pictures.
 */
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import sharp from 'sharp';
import { noise } from './colours.ts';

const FOLDER = path.join(import.meta.dirname, '../../resources/event-banners');

/**
 * The picture is planned in blocks and enlarged at the end: 120 by 40 blocks of 12 pixels give
 * 1440 by 480.
 */
const COLUMNS = 120;
const ROWS = 40;
const BLOCK = 12;

interface Banner {
  /** Colours from the top of the sky to the horizon. */
  sky: readonly string[];
  /** Colours of the hills, from far to near. */
  hills: readonly string[];
  sparks: string;
}

/**
 * Each key becomes the name of a PNG file.
 */
const BANNERS: Record<string, Banner> = {
  'ember-week': {
    sky: ['#1d0f1c', '#34131f', '#571d22', '#8a2f20', '#c2521f', '#ee8a2e'],
    hills: ['#5a2320', '#3b1a1d', '#221218'],
    sparks: '#ffc25c',
  },
};

function draw({ sky, hills, sparks }: Banner): string {
  const rect = (x: number, y: number, width: number, height: number, fill: string): string =>
    `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${fill}"/>`;
  // Six colours give bands of 6.67 rows, which begin at rows 0, 7, 13, 20, 27 and 33. Each reaches
  // down to the bottom and the next covers it, so rounding leaves no gaps.
  const band = ROWS / sky.length;
  const bands = sky.map((fill, index) => {
    const top = Math.round(index * band);
    return rect(0, top, COLUMNS, ROWS - top, fill);
  });
  // `noise` rather than a random number gives the same picture on each run. The factor 0.8 keeps
  // the sparks in rows 0 to 31.
  const embers = Array.from({ length: 90 }, (_, index) =>
    rect(
      Math.floor(noise(index, 1) * COLUMNS),
      Math.floor(noise(index, 2) * ROWS * 0.8),
      1,
      1,
      sparks,
    ),
  );
  const ground = hills.flatMap((fill, layer) =>
    Array.from({ length: COLUMNS }, (_, x) => {
      // Nearer layers have shorter and flatter waves: the divisor goes 13, 10, 7 and the height 5,
      // 4, 3.
      const wave = Math.sin(x / (13 - layer * 3) + layer * 2) * (5 - layer);
      // `x >> 1` gives two neighbouring columns the same noise. The third layer's top is at most
      // row 39, so a block remains; a fourth would begin around row 40, where heights can turn
      // negative.
      const top = Math.round(22 + layer * 6 + wave + noise(x >> 1, layer) * 2);
      return rect(x, top, 1, ROWS - top, fill);
    }),
  );
  // Later shapes cover earlier ones, so the hills hide sparks that fall behind them.
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${COLUMNS} ${ROWS}" width="${COLUMNS * BLOCK}" height="${ROWS * BLOCK}" shape-rendering="crispEdges">`,
    ...bands,
    ...embers,
    ...ground,
    '</svg>',
  ].join('');
}

await mkdir(FOLDER, { recursive: true });
for (const [name, banner] of Object.entries(BANNERS)) {
  await sharp(Buffer.from(draw(banner)))
    .png({ palette: true })
    .toFile(path.join(FOLDER, `${name}.png`));
}
