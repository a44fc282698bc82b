/**
 * Whether something was noted less than so many milliseconds ago. What was noted in the future, by a
 * clock that has been put right since, counts as old.
 */
export function isFresh(notedAt: number, lifetimeMs: number, now = Date.now()): boolean {
  const age = now - notedAt;
  return age >= 0 && age < lifetimeMs;
}
