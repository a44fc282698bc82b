const FIRST_LINES = 1000;
const LAST_LINES = 5000;
/** Somewhat later than at the limit, so that not every line moves the whole log. */
const SHORTEN_AT = FIRST_LINES + LAST_LINES + 250;

/** Stands for lines that a log has no room for, also where it is shared. */
const GAP = /^\[tarnwick: (\d+) lines left out\]$/;

/** Adds to the log itself. A long one keeps its beginning and its end, and tells what is missing. */
export function appendLogLines(log: string[], lines: readonly string[]): void {
  for (const line of lines) log.push(line);
  if (log.length <= SHORTEN_AT) return;
  let count = 0;
  for (const line of log.slice(FIRST_LINES, -LAST_LINES)) count += linesLeftOut(line) || 1;
  log.splice(
    FIRST_LINES,
    log.length - FIRST_LINES - LAST_LINES,
    `[tarnwick: ${count} lines left out]`,
  );
}

/** How many lines one stands for; 0 for one that the game has printed. */
export function linesLeftOut(line: string): number {
  return Number(GAP.exec(line)?.[1] ?? 0);
}

/** Where the lines begin that a long log loses next. */
export function endOfBeginning(log: readonly string[]): number {
  return linesLeftOut(log[FIRST_LINES] ?? '') > 0 ? FIRST_LINES + 1 : 0;
}
