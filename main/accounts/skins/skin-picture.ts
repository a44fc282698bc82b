import { createHash } from 'node:crypto';
import type { ServiceResultCode } from '../../../bridge/records/service-result.ts';

const MAX_SKIN_BYTES = 24_576;
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
/** The end of the width and the height, which open a PNG's header. */
const HEADER_BYTES = 24;

/** SHA-1 of the picture, in lower-case hexadecimal. */
export function textureIdOf(bytes: Uint8Array): string {
  return createHash('sha1').update(bytes).digest('hex');
}

/** What is wrong with a skin that should be uploaded. */
export function validateSkinPng(
  bytes: Uint8Array,
): Extract<ServiceResultCode, 'PAYLOAD_TOO_LARGE' | 'INVALID_IMAGE'> | undefined {
  if (bytes.length > MAX_SKIN_BYTES) return 'PAYLOAD_TOO_LARGE';
  const header = Buffer.from(bytes.subarray(0, HEADER_BYTES));
  const isPng =
    header.length === HEADER_BYTES &&
    header.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE);
  if (!isPng) return 'INVALID_IMAGE';
  const [width, height] = [header.readUInt32BE(16), header.readUInt32BE(20)];
  return width === 64 && (height === 64 || height === 32) ? undefined : 'INVALID_IMAGE';
}
