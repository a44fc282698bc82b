import { existsSync } from 'node:fs';

/** Throws if the player has picked no file, or if the picked file is gone by now. */
export function assertPickedFile(
  file: unknown,
  refusal: string,
  { code }: { code?: string } = {},
): asserts file is string {
  if (typeof file !== 'string' || file === '') throw new Error(refusal);
  if (existsSync(file)) return;
  throw Object.assign(new Error('The selected file no longer exists.'), code && { code });
}
