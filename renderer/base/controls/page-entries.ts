const MAX_WITHOUT_GAP = 6;

/** The pages to offer, with null for a gap. */
export function pageEntries(current: number, total: number): (number | null)[] {
  if (total <= MAX_WITHOUT_GAP) return Array.from({ length: total }, (_, index) => index + 1);
  if (current <= 3) return [1, 2, 3, 4, null, total];
  if (current >= total - 2) return [1, null, total - 3, total - 2, total - 1, total];
  return [1, null, current - 1, current, current + 1, null, total];
}
