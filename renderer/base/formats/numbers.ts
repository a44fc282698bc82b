/*
 * Turns numbers into short texts for display, and keeps percentages in range. `formatSpeed` reads
 * the unit from a reactive store, so markup that calls it follows a change of unit; the others
 * depend on their argument alone.
 */
import { speedFormatStore } from './speed-format-store.svelte.ts';

/** Bits or bytes, as the user chose. */
export function formatSpeed(bytesPerSecond: number): string {
  const inBits = speedFormatStore.format === 'bits';
  const value = inBits ? bytesPerSecond * 8 : bytesPerSecond;
  if (value >= 1e6) return `${(value / 1e6).toFixed(1)} ${inBits ? 'Mbps' : 'MB/s'}`;
  return `${(value / 1000).toFixed(0)} ${inBits ? 'Kbps' : 'KB/s'}`;
}

/** "15.3K" */
export function formatCompactCount(count: number | null | undefined): string {
  const value = count ?? 0;
  if (value >= 1e6) return `${(value / 1e6).toFixed(1)}M`;
  if (value >= 1000) return `${(value / 1000).toFixed(1)}K`;
  return String(value);
}

/** "2h 5m" */
export function formatMinutes(minutes: number | null | undefined): string {
  // `!minutes` covers null, undefined, 0 and NaN.
  if (!minutes || minutes < 0) return '0m';
  if (minutes < 60) return `${minutes}m`;
  const rest = minutes % 60;
  const hours = `${Math.floor(minutes / 60)}h`;
  return rest > 0 ? `${hours} ${rest}m` : hours;
}

/**
 * Drops an unfinished minute: 119 seconds give "1m".
 */
export function formatSecondsAsMinutes(seconds: number | null | undefined): string {
  return formatMinutes(Math.floor((seconds ?? 0) / 60));
}

/**
 * NaN needs its own case, as `Math.min` and `Math.max` would pass it on.
 */
export function clampPercent(value: number): number {
  return Number.isNaN(value) ? 0 : Math.min(100, Math.max(0, value));
}
