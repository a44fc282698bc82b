export function readFlag(key: string, absent: boolean): boolean {
  const stored = localStorage.getItem(key);
  return stored === null ? absent : stored === 'true';
}

export function writeFlag(key: string, value: boolean): void {
  localStorage.setItem(key, String(value));
}

/** Returns null if the value is missing or damaged. */
export function readJson(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null');
  } catch {
    return null;
  }
}
