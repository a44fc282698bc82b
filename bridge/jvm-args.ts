/**
 * Splits a text into arguments as a shell does: at white space, except inside single or double
 * quotes. There is no escape character, since paths on Windows are full of backslashes.
 */
export function tokenizeJvmArgs(text: string): string[] {
  const args: string[] = [];
  let current = '';
  let quote = '';
  for (const character of text) {
    if (quote) {
      if (character === quote) quote = '';
      else current += character;
    } else if (character === '"' || character === "'") {
      quote = character;
    } else if (/\s/.test(character)) {
      if (current) args.push(current);
      current = '';
    } else {
      current += character;
    }
  }
  if (current) args.push(current);
  return args;
}

/** One argument on each line, as `tokenizeJvmArgs` reads them. */
export function formatJvmArgs(args: readonly string[]): string {
  return args.map((arg) => (/\s/.test(arg) ? `"${arg}"` : arg)).join('\n');
}
