/** A picture with more pixels isn't shown unless it can be scaled down first. */
export const MAX_SHOWN_PIXELS = 16_000_000;

/** Returns a picture's media type by its first bytes; "application/octet-stream" if unknown. */
export function sniffImageMimeType(bytes: Buffer): string {
  if (bytes.length >= 8 && startsWith(bytes, '\x89PN')) return 'image/png';
  if (startsWith(bytes, '\xff\xd8\xff')) return 'image/jpeg';
  if (bytes.length >= 6 && startsWith(bytes, 'GIF')) return 'image/gif';
  if (isWebp(bytes)) return 'image/webp';
  return 'application/octet-stream';
}

/**
 * A picture as a data URL for a page. Undefined when it has too many pixels, or an unknown number:
 * a file of a few kilobytes can hold so many that a window needs gigabytes of memory for them.
 */
export function toDataUrl(mimeType: string, bytes: Uint8Array): string | undefined {
  const picture = Buffer.from(bytes);
  const size = readImageDimensions(picture);
  if (!size || size.width * size.height > MAX_SHOWN_PIXELS) return undefined;
  return `data:${mimeType};base64,${picture.toString('base64')}`;
}

export interface ImageDimensions {
  width: number;
  height: number;
}

/** Reads a picture's size from the start of its file, without unpacking the picture. */
export function readImageDimensions(bytes: Buffer): ImageDimensions | undefined {
  if (startsWith(bytes, '\x89PNG')) return pngDimensions(bytes);
  if (startsWith(bytes, 'GIF')) {
    if (bytes.length < 10) return undefined;
    return { width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) };
  }
  if (isWebp(bytes)) return webpDimensions(bytes);
  return startsWith(bytes, '\xff\xd8') ? jpegDimensions(bytes) : undefined;
}

function pngDimensions(bytes: Buffer): ImageDimensions | undefined {
  if (bytes.length < 24 || !startsWith(bytes, 'IHDR', 12)) return undefined;
  return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
}

function webpDimensions(bytes: Buffer): ImageDimensions | undefined {
  if (startsWith(bytes, 'VP8 ', 12) && bytes.length >= 30) {
    return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff };
  }
  if (startsWith(bytes, 'VP8L', 12) && bytes.length >= 25) {
    const bits = bytes.readUInt32LE(21);
    return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
  }
  if (startsWith(bytes, 'VP8X', 12) && bytes.length >= 30) {
    return { width: bytes.readUIntLE(24, 3) + 1, height: bytes.readUIntLE(27, 3) + 1 };
  }
  return undefined;
}

/** Goes through the file's segments to the one that holds the picture's size. */
function jpegDimensions(bytes: Buffer): ImageDimensions | undefined {
  let at = 2;
  while (at + 9 < bytes.length) {
    if (bytes[at] !== 0xff) return undefined;
    const marker = bytes[at + 1]!;
    if (marker === 0xd8 || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) {
      at += 2;
      continue;
    }
    const isFrame =
      marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;
    if (isFrame) return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    const length = bytes.readUInt16BE(at + 2);
    if (length < 2) return undefined;
    at += 2 + length;
  }
  return undefined;
}

function isWebp(bytes: Buffer): boolean {
  return startsWith(bytes, 'RIFF') && startsWith(bytes, 'WEBP', 8);
}

function startsWith(bytes: Buffer, text: string, at = 0): boolean {
  return bytes.toString('latin1', at, at + text.length) === text;
}
