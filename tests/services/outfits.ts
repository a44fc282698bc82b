import sharp from 'sharp';

/** Returns the picture of a classic skin with a shirt of the given colour. */
export function drawSkin(shirt: string): Promise<Buffer> {
  const [tone, hair, trousers] = ['#d9a57b', '#4a2f1b', '#2f3b69'];
  return draw(64, 64, [
    // Head: all sides, then hair, then the eyes.
    [0, 8, 32, 8, tone],
    [16, 0, 8, 8, tone],
    [8, 0, 8, 8, hair],
    [0, 8, 32, 3, hair],
    [9, 12, 6, 1, '#ffffff'],
    [10, 12, 4, 1, '#3a5f8a'],
    [11, 12, 2, 1, tone],
    // Trunk, right and left arm, with bare hands.
    [16, 16, 24, 16, shirt],
    [40, 16, 16, 16, shirt],
    [40, 29, 16, 3, tone],
    [32, 48, 16, 16, shirt],
    [32, 61, 16, 3, tone],
    // Right and left leg.
    [0, 16, 16, 16, trousers],
    [16, 48, 16, 16, trousers],
  ]);
}

export function drawCape(colour: string, stripe: string): Promise<Buffer> {
  return draw(64, 32, [
    [0, 0, 22, 17, colour],
    [5, 1, 2, 16, stripe],
  ]);
}

type Patch = [x: number, y: number, width: number, height: number, colour: string];

function draw(width: number, height: number, patches: Patch[]): Promise<Buffer> {
  const rects = patches.map(
    ([x, y, w, h, fill]) => `<rect x="${x}" y="${y}" width="${w}" height="${h}" fill="${fill}"/>`,
  );
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" shape-rendering="crispEdges">${rects.join('')}</svg>`;
  return sharp(Buffer.from(svg)).png().toBuffer();
}
