import { api } from '../api.ts';
import { readAsDataUrl } from './downscale-image.ts';
import { resolveInstanceIconUrl } from './instance-icon-url.ts';

/** For a picture that doesn't say how large it is. */
const DEFAULT_EDGE = 256;

/**
 * Returns an instance's icon as a PNG file, for places outside the window, such as a desktop
 * shortcut. Undefined if there is no icon or it can't be drawn.
 */
export async function instanceIconToPng(
  icon: string | null | undefined,
): Promise<Uint8Array | undefined> {
  if (!icon) return undefined;
  try {
    const source = await drawableAddress(icon);
    return source ? await drawAsPng(source) : undefined;
  } catch (error) {
    console.warn('Failed to resolve instance icon as PNG:', error);
    return undefined;
  }
}

/** Returns the icon's address, or a data URL if a canvas couldn't save the picture otherwise. */
async function drawableAddress(icon: string): Promise<string | undefined> {
  if (!/^(quenfall-icon|https?):\/\//.test(icon)) return resolveInstanceIconUrl(icon);
  const answer = await api.instances.fetchIconBytes(icon);
  if (!answer) return undefined;
  const { bytes, mimeType } = answer;
  return readAsDataUrl(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType }));
}

async function drawAsPng(source: string): Promise<Uint8Array | undefined> {
  const image = new Image();
  image.src = source;
  await image.decode();
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth || DEFAULT_EDGE;
  canvas.height = image.naturalHeight || DEFAULT_EDGE;
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  return png ? new Uint8Array(await png.arrayBuffer()) : undefined;
}
