interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
}

/**
 * The letter that is pressed with Ctrl or the command key. Russian or Greek ones count as the Latin letter
 * in their place, as for the browser; keys that a program sends may have no place. The back end hands this
 * to its pages as text, so that nothing from outside the function may be used in it.
 */
export function commandLetter(press: KeyPress): string | undefined {
  const { key, code, ctrlKey, metaKey, altKey } = press;
  // AltGr counts as Ctrl with Alt, and types letters such as "ł".
  if (!(ctrlKey || metaKey) || (ctrlKey && altKey)) return undefined;
  const isLatin = /^[ -~]$/.test(key);
  return (isLatin ? key : /^Key([A-Z])$/.exec(code)?.[1])?.toLowerCase();
}
