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
  let image: ImageBitmap;
  try {
    image = await decode(skin);
  } catch {
    // The picture can't be read. Showing it will fail, too, but saving it may succeed.
    return false;
  }
  const isSkin = image.width === 64 && image.height >= 64;
  const pen = isSkin ? canvas(64, 64).getContext('2d') : null;
  pen?.drawImage(image, 0, 0);
  image.close();
  if (!pen) return false;
  const { data } = pen.getImageData(54, 20, 2, 12);
  return data.every((channel, index) => index % 4 !== 3 || channel === 0);
}

export async function variantOf(skin: Picture): Promise<SkinVariant> {
  return (await detectSlimSkin(skin)) ? 'slim' : 'classic';
}

/** The data URL of the face with its hat. Fails for a picture that can't be read. */
export function renderSkinHead(skin: Picture, size = 64): Promise<string> {
  return drawSharp(skin, size, size, (pen, image) => {
    for (const x of [8, 40]) pen.drawImage(image, x, 8, 8, 8, 0, 0, size, size);
  });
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

async function drawSharp(
  picture: Picture,
  width: number,
  height: number,
  draw: (pen: CanvasRenderingContext2D, image: ImageBitmap) => void,
): Promise<string> {
  const image = await decode(picture);
  try {
    const target = canvas(width, height);
    const pen = target.getContext('2d');
    if (!pen) throw new Error('2D canvas context unavailable');
    pen.imageSmoothingEnabled = false;
    draw(pen, image);
    return target.toDataURL('image/png');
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

function canvas(width: number, height: number): HTMLCanvasElement {
  return Object.assign(document.createElement('canvas'), { width, height });
}
