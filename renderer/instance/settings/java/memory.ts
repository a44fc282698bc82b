/*
 * Works out the marks below a memory slider and words an amount of memory.
 */
import { m } from '../../../messages/messages.ts';

export const MEMORY_STEP = 512;

/** Returns the amounts that are marked below the memory slider, in MiB. */
export function memoryTicks(minimum: number, maximum: number): number[] {
  if (maximum <= minimum) return [minimum];
  // About a quarter of the maximum, in whole GiB: 16384 gives 4096. Below 2048 the quotient rounds
  // to 0, and a step of 0 would never end the loop.
  const step = Math.max(1, Math.round(maximum / 4 / 1024)) * 1024;
  const ticks = [minimum];
  for (let tick = step; tick < maximum; tick += step) ticks.push(tick);
  return [...ticks, maximum];
}

export function formatMemoryAmount(mb: number): string {
  if (mb < 1024) return m.java_memory_mb({ value: mb });
  return m.java_memory_gb({ value: Math.round((mb / 1024) * 10) / 10 });
}
