/**
 * Whether `notedAt` is less than `lifetimeMs` ago. A time in the future counts as old: the clock
 * was wrong when that time was noted.
 */
export function isFresh(notedAt: number, lifetimeMs: number, now = Date.now()): boolean {
  const age = now - notedAt;
  return age >= 0 && age < lifetimeMs;
}
