export interface RewrittenToml {
  text: string;
  /** In the order in which they were changed. */
  changedKeys: string[];
}

/**
 * Switches off the early loading window in the text of Forge's and NeoForge's "fml.toml". All
 * else stays as it was: players and packs keep comments there.
 */
export function rewriteFmlToml(text: string): RewrittenToml {
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const endsWithLineEnd = text.endsWith('\n');
  const lines = text === '' ? [] : text.split(/\r?\n/);
  if (endsWithLineEnd) lines.pop();

  const changedKeys: string[] = [];
  /** Changes a key that stands above the first table. Returns false if the key isn't there. */
  const set = (key: string, value: string): boolean => {
    const at = lines.slice(0, topLevelEnd(lines)).findIndex((line) => holdsKey(line, key));
    const line = lines[at];
    if (line === undefined) return false;
    const changed = withValue(line, value);
    if (changed !== line) {
      lines[at] = changed;
      changedKeys.push(key);
    }
    return true;
  };

  if (!set('earlyWindowControl', 'false')) {
    set('splashscreen', 'false');
    set('earlyWindowProvider', '"none"');
    lines.splice(insertionPoint(lines), 0, 'earlyWindowControl = false');
    changedKeys.push('earlyWindowControl');
  }
  if (changedKeys.length === 0) return { text, changedKeys };
  const isEnded = endsWithLineEnd || text === '';
  return { text: lines.join(lineEnd) + (isEnded ? lineEnd : ''), changedKeys };
}

function topLevelEnd(lines: string[]): number {
  const firstTable = lines.findIndex((line) => /^\s*\[/.test(line));
  return firstTable === -1 ? lines.length : firstTable;
}

/** A new key goes above the first table and above the comments and empty lines before it. */
function insertionPoint(lines: string[]): number {
  let at = topLevelEnd(lines);
  if (at === lines.length) return at;
  while (at > 0 && /^\s*#/.test(lines[at - 1]!)) at--;
  while (at > 0 && lines[at - 1]!.trim() === '') at--;
  return at;
}

function holdsKey(line: string, key: string): boolean {
  return new RegExp(`^\\s*"?${key}"?\\s*=`).test(line);
}

function withValue(line: string, value: string): string {
  const match = /^(\s*"?[A-Za-z]\w*"?\s*=\s*)(.*)$/.exec(line);
  if (!match) return line;
  const [, start, rest] = match as unknown as [string, string, string];
  const commentAt = commentStart(rest);
  const old = rest.slice(0, commentAt);
  if (old.trim() === value) return line;
  const gap = old.slice(old.trimEnd().length);
  return start + value + gap + rest.slice(commentAt);
}

/** A "#" inside a quoted text begins no comment. */
function commentStart(text: string): number {
  let isQuoted = false;
  for (let i = 0; i < text.length; i++) {
    const character = text[i];
    if (character === '"') isQuoted = !isQuoted;
    else if (character === '\\' && isQuoted) i++;
    else if (character === '#' && !isQuoted) return i;
  }
  return text.length;
}
