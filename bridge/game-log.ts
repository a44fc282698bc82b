const FIRST_LINES = 1000;
const LAST_LINES = 5000;
/** A log is shortened only at this length: to do so for every new line would be slow. */
const SHORTEN_AT = FIRST_LINES + LAST_LINES + 250;

/** In a long log, this line stands where lines were left out. Shared logs show it, too. */
const GAP = /^\[tarnwick: (\d+) lines left out\]$/;

/** Changes `log` itself. If `log` gets too long, a single line replaces its middle part. */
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

/** How many left-out lines `line` stands for; 0 if the game itself printed `line`. */
export function linesLeftOut(line: string): number {
  return Number(GAP.exec(line)?.[1] ?? 0);
}

/** Returns the index of the first line after the gap, or 0 if the log has no gap. */
export function endOfBeginning(log: readonly string[]): number {
  return linesLeftOut(log[FIRST_LINES] ?? '') > 0 ? FIRST_LINES + 1 : 0;
}
