/** The size of the landscape in blocks, the small squares that its mountains are made of. */
export const SIZE = { width: 256, height: 144 };

/** Where the water begins. */
export const HORIZON = 121;

/** To both sides, a peak falls by one block every `run` blocks. */
type Peak = readonly [x: number, height: number, run: number];

/** From the farthest to the nearest. The middle stays low, behind the login card. */
export const RIDGES: readonly string[] = [
  ridge([
    [26, 38, 1.3],
    [58, 52, 1.1],
    [92, 27, 1.6],
    [140, 16, 3],
    [186, 31, 1.5],
    [214, 46, 1.2],
    [248, 36, 1.3],
  ]),
  ridge([
    [4, 36, 1.2],
    [38, 22, 1.7],
    [80, 14, 2.4],
    [122, 8, 4],
    [174, 17, 2],
    [236, 27, 1.5],
  ]),
  ridge([
    [0, 14, 2.6],
    [30, 7, 3.5],
    [200, 6, 5],
    [256, 13, 2.6],
  ]),
];

/** The outline of mountains made of blocks. */
function ridge(peaks: readonly Peak[]): string {
  let path = `M0 ${HORIZON}`;
  for (let x = 0; x < SIZE.width; x++) {
    const slopes = peaks.map(([top, height, run]) => height - Math.abs(x - top) / run);
    const rough = 1.6 * Math.sin(x * 0.53) + 1.2 * Math.sin(x * 1.31 + peaks.length);
    path += `V${HORIZON - Math.max(1, Math.round(Math.max(...slopes) + rough))}h1`;
  }
  return `${path}V${HORIZON}Z`;
}
