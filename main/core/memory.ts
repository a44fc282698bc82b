import { totalmem } from 'node:os';

const STEP_MB = 512;

export const MIN_GAME_MEMORY_MB = 512;

export function totalMemoryMb(bytes: number = totalmem()): number {
  return Math.floor(bytes / 1024 / 1024);
}

/** Half of the machine's memory, between 2 and 8 GiB, and never more than there is. */
export function recommendedMaxMemoryMb(totalMb: number = totalMemoryMb()): number {
  const half = Math.floor(totalMb / 2 / STEP_MB) * STEP_MB;
  return Math.min(Math.max(half, 2048), 8192, totalMb);
}

/** Cuts a size that was chosen on a machine with more memory, to leave some for everything else. */
export function affordableMemoryMb(wantedMb: number, totalMb: number = totalMemoryMb()): number {
  return Math.min(wantedMb, Math.max(totalMb - 2048, recommendedMaxMemoryMb(totalMb)));
}
