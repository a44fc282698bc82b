/**
 * Draws the program's own icon and its tray pictures into `resources/`: a peak and its mirror
 * image in a tarn, on a grid of 16 by 16.
 */
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import sharp from 'sharp';

const GRID = [
  '..ssssssssssss..',
  '.ssssssssssssss.',
  'sssssssssssmmsss',
  'sssssswwsssmmsss',
  'sssssswwwsssssss',
  'ssssswwwggssssss',
  'ssssswgwggdsssss',
  'ssssgggggddswsss',
  'sssggggggddwgdss',
  'ssggggggdddggdds',
  'tttttttttttttttt',
  'aabbbbbbbbbbbbaa',
  'aaabbbbbbbblbbaa',
  'aaaabblbbbbaaaaa',
  '.aaaablclbaaaaa.',
  '..aaaalcaaaaaa..',
];

const COLOURS: Record<string, string> = {
  s: '#1d2b53',
  m: '#fff1c9',
  w: '#f4f7fb',
  g: '#5d7a99',
  d: '#46607d',
  t: '#7be0c3',
  a: '#12676f',
  b: '#1c8a8a',
  c: '#bff3e6',
  l: '#6fd0c4',
};

const resources = path.join(import.meta.dirname, '..', '..', 'resources');

/** Draws each cell as a square, so that the picture stays sharp at any size. */
function drawing(colourOf: (cell: string) => string | undefined): Buffer {
  const squares = GRID.flatMap((row, y) =>
    [...row].map((cell, x) => {
      const colour = colourOf(cell);
      return colour ? `<rect x="${x}" y="${y}" width="1.02" height="1.02" fill="${colour}"/>` : '';
    }),
  );
  return Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" width="512" height="512" shape-rendering="crispEdges">${squares.join('')}</svg>`,
  );
}

/** macOS colours this tray picture itself: only what is opaque counts. */
const template = drawing((cell) => ('wgdtcl'.includes(cell) ? '#000' : undefined));

await mkdir(path.join(resources, 'tray'), { recursive: true });
await sharp(drawing((cell) => COLOURS[cell]))
  .png()
  .toFile(path.join(resources, 'icon.png'));
for (const [name, size] of [
  ['trayTemplate.png', 16],
  ['trayTemplate@2x.png', 32],
] as const) {
  await sharp(template)
    .resize(size, size, { kernel: 'nearest' })
    .png()
    .toFile(path.join(resources, 'tray', name));
}
