/** The longest edge of an icon, in pixels. */
const ICON_MAX_EDGE = 128;

/** A larger file is converted to a new PNG, even if its edges are short enough. */
const ICON_MAX_INLINE_BYTES = 1_048_576;

/** Returns the picture as a data URL, made smaller if its longest edge exceeds `maxEdge` pixels. */
export async function downscaleImageFile(file: File, maxEdge = ICON_MAX_EDGE): Promise<string> {
  if (!file.type.startsWith('image/')) throw new Error('Selected file is not an image');
  const original = await readAsDataUrl(file);
  const image = new Image();
  image.src = original;
  await image.decode();
  const width = image.naturalWidth || maxEdge;
  const height = image.naturalHeight || maxEdge;
  const isSmall = width <= maxEdge && height <= maxEdge;
  if (isSmall && file.size <= ICON_MAX_INLINE_BYTES) return original;

  const canvas = document.createElement('canvas');
  Object.assign(canvas, fitInto(width, height, maxEdge));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Could not create drawing context for icon');
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}

/** Never enlarges, and keeps at least one pixel each way. */
export function fitInto(
  width: number,
  height: number,
  maxEdge: number,
): { width: number; height: number } {
  const scale = Math.min(1, maxEdge / Math.max(width, height));
  return {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  };
}

export function readAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener('load', () => resolve(reader.result as string));
    reader.addEventListener('error', () =>
      reject(reader.error ?? new Error('Could not read file')),
    );
    reader.readAsDataURL(file);
  });
}
