/*
 * Identifies a skin picture by the hash of its bytes, and decides from length and PNG size alone
 * whether it can be uploaded.
 */
import type { ServiceResultCode } from '../../../bridge/records/service-result.ts';
import { MAX_SKIN_BYTES } from '../../../bridge/records/skins.ts';
import { sha1Of } from '../../base/files/hash.ts';
import { readPngSize } from '../../base/files/png.ts';

export function textureIdOf(bytes: Uint8Array): string {
  return sha1Of(bytes);
}

/** Undefined if the skin can be uploaded. */
export function validateSkinPng(
  bytes: Uint8Array,
): Extract<ServiceResultCode, 'PAYLOAD_TOO_LARGE' | 'INVALID_IMAGE'> | undefined {
  if (bytes.length > MAX_SKIN_BYTES) return 'PAYLOAD_TOO_LARGE';
  const size = readPngSize(bytes);
  // 64 by 32 passes. 128 by 128 is INVALID_IMAGE, and so are bytes without a readable size.
  const isSkin = size?.width === 64 && (size.height === 64 || size.height === 32);
  return isSkin ? undefined : 'INVALID_IMAGE';
}
