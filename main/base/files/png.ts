const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
/** The first bytes of a PNG, which end with its width and height. */
const HEAD_BYTES = 24;

/** The measures of a PNG picture in pixels; undefined for any other bytes. */
export function readPngSize(bytes: Uint8Array): { width: number; height: number } | undefined {
  const head = Buffer.from(bytes.subarray(0, HEAD_BYTES));
  const isPng =
    head.length === HEAD_BYTES &&
    head.subarray(0, SIGNATURE.length).equals(SIGNATURE) &&
    head.toString('latin1', 12, 16) === 'IHDR';
  return isPng ? { width: head.readUInt32BE(16), height: head.readUInt32BE(20) } : undefined;
}

export function isPng(bytes: Uint8Array): boolean {
  return readPngSize(bytes) !== undefined;
}
