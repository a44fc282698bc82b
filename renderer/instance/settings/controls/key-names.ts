/*
 * Translates between the browser's keys, the game's key names and the text shown to the player. A
 * key event goes through GLFW's code to a name in the given list of keys; a mouse button is looked
 * up by its number. Labels take the opposite way, from a stored name to readable text.
 */
import type { KeybindKey } from '../../../../bridge/records/keybinds.ts';

export const UNBOUND_KEY = 'key.keyboard.unknown';

/**
 * The position is the browser's button number: 0 is left, 1 is middle, 2 is right, and 3 gives
 * `key.mouse.4`.
 */
const MOUSE_BUTTON_KEYS = [
  'key.mouse.left',
  'key.mouse.middle',
  'key.mouse.right',
  'key.mouse.4',
  'key.mouse.5',
];

/** From the `code` of a browser's key event to GLFW's code for the same key. */
const GLFW_KEY_CODES: Readonly<Record<string, number>> = {
  ...row('Digit', 0, 9, 48),
  ...row('F', 1, 25, 290),
  ...row('Numpad', 0, 9, 320),
  ...Object.fromEntries([...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((key, i) => [`Key${key}`, 65 + i])),
  Space: 32,
  Quote: 39,
  Comma: 44,
  Minus: 45,
  Period: 46,
  Slash: 47,
  Semicolon: 59,
  Equal: 61,
  BracketLeft: 91,
  Backslash: 92,
  BracketRight: 93,
  Backquote: 96,
  IntlBackslash: 162,
  Escape: 256,
  Enter: 257,
  Tab: 258,
  Backspace: 259,
  Insert: 260,
  Delete: 261,
  ArrowRight: 262,
  ArrowLeft: 263,
  ArrowDown: 264,
  ArrowUp: 265,
  PageUp: 266,
  PageDown: 267,
  Home: 268,
  End: 269,
  CapsLock: 280,
  ScrollLock: 281,
  NumLock: 282,
  PrintScreen: 283,
  Pause: 284,
  NumpadDecimal: 330,
  NumpadDivide: 331,
  NumpadMultiply: 332,
  NumpadSubtract: 333,
  NumpadAdd: 334,
  NumpadEnter: 335,
  NumpadEqual: 336,
  ShiftLeft: 340,
  ControlLeft: 341,
  AltLeft: 342,
  MetaLeft: 343,
  ShiftRight: 344,
  ControlRight: 345,
  AltRight: 346,
  MetaRight: 347,
  ContextMenu: 348,
};

/** Returns the game's name for a pressed key; undefined if this game version lacks the key. */
export function keyNameForEvent(
  { code }: KeyboardEvent,
  keys: readonly KeybindKey[],
): string | undefined {
  // `KeyM` gives 65 + 12 = 77. A code outside the table gives undefined, which equals no key's
  // number, so the result is undefined too.
  const glfwCode = GLFW_KEY_CODES[code];
  return keys.find((key) => key.type === 'KEYSYM' && key.code === glfwCode)?.name;
}

/** Returns the game's name for a mouse button; `button` is the browser's number for it. */
export function mouseKeyName(button: number): string | undefined {
  return MOUSE_BUTTON_KEYS[button];
}

export function keybindLabel(currentKey: string, labels: Readonly<Record<string, string>>): string {
  // The part after the colon is a key held along with the first: `key.keyboard.o:CONTROL` reads
  // `CONTROL + O`.
  const [key = '', held] = currentKey.split(':');
  return held ? `${held} + ${keyLabel(key, labels)}` : keyLabel(key, labels);
}

/**
 * Tries the game's own label first, then the mouse pattern, then the keyboard name, as in `LEFT
 * SHIFT` for `key.keyboard.left.shift`. Other names are returned unchanged.
 */
function keyLabel(key: string, labels: Readonly<Record<string, string>>): string {
  const label = labels[key];
  if (label) return label;
  const button = /^key\.mouse\.(\d+)$/.exec(key)?.[1];
  if (button) return labels['key.mouse']?.replace('%1$s', button) ?? button;
  const name = /^key\.keyboard\.(.+)$/.exec(key)?.[1];
  return name?.replaceAll('.', ' ').toUpperCase() ?? key;
}

/**
 * Numbers a run of keys, both ends included: `row('F', 1, 25, 290)` maps `F1` to 290 and `F25` to
 * 314.
 */
function row(prefix: string, from: number, to: number, code: number): Record<string, number> {
  const numbers = Array.from({ length: to - from + 1 }, (_, index) => index);
  return Object.fromEntries(numbers.map((index) => [`${prefix}${from + index}`, code + index]));
}
