const ESCAPES: Record<string, string> = { '"': '"', '\\': '\\', n: '\n', t: '\t' };

/** Returns the values of a settings file by their keys, whatever section they are in. */
export function parseIniLike(text: string): Map<string, string> {
  const values = new Map<string, string>();
  for (const line of text.split(/\r?\n/).map((each) => each.trim())) {
    const end = line.indexOf('=');
    const key = line.slice(0, Math.max(0, end)).trim();
    if (key && !/^[#;[]/.test(line)) values.set(key, unquoted(line.slice(end + 1).trim()));
  }
  return values;
}

function unquoted(value: string): string {
  if (!/^".*"$/.test(value)) return value;
  return value.slice(1, -1).replace(/\\(["\\nt])/g, (_, escaped: string) => ESCAPES[escaped]!);
}
