/** The game's "options.txt" as lines, so that all that isn't changed stays as it is. */
export interface OptionsDocument {
  lines: string[];
  eol: '\n' | '\r\n';
  trailingNewline: boolean;
}

export const EMPTY_OPTIONS: OptionsDocument = { lines: [], eol: '\n', trailingNewline: true };

export function parseOptionsTxt(text: string): OptionsDocument {
  // One "\r\n" is enough: a file with mixed line ends is written back with "\r\n" throughout.
  const eol = text.includes('\r\n') ? '\r\n' : '\n';
  const trailingNewline = text.endsWith('\n');
  // Removes just one line end, so that blank lines at the end of the file are kept.
  const content = trailingNewline ? text.replace(/\r?\n$/, '') : text;
  return { lines: content === '' ? [] : content.split(/\r?\n/), eol, trailingNewline };
}

export function serializeOptionsTxt({ lines, eol, trailingNewline }: OptionsDocument): string {
  return lines.join(eol) + (trailingNewline || lines.length === 0 ? eol : '');
}

export function parseOption(line: string): [name: string, value: string] | undefined {
  const colon = line.indexOf(':');
  // Splits at the first colon only, so "key_map:24:CONTROL" has the value "24:CONTROL". A line
  // that starts with a colon is no option.
  return colon > 0 ? [line.slice(0, colon), line.slice(colon + 1)] : undefined;
}

export function findOption({ lines }: OptionsDocument, name: string): string | undefined {
  return lines.map(parseOption).find((option) => option?.[0] === name)?.[1];
}

/** Sets options where they stand, and appends those that are new. */
export function setOptions(
  document: OptionsDocument,
  values: ReadonlyMap<string, string>,
): OptionsDocument {
  const left = new Map(values);
  const lines = document.lines.map((line) => {
    const [name = ''] = parseOption(line) ?? [];
    const value = left.get(name);
    if (value === undefined) return line;
    // What remains in the map is appended below. If a name stands twice, only its first line
    // changes, which is also the one that findOption reads.
    left.delete(name);
    return `${name}:${value}`;
  });
  const added = Array.from(left, ([name, value]) => `${name}:${value}`);
  return { ...document, lines: [...lines, ...added] };
}
