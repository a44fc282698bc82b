import type { SkinVariant } from '../../../bridge/records/accounts.ts';
import { fromBase64, toBase64 } from '../../../bridge/wire.ts';

/** A PNG. */
export type Picture = Uint8Array | Blob;

const PNG_ADDRESS = 'data:image/png;base64,';

export function pngBytesToDataUrl(bytes: Uint8Array): string {
  return PNG_ADDRESS + toBase64(bytes);
}

export function bytesOfPngDataUrl(address: string): Uint8Array {
  return fromBase64(address.slice(PNG_ADDRESS.length));
}

/** Whether the arms are three pixels wide, not four: then two columns of the picture are empty. */
async function detectSlimSkin(skin: Picture): Promise<boolean> {
  try {
    return await read(skin, (image) => {
      const isSkin = image.width === 64 && image.height >= 64;
      return isSkin && opacities(image, 54, 20, 2, 12).every((opacity) => opacity === 0);
    });
  } catch {
    // The picture can't be read. Showing it will fail, too, but saving it may succeed.
    return false;
  }
}

export async function variantOf(skin: Picture): Promise<SkinVariant> {
  return (await detectSlimSkin(skin)) ? 'slim' : 'classic';
}

/** The data URL of the face with its hat. Fails for a picture that can't be read. */
export function renderSkinHead(skin: Picture, size = 64): Promise<string> {
  return drawSharp(skin, size, size, (pen, image) => {
    const layers = hasHat(image) ? [8, 40] : [8];
    for (const x of layers) pen.drawImage(image, x, 8, 8, 8, 0, 0, size, size);
  });
}

/** Many old skins have no transparency: the game then shows no hat, as it would hide the face. */
function hasHat(image: ImageBitmap): boolean {
  return image.height > 32 || opacities(image, 32, 0, 32, 32).some((opacity) => opacity < 128);
}

/** The data URL of a cape's outside. Fails for a picture that can't be read. */
export function renderCapeFront(cape: Picture, scale = 8): Promise<string> {
  const [width, height] = [10 * scale, 16 * scale];
  return drawSharp(cape, width, height, (pen, image) => {
    const unit = image.width / 64;
    pen.drawImage(image, unit, unit, 10 * unit, 16 * unit, 0, 0, width, height);
  });
}

/** Two looks with the same key have the same picture. */
export function skinPreviewKey(
  textureId: string,
  variant: SkinVariant,
  capeId: string | null,
): string {
  return `${textureId}:${variant}:${capeId ?? 'no-cape'}`;
}

function drawSharp(
  picture: Picture,
  width: number,
  height: number,
  draw: (pen: CanvasRenderingContext2D, image: ImageBitmap) => void,
): Promise<string> {
  return read(picture, (image) => {
    const pen = penFor(width, height);
    pen.imageSmoothingEnabled = false;
    draw(pen, image);
    return pen.canvas.toDataURL('image/png');
  });
}

/** Returns a number from 0 to 255 for each pixel of a part of the picture. */
function opacities(image: ImageBitmap, x: number, y: number, width: number, height: number) {
  const pen = penFor(width, height);
  pen.drawImage(image, -x, -y);
  return pen.getImageData(0, 0, width, height).data.filter((_, index) => index % 4 === 3);
}

async function read<T>(picture: Picture, use: (image: ImageBitmap) => T): Promise<T> {
  const image = await decode(picture);
  try {
    return use(image);
  } finally {
    image.close();
  }
}

function decode(picture: Picture): Promise<ImageBitmap> {
  const blob =
    picture instanceof Blob
      ? picture
      : new Blob([picture as Uint8Array<ArrayBuffer>], { type: 'image/png' });
  return createImageBitmap(blob);
}

function penFor(width: number, height: number): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('2D canvas context unavailable');
  return pen;
}
