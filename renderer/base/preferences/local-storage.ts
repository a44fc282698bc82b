/** Only a stored "true" counts as true. `absent` is returned when nothing is stored. */
export function readFlag(key: string, absent: boolean): boolean {
  const stored = localStorage.getItem(key);
  return stored === null ? absent : stored === 'true';
}

export function writeFlag(key: string, value: boolean): void {
  localStorage.setItem(key, String(value));
}

/** Null for a value that is missing or damaged: preferences have defaults. */
export function readJson(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null');
  } catch {
    return null;
  }
}
