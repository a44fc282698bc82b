/** Seven letters and digits, so that elements of the same kind have ids of their own. */
export function randomSuffix(): string {
  return Math.random().toString(36).slice(2, 9).padEnd(7, '0');
}
