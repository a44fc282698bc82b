/** A picture with more pixels isn't shown unless it can be scaled down first. */
export const MAX_SHOWN_PIXELS = 16_000_000;

/** The same for an icon that moves: a browser unpacks one frame after the other, and clicks wait. */
const MAX_MOVING_PIXELS = 2 * 1024 ** 2;

/**
 * In a GIF, the number of repetitions follows these names. A browser skips what stands in its place,
 * even the end of the block, and so may find a frame where other programs find none.
 */
const COUNTERS = ['\xff\x0bNETSCAPE2.0', '\xff\x0bANIMEXTS1.0'];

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
  if (!readImageDimensions(picture) || isHugeIcon(picture)) return undefined;
  return `data:${mimeType};base64,${picture.toString('base64')}`;
}

/** Whether an icon has so many pixels that windows would freeze. False if its size can't be read. */
export function isHugeIcon(bytes: Buffer): boolean {
  const { width, height } = readImageDimensions(bytes) ?? { width: 0, height: 0 };
  const pixels = width * height;
  return pixels > MAX_SHOWN_PIXELS || (pixels > MAX_MOVING_PIXELS && isMoving(bytes));
}

export interface ImageDimensions {
  width: number;
  height: number;
}

/** Reads the size that a browser will give the picture, without unpacking the picture. */
export function readImageDimensions(bytes: Buffer): ImageDimensions | undefined {
  if (startsWith(bytes, '\x89PNG')) return pngDimensions(bytes);
  if (startsWith(bytes, 'GIF')) return gifDimensions(bytes);
  if (isWebp(bytes)) return webpDimensions(bytes);
  return startsWith(bytes, '\xff\xd8') ? jpegDimensions(bytes) : undefined;
}

function pngDimensions(bytes: Buffer): ImageDimensions | undefined {
  if (bytes.length < 24 || !startsWith(bytes, 'IHDR', 12)) return undefined;
  return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
}

/** The first frame enlarges the picture if it reaches over the edge. Later ones are cut off. */
function gifDimensions(bytes: Buffer): ImageDimensions | undefined {
  if (bytes.length < 10) return undefined;
  const [width, height] = [bytes.readUInt16LE(6), bytes.readUInt16LE(8)];
  const [first] = gifFrames(bytes);
  if (first === undefined) return { width, height };
  return {
    width: Math.max(width, bytes.readUInt16LE(first + 1) + bytes.readUInt16LE(first + 5)),
    height: Math.max(height, bytes.readUInt16LE(first + 3) + bytes.readUInt16LE(first + 7)),
  };
}

/** Finds where the frames of a GIF begin. */
function* gifFrames(bytes: Buffer): Generator<number, undefined> {
  let at = 13 + colourTableLength(bytes[10]);
  while (at + 10 <= bytes.length) {
    if (bytes[at] === 0x2c) {
      yield at;
      at += 11 + colourTableLength(bytes[at + 9]);
    } else if (bytes[at] === 0x21) {
      const isCounter = COUNTERS.includes(bytes.toString('latin1', at + 1, at + 14));
      at += isCounter ? 15 + (bytes[at + 14] ?? 0) : 2;
    } else {
      return;
    }
    // The rest of a block comes in pieces, each after its length. An empty piece is the last.
    while (bytes[at]) at += 1 + bytes[at]!;
    at += 1;
  }
}

function colourTableLength(flags = 0): number {
  return flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0;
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

/**
 * Goes through the file's segments to the one that holds the picture's size. As a browser does, it
 * skips fill bytes and anything else between segments, and takes a length below 2 for 2.
 */
function jpegDimensions(bytes: Buffer): ImageDimensions | undefined {
  let at = 2;
  while (at + 9 < bytes.length) {
    const marker = bytes[at + 1]!;
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (bytes[at] !== 0xff || marker === 0xff) at += 1;
    else if (marker <= 0x01 || (marker >= 0xd0 && marker <= 0xd8)) at += 2;
    else if (!isFrame) at += 2 + Math.max(2, bytes.readUInt16BE(at + 2));
    else return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
  }
  return undefined;
}

/** Whether a browser shows several frames in turn. */
function isMoving(bytes: Buffer): boolean {
  if (startsWith(bytes, 'GIF')) {
    const [, second] = gifFrames(bytes);
    return second !== undefined;
  }
  if (isWebp(bytes)) return startsWith(bytes, 'VP8X', 12) && (bytes[20]! & 2) > 0;
  return startsWith(bytes, '\x89PNG') && isMovingPng(bytes);
}

/** Looks for the number of frames, which stands before the picture itself. */
function isMovingPng(bytes: Buffer): boolean {
  let at = 8;
  while (at + 12 <= bytes.length && !startsWith(bytes, 'IDAT', at + 4)) {
    if (startsWith(bytes, 'acTL', at + 4) && bytes.readUInt32BE(at + 8) > 1) return true;
    at += 12 + bytes.readUInt32BE(at);
  }
  return false;
}

function isWebp(bytes: Buffer): boolean {
  return startsWith(bytes, 'RIFF') && startsWith(bytes, 'WEBP', 8);
}

function startsWith(bytes: Buffer, text: string, at = 0): boolean {
  return bytes.toString('latin1', at, at + text.length) === text;
}
