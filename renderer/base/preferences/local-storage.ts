/** What is stored counts as true only when it is "true"; `absent` holds while nothing is. */
export function readFlag(key: string, absent: boolean): boolean {
  const stored = localStorage.getItem(key);
  return stored === null ? absent : stored === 'true';
}

export function writeFlag(key: string, value: boolean): void {
  localStorage.setItem(key, String(value));
}

/** Nothing for an absent value, and for one that is damaged: preferences have defaults. */
export function readJson(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null');
  } catch {
    return null;
  }
}
