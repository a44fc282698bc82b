/**
 * Turns plain data into text and back, for messages between the processes. Unlike plain JSON, this
 * keeps bytes and undefined fields. Pages send undefined for a field that is to be removed.
 */

const MARK = '$wire';

type Marked =
  | { [MARK]: 'undefined' }
  | { [MARK]: 'bytes'; base64: string }
  | { [MARK]: 'number'; text: string }
  | { [MARK]: 'record'; entries: [string, unknown][] };

export function encode(value: unknown): string {
  return JSON.stringify(value, replace);
}

export function decode(text: string): unknown {
  // `restore` runs after parsing: a reviver would make `JSON.parse` several times slower.
  return text.includes(MARK) ? restore(JSON.parse(text)) : JSON.parse(text);
}

function replace(this: unknown, key: string, value: unknown): unknown {
  if (typeof value === 'string' || typeof value === 'boolean' || value === null) return value;
  if (value === undefined) return { [MARK]: 'undefined' };
  if (typeof value === 'number') {
    return Number.isFinite(value) ? value : { [MARK]: 'number', text: String(value) };
  }
  // For a Node.js buffer, `value` is only what its `toJSON` returned. `original` is the buffer.
  const original = (this as Record<string, unknown>)[key];
  if (original instanceof Uint8Array) return { [MARK]: 'bytes', base64: toBase64(original) };
  if (original instanceof ArrayBuffer) {
    return { [MARK]: 'bytes', base64: toBase64(new Uint8Array(original)) };
  }
  // The data itself may hold the mark as a key.
  if (typeof value === 'object' && !(this as Partial<Marked>)[MARK] && Object.hasOwn(value, MARK)) {
    return { [MARK]: 'record', entries: Object.entries(value) };
  }
  return value;
}

function restore(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(restore);
  if (Object.hasOwn(value, MARK)) return restoreMarked(value as Marked);
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, restore(field)]));
}

function restoreMarked(value: Marked): unknown {
  switch (value[MARK]) {
    case 'undefined':
      return undefined;
    case 'bytes':
      return fromBase64(value.base64);
    case 'number':
      return Number(value.text);
    case 'record':
      return Object.fromEntries(value.entries.map(([key, field]) => [key, restore(field)]));
  }
}

export function toBase64(bytes: Uint8Array): string {
  const CHUNK = 0x8000;
  let binary = '';
  for (let start = 0; start < bytes.length; start += CHUNK) {
    binary += String.fromCharCode(...bytes.subarray(start, start + CHUNK));
  }
  return btoa(binary);
}

export function fromBase64(base64: string): Uint8Array {
  return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
}
