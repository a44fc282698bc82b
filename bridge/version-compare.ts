/**
 * Orders version texts of the game and of loaders: negative when `a` is older than `b`, zero when
 * they are equal, positive when `a` is newer. "1.10" is newer than "1.9", "1.20-pre1" older than
 * "1.20", and what follows a "+" doesn't count.
 */
export function compareVersionStrings(a: string, b: string): number {
  const left = splitRuns(a);
  const right = splitRuns(b);
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const order = compareRuns(left[at], right[at]);
    if (order !== 0) return order;
  }
  return 0;
}

/** A part of a version: digits, or other characters. "1.x-pre2" has "1", ".x", "-pre" and "2". */
interface Run {
  kind: 'numeric' | 'prerelease' | 'text';
  characters: string[];
}

function splitRuns(version: string): Run[] {
  if (version === '') return [];
  const runs: string[][] = [];
  let current: string[] = [];
  for (const character of version) {
    if (character === '+') break;
    const first = current[0];
    const begins =
      first !== undefined &&
      (isDigit(character) !== isDigit(first) || (character === '-' && first !== '-'));
    if (begins) {
      runs.push(current);
      current = [];
    }
    current.push(character);
  }
  // "+1" gives one empty run. For "", the check at the top gives none, so "+1" counts as newer.
  return [...runs, current].map((characters) => ({ kind: kindOf(characters), characters }));
}

function kindOf(characters: string[]): Run['kind'] {
  const first = characters[0];
  if (first !== undefined && isDigit(first)) return 'numeric';
  return first === '-' && characters.length > 1 ? 'prerelease' : 'text';
}

function isDigit(character: string): boolean {
  return character >= '0' && character <= '9';
}

function compareRuns(a: Run | undefined, b: Run | undefined): number {
  if (!a) return b ? -compareToNothing(b) : 0;
  if (!b) return compareToNothing(a);
  if (a.kind === 'numeric' && b.kind === 'numeric') {
    return compareNumbers(a.characters, b.characters);
  }
  return compareCharacters(a.characters, b.characters);
}

function compareToNothing(run: Run): number {
  return run.kind === 'prerelease' ? -1 : 1;
}

/** Compares two numbers by value, without `Number`, which would round long ones. */
function compareNumbers(a: string[], b: string[]): number {
  const left = withoutLeadingZeros(a);
  const right = withoutLeadingZeros(b);
  return left.length - right.length || compareCharacters(left, right);
}

function withoutLeadingZeros(digits: string[]): string[] {
  const start = digits.findIndex((digit) => digit !== '0');
  return start === -1 ? ['0'] : digits.slice(start);
}

function compareCharacters(a: string[], b: string[]): number {
  for (let at = 0; at < Math.min(a.length, b.length); at++) {
    const difference = a[at]!.codePointAt(0)! - b[at]!.codePointAt(0)!;
    if (difference !== 0) return difference;
  }
  return a.length - b.length;
}
