/*
 * Serves icons from the resources folder and landscapes drawn on request. Other services call icon
 * and scene for addresses, which match the two routes set up in the constructor. Those addresses
 * are right only after the service has started, since they contain its port.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { makeLoopbackCertificate } from './certificate.ts';
import { StandIn } from './server.ts';

const ICONS = path.join(import.meta.dirname, '../../resources/instance-icons');

/** The colours of the sky's top and bottom, the sun or moon, and the hills from far to near. */
const MOODS = [
  ['#7cc4f0', '#e6f4fb', '#fff3b0', '#8fb7a5', '#5f9a6b', '#3c7446'],
  ['#2b2350', '#e8825a', '#ffd08a', '#6d4a72', '#46315a', '#281f3d'],
  ['#0d1531', '#2f4672', '#f2efd4', '#2a3f63', '#1c2c4a', '#101b31'],
  ['#b9c9d6', '#eef2f4', '#ffffff', '#a9b9c2', '#d7e0e5', '#f6f9fa'],
] as const;

/** The pictures of projects, served over https. Pages block pictures that come over http. */
export class PictureService extends StandIn {
  readonly certificate: string;

  constructor() {
    // Made before super because the server needs it at once, while `this` can be used only
    // afterwards.
    const certificate = makeLoopbackCertificate();
    super('pictures', certificate);
    this.certificate = certificate.cert;
    // A missing icon makes the read throw, and StandIn then breaks the connection instead of
    // answering 404.
    this.on('GET', '/icons/:file', ({ params }) => ({
      headers: { 'content-type': 'image/png' },
      body: readFileSync(path.join(ICONS, params.file!)),
    }));
    this.on('GET', '/scenes/:seed/:width.jpg', async ({ params }) => ({
      headers: { 'content-type': 'image/jpeg' },
      body: await drawScene(Number(params.seed), Number(params.width)),
    }));
  }

  icon(name: string): string {
    return `${this.url}/icons/${name}.png`;
  }

  scene(seed: number, width: number): string {
    return `${this.url}/scenes/${seed}/${width}.jpg`;
  }
}

const COLUMNS = 64;
/**
 * With 64 columns this gives 16:9, so a width of 1600 makes a height of 900.
 */
const ROWS = 36;

/** A landscape of blocks, another one for each seed. */
function drawScene(seed: number, width: number): Promise<Buffer> {
  // The seed must be a whole number from 0 up. Seeds 1 to 4 take the second, third, fourth and
  // first mood.
  const [high, low, light, ...hills] = MOODS[seed % MOODS.length]!;
  const block = (x: number, y: number, w: number, h: number, fill: string): string =>
    `<rect x="${x}" y="${y}" width="${w}" height="${h}" fill="${fill}"/>`;
  const ground = hills.flatMap((colour, layer) =>
    Array.from({ length: COLUMNS }, (_, x) => {
      // Nearer layers have shorter and flatter waves: the divisor goes 9, 7, 5 and the height 4,
      // 3, 2.
      const wave = Math.sin(x / (9 - layer * 2) + seed * 1.7 + layer) * (4 - layer);
      const top = Math.round(17 + layer * 6 + wave);
      // Each column reaches down to the bottom edge, and nearer layers are painted later, over the
      // farther ones.
      return block(x, top, 1, ROWS - top, colour);
    }),
  );
  // Later shapes cover earlier ones, so the sky comes first. The light ends at row 13 at the
  // lowest, and no hill rises above that row.
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${COLUMNS} ${ROWS}" width="${width}" height="${Math.round((width * ROWS) / COLUMNS)}" shape-rendering="crispEdges">`,
    `<linearGradient id="sky" x2="0" y2="1"><stop stop-color="${high}"/><stop offset="1" stop-color="${low}"/></linearGradient>`,
    block(0, 0, COLUMNS, ROWS, 'url(#sky)'),
    block(8 + ((seed * 13) % 46), 4 + (seed % 5), 5, 5, light),
    ...ground,
    '</svg>',
  ];
  return sharp(Buffer.from(svg.join('')))
    .jpeg({ quality: 85 })
    .toBuffer();
}
