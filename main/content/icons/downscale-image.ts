/*
 * Decides from a picture's header whether to refuse, keep or shrink it, and leaves the shrinking
 * to sharp. downscaleImage follows the plan of planImageResize, so sharp is loaded only for a PNG
 * or JPEG that is too large.
 */
import { errorMessage } from '../../base/errors.ts';
import { loadSharp } from '../../base/load-sharp.ts';
import { createLogger } from '../../base/log.ts';
import { MAX_SHOWN_PIXELS, readImageDimensions, sniffImageMimeType } from './image-format.ts';

const log = createLogger('Content/Images');

const MAX_PIXELS = 40_000_000;
const JPEG_QUALITY = 85;

/** "refuse" is for a picture that is too large to show, or whose size can't be read. */
export type ResizePlan = 'refuse' | 'keep' | { width: number };

export function planImageResize(bytes: Buffer, maxWidth: number): ResizePlan {
  const size = readImageDimensions(bytes);
  if (!size || size.width < 1 || size.height < 1) return 'refuse';
  const pixels = size.width * size.height;
  if (pixels > MAX_PIXELS) return 'refuse';
  // The second limit holds the area to 2 * maxWidth², which matters for tall pictures: 100 x
  // 20,000 at 256 gives min(2.56, 0.256), so the width becomes 26.
  const scale = Math.min(maxWidth / size.width, Math.sqrt((2 * maxWidth ** 2) / pixels));
  if (scale >= 1) return 'keep';
  const type = sniffImageMimeType(bytes);
  if (type !== 'image/png' && type !== 'image/jpeg') {
    // Other types aren't scaled, so they pass at full size or not at all.
    return pixels > MAX_SHOWN_PIXELS ? 'refuse' : 'keep';
  }
  return { width: Math.max(1, Math.round(size.width * scale)) };
}

/** Undefined for a picture that is refused; one that can't be scaled stays as it is. */
export async function downscaleImage(bytes: Buffer, maxWidth: number): Promise<Buffer | undefined> {
  const plan = planImageResize(bytes, maxWidth);
  if (plan === 'refuse') return undefined;
  if (plan === 'keep') return bytes;
  try {
    const sharp = await loadSharp();
    // The plan names only a width, so sharp keeps the proportions.
    const image = sharp(bytes, { autoOrient: true, limitInputPixels: MAX_PIXELS }).resize(plan);
    const isJpeg = sniffImageMimeType(bytes) === 'image/jpeg';
    return await (isJpeg ? image.jpeg({ quality: JPEG_QUALITY }) : image.png()).toBuffer();
  } catch (error) {
    log.debug('Failed to scale a picture:', errorMessage(error));
    return bytes;
  }
}
