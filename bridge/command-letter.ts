interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
}

/**
 * Returns the letter pressed with Ctrl or the command key. For a Russian or Greek letter, this is
 * the Latin one on the same key, since browsers' own shortcuts work like that, too.
 * The back end hands this function to its pages as text, so it must use nothing from outside.
 */
export function commandLetter(press: KeyPress): string | undefined {
  const { key, code, ctrlKey, metaKey, altKey } = press;
  // AltGr counts as Ctrl with Alt, and types letters such as "ł".
  if (!(ctrlKey || metaKey) || (ctrlKey && altKey)) return undefined;
  const isLatin = /^[ -~]$/.test(key);
  return (isLatin ? key : /^Key([A-Z])$/.exec(code)?.[1])?.toLowerCase();
}
