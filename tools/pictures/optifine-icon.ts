/** Draws the picture of OptiFine's instances into `resources/`: a bolt of lightning on a tile. */
import path from 'node:path';
import sharp from 'sharp';

const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" width="128" height="128" shape-rendering="crispEdges">
  <path d="M1 0h14v1h1v14h-1v1H1v-1H0V1h1z" fill="#1f3a5f"/>
  <path d="M0 13h16v2h-1v1H1v-1H0z" fill="#16294a"/>
  <path d="M8 2h4v1h-1v2h-1v2h3v1h-1v1h-1v1h-1v1H9v1H8v1H7v1H5v-1h1v-2h1V9H4V7h1V5h1V3h1V2z" fill="#ffc83d"/>
  <path d="M8 2h4v1H8zM7 3h1v2H7zM6 5h1v2H6z" fill="#ffe9a3"/>
</svg>`;

await sharp(Buffer.from(DRAWING))
  .webp({ quality: 80 })
  .toFile(path.join(import.meta.dirname, '..', '..', 'resources', 'optifine.webp'));
