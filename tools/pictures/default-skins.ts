/**
 * Draws the skins of players who have none of their own into `resources/default-skins/`: each
 * person with wide and with slim arms, in the layout that the game reads.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import sharp from 'sharp';
import { mix, noise } from './colours.ts';
import { SKIN_DESIGNS, type SkinDesign } from './skin-designs.ts';

const FOLDER = path.join(import.meta.dirname, '../../resources/default-skins');

const SIZE = 64;
const LIMB_ROWS = 12;

/** Letters of the smooth colours: skin and features of the face. Cloth and hair get a grain. */
const SMOOTH = 'sSwemfd';

type Side = 'right' | 'front' | 'left' | 'back' | 'top' | 'bottom';

/** How light each side is, from -1 (black) to 1 (white). Light comes from above and in front. */
const LIGHT: Record<Side, number> = {
  right: -0.07,
  front: 0,
  left: -0.07,
  back: -0.05,
  top: 0.06,
  bottom: -0.22,
};

/** A part of the body, whose unfolded sides begin at `x`, `y`. */
interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
  depth: number;
}

/** Returns a colour's letter, or "." for no colour. `column` and `row` count from the top left. */
type Painter = (side: Side, column: number, row: number) => string;

class SkinPicture {
  readonly #pixels = Buffer.alloc(SIZE * SIZE * 4);
  readonly #colours: Readonly<Record<string, string>>;

  constructor(colours: Readonly<Record<string, string>>) {
    this.#colours = colours;
  }

  paint({ x, y, width, height, depth }: Box, letterAt: Painter): void {
    const sides: [Side, left: number, top: number, width: number, height: number][] = [
      ['top', depth, 0, width, depth],
      ['bottom', depth + width, 0, width, depth],
      ['right', 0, depth, depth, height],
      ['front', depth, depth, width, height],
      ['left', depth + width, depth, depth, height],
      ['back', depth + width + depth, depth, width, height],
    ];
    for (const [side, left, top, columns, rows] of sides) {
      for (let row = 0; row < rows; row++) {
        for (let column = 0; column < columns; column++) {
          this.#dot(x + left + column, y + top + row, letterAt(side, column, row), LIGHT[side]);
        }
      }
    }
  }

  png(): Promise<Buffer> {
    return sharp(this.#pixels, { raw: { width: SIZE, height: SIZE, channels: 4 } })
      .png({ palette: true, effort: 10 })
      .toBuffer();
  }

  #dot(x: number, y: number, letter: string, light: number): void {
    if (letter === '.') return;
    const colour = this.#colours[letter];
    if (!colour) throw new Error(`"${letter}" is no colour of this skin`);
    // The grain has only three shades, so that the file stays small.
    const grain = SMOOTH.includes(letter) ? 0 : (Math.floor(noise(x, y) * 3) - 1) * 0.05;
    const shade = light + grain;
    const shown = mix(colour, shade < 0 ? '#0c0a18' : '#ffffff', Math.abs(shade));
    this.#pixels.writeUInt32BE(Number.parseInt(`${shown.slice(1)}ff`, 16), (x + y * SIZE) * 4);
  }
}

function draw(design: SkinDesign, armWidth: number): Promise<Buffer> {
  const picture = new SkinPicture(design.colours);
  const head = { width: 8, height: 8, depth: 8, y: 0 };
  picture.paint({ ...head, x: 0 }, headPainter(design.head));
  if (design.hat) picture.paint({ ...head, x: 32 }, headPainter(design.hat, design.crown));

  const body = { width: 8, height: LIMB_ROWS, depth: 4, x: 16 };
  picture.paint({ ...body, y: 16 }, bodyPainter(design.body));
  if (design.coat) picture.paint({ ...body, y: 32 }, bodyPainter(design.coat));

  const arm = { width: armWidth, height: LIMB_ROWS, depth: 4 };
  const leg = { width: 4, height: LIMB_ROWS, depth: 4 };
  const limbs: [Box, string | undefined][] = [
    [{ ...arm, x: 40, y: 16 }, design.arm],
    [{ ...arm, x: 32, y: 48 }, design.arm],
    [{ ...arm, x: 40, y: 32 }, design.sleeve],
    [{ ...arm, x: 48, y: 48 }, design.sleeve],
    [{ ...leg, x: 0, y: 16 }, design.leg],
    [{ ...leg, x: 16, y: 48 }, design.leg],
    [{ ...leg, x: 0, y: 32 }, design.boot],
    [{ ...leg, x: 0, y: 48 }, design.boot],
  ];
  for (const [box, letters] of limbs) if (letters) picture.paint(box, limbPainter(letters));
  return picture.png();
}

function headPainter(rows: readonly string[], crown?: string): Painter {
  const [right, front, back] = unfold(rows);
  return (side, column, row) => {
    if (side === 'right') return right![row]![column]!;
    if (side === 'left') return right![row]![7 - column]!;
    if (side === 'front') return front![row]![column]!;
    if (side === 'back') return back![row]![column]!;
    if (side === 'top') return crown ?? front![0]![column]!;
    return back!.at(-1)![0]!;
  };
}

function bodyPainter(rows: readonly string[]): Painter {
  const [front, back] = unfold(rows);
  return (side, column, row) => {
    if (side === 'front') return front![row]![column]!;
    if (side === 'back') return back![row]![column]!;
    if (side === 'right') return column < 2 ? back![row]![7]! : front![row]![0]!;
    if (side === 'left') return column < 2 ? front![row]![7]! : back![row]![0]!;
    return (side === 'top' ? front![0]! : front!.at(-1)!)[column]!;
  };
}

function limbPainter(letters: string): Painter {
  return (side, _column, row) => {
    if (side === 'top') return letters[0]!;
    return side === 'bottom' ? letters.at(-1)! : letters[row]!;
  };
}

/** Splits rows that show several sides next to each other. Returns the rows of each side. */
function unfold(rows: readonly string[]): string[][] {
  const split = rows.map((row) => row.split(' '));
  return split[0]!.map((_, side) => split.map((row) => row[side]!));
}

for (const [folder, armWidth] of [
  ['slim', 3],
  ['wide', 4],
] as const) {
  await mkdir(path.join(FOLDER, folder), { recursive: true });
  for (const [name, design] of Object.entries(SKIN_DESIGNS)) {
    await writeFile(path.join(FOLDER, folder, `${name}.png`), await draw(design, armWidth));
  }
}
