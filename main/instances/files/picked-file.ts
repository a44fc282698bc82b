import { existsSync } from 'node:fs';

/** For a path that the player has picked in a window. It may be gone by now. */
export function assertPickedFile(
  file: unknown,
  refusal: string,
  { code }: { code?: string } = {},
): asserts file is string {
  if (typeof file !== 'string' || file === '') throw new Error(refusal);
  if (existsSync(file)) return;
  throw Object.assign(new Error('The selected file no longer exists.'), code && { code });
}
